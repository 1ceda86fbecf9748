/*
 * Turns a health snapshot into titled sections of rows, each with a name, a line of detail and a
 * state. healthRows hands the computer, the services and each AI app to a function of their own,
 * and these build their details with detailOf, which puts the text for unknown where a part is
 * missing. The state decides the tone through HEALTH_STATE_TONES unless a row brings its own.
 * Texts and numbers come in through the copy argument, so nothing here needs a React hook.
 */
import { ENGINE_IDS } from "@mivo/shared/records/product-fields";
import type { RelayState } from "@mivo/shared/relay/presence";
import type { EngineHealth, HealthSnapshot, ServiceProbe } from "@mivo/shared/report/health";
import { aiAppName } from "../engines/apps/names";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { I18n } from "../i18n/use-i18n";
import type { StatusTone } from "../ui/badge";

// What a look at everything found, as a person reads it.

export const HEALTH_STATE_TONES = {
  running: "working",
  healthy: "working",
  ready: "working",
  reachable: "working",
  connected: "working",
  unhealthy: "stopped",
  unreachable: "stopped",
  disconnected: "stopped",
  notReady: "stopped",
  loggedOut: "needs",
  unknown: "neutral",
  notInstalled: "neutral",
} as const satisfies Record<string, StatusTone>;

/**
 * Taken from the table, so a state can't be without a tone. A new one also needs a text under
 * health.state, because the page builds that key from the state.
 */
type HealthState = keyof typeof HEALTH_STATE_TONES;

interface HealthRow {
  readonly name: string;
  /**
   * Empty only when there is no snapshot; otherwise missing parts are spelled out.
   */
  readonly detail: string;
  readonly state: HealthState;
  /** In place of the state's own tone. */
  readonly tone?: StatusTone;
}

export interface HealthSection {
  readonly title: MessageKey;
  readonly rows: readonly HealthRow[];
}

/** Nobody connected this computer, or they chose another one: nothing is wrong. */
const CHOSEN_RELAY_STATES: readonly (string | null)[] = [
  "disabled",
  "logged_out",
  "replaced",
] satisfies RelayState[];

/**
 * Just the two functions used here, so a test can pass plain ones.
 */
type Copy = Pick<I18n, "text" | "formatNumber">;

/** Without a snapshot only the AI apps are there, with nothing known of them. */
export function healthRows(snapshot: HealthSnapshot | null, copy: Copy): readonly HealthSection[] {
  // Goes through the known ids and not through the snapshot's list, so the rows and their order
  // are the same before and after a check. An engine in the snapshot with another id gets no row.
  const apps = ENGINE_IDS.map((id): HealthRow => {
    const name = aiAppName(id);
    // Leaves the detail blank here, as appHealth would write "unknown" twice for an app that
    // nobody has looked at yet.
    if (!snapshot) return { name, detail: "", state: "unknown" };
    return {
      name,
      ...appHealth(
        snapshot.engines.find((engine) => engine.id === id),
        copy,
      ),
    };
  });
  const engines: HealthSection = { title: "health.engines", rows: apps };
  if (!snapshot) return [engines];
  return [
    { title: "health.computer", rows: computerRows(snapshot.computer, copy) },
    { title: "health.services", rows: serviceRows(snapshot.services, copy) },
    engines,
  ];
}

/** The parts in one line; what is missing is said to be. */
const detailOf = ({ text }: Copy, ...parts: readonly (string | null | undefined)[]) =>
  parts.map((part) => part ?? text("health.state.unknown")).join(" · ");

/**
 * The app is undefined when the snapshot doesn't list it. Version and login then both read as
 * unknown, and so does the state.
 */
function appHealth(app: EngineHealth | undefined, copy: Copy): Omit<HealthRow, "name"> {
  // Null stands for not knowing, whether the app is missing or its login couldn't be told. It must
  // stay apart from false, which means logged out.
  const signedIn = app?.signed_in ?? null;
  const login = signedIn === null ? null : copy.text(signedIn ? "health.signedIn" : "health.state.loggedOut");
  const detail = detailOf(copy, app?.version, login);
  // An app with a version is there, and lacks what connects it with Mivo.
  if (app?.installed === false)
    return { detail, state: app.version === null ? "notInstalled" : "disconnected" };
  // Being logged out comes before health: an app that is healthy but has signed_in false shows as
  // loggedOut. With signed_in null the health decides, so an unhealthy app stays unhealthy.
  return { detail, state: signedIn === false ? "loggedOut" : (app?.health ?? "unknown") };
}

function computerRows(computer: HealthSnapshot["computer"], copy: Copy): readonly HealthRow[] {
  const { text } = copy;
  const { mivo_version, channel, os, architecture, runtime, cua_driver: driver } = computer;
  const uptime = runtime.daemon_uptime_ms;
  // Whole minutes, rounded down: 119,999 ms gives 1. The check is for null, so an uptime of 0
  // reads as 0 minutes and not as unknown.
  const running =
    uptime === null
      ? null
      : text("health.uptime", { minutes: copy.formatNumber(Math.floor(uptime / 60_000)) });
  return [
    {
      name: text("health.mivo"),
      detail: detailOf(copy, mivo_version, text(`health.channel.${channel}`), os, architecture),
      state: "running",
    },
    {
      name: text("health.runtime"),
      detail: detailOf(copy, runtime.version, running),
      state: runtime.connected ? "healthy" : "disconnected",
    },
    {
      name: text("health.driver"),
      detail: detailOf(copy, driver.version, driver.location),
      state: driver.ready ? "ready" : "notReady",
    },
  ];
}

function serviceRows(services: HealthSnapshot["services"], copy: Copy): readonly HealthRow[] {
  const { text } = copy;
  // Reachability alone sets the state; a missing latency only makes the detail read as unknown.
  const service = (name: MessageKey, { reachable, latency_ms }: ServiceProbe): HealthRow => {
    // Rounded to the nearest millisecond, so 12.4 becomes 12.
    const latency =
      latency_ms === null ? null : text("health.latency", { ms: copy.formatNumber(Math.round(latency_ms)) });
    return {
      name: text(name),
      detail: detailOf(copy, latency),
      state: reachable ? "reachable" : "unreachable",
    };
  };
  const { platform, relay, sentry_tunnel, browser_relay_state: state } = services;
  // For the browser, null is unknown, "online" is connected and every other state is disconnected.
  // The states in CHOSEN_RELAY_STATES get a neutral tone on top: "logged_out" still reads as
  // disconnected but raises no alarm, while "backoff" keeps the stopped tone. When the state isn't
  // in that list, false is spread, which adds no tone.
  return [
    service("health.platform", platform),
    service("health.relay", relay),
    {
      name: text("health.browser"),
      detail: detailOf(copy, state === null ? null : text("health.relayState", { state })),
      state: state === null ? "unknown" : state === "online" ? "connected" : "disconnected",
      ...(CHOSEN_RELAY_STATES.includes(state) && { tone: "neutral" }),
    },
    service("health.errorReporting", sentry_tunnel),
  ];
}
