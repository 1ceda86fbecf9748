import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import { z } from "zod";
import { reportMainError } from "../../process/errors";
import { PRODUCT_TAG } from "../config";
import { type InstallCounts, InstallCountsSchema, isCounted, type UsageEvent } from "./events";
import type { AnalyticsSink, UsageHost } from "./host";
import {
  type AlphaChoice,
  countUse,
  dayOf,
  isWanted,
  liveTraceConsent,
  newUsageState,
  nextTraceCount,
  nextUsageDay,
  RemoteSettingSchema,
  rolledEvent,
  spend,
  type TraceConsent,
  type UsageState,
  UsageStateSchema,
  withoutTraceConsent,
  withTraceConsent,
} from "./state";

const TICK_MS = 300_000;
const REMOTE_MS = 86_400_000;
const SHUTDOWN_MS = 2000;

/** In whose name events are sent, and to which project. */
export interface UsageAccess {
  readonly projectKey: string;
  readonly userId: string;
}

interface UsageOptions {
  readonly host: UsageHost;
  /** What every event says. */
  readonly common: Readonly<Record<string, unknown>>;
  readonly isAlpha: boolean;
  /** null while nothing may be counted; asked anew each time. */
  readonly access: () => UsageAccess | null;
  /** Whether performance traces may be sent, as far as that is not this module's to say. */
  readonly mayTrace: () => boolean;
}

export type SnapshotSource = () => Promise<unknown>;

const SettingsSchema = z.object({
  [PRODUCT_TAG]: z.object({ telemetry: RemoteSettingSchema.optional() }),
});

/** Counts how the application is used and sends a few events a day. */
export function createUsageAnalytics({ host, common, isAlpha, access, mayTrace }: UsageOptions) {
  const inTurn = createSerialQueue();
  /** Nobody who uses the application is to hear that counting it failed: such a step gives nothing. */
  const enqueue = <Result>(step: () => Promise<Result>): Promise<Result | undefined> =>
    inTurn(step).catch((error: unknown) => {
      reportMainError(error, { site: "main.usage.state" });
      return undefined;
    });
  let state: UsageState | undefined;
  let isWritten = true;
  let sink: AnalyticsSink | undefined;
  let stopTicks: (() => void) | undefined;
  let remoteReadAt = Number.NEGATIVE_INFINITY;
  let hasRemote = false;
  let isStarted = false;
  let isClearing = false;
  let snapshotSource: SnapshotSource | undefined;
  let isTakingSnapshot = false;

  const now = () => host.now().getTime();
  const today = () => dayOf(host.now());

  // The day file. All of this runs in the queue.

  const load = async (): Promise<UsageState> => {
    state ??= readState(await host.files.read()) ?? newUsageState(today());
    return state;
  };
  const change = (next: UsageState) => {
    if (next !== state) isWritten = false;
    state = next;
  };
  const flush = async () => {
    if (!state || isWritten) return;
    isWritten = true;
    await host.files.write(JSON.stringify(state)).catch(() => {
      isWritten = false;
    });
  };
  /** For what must not be forgotten when the process ends at once. */
  const write = async (next: UsageState) => {
    await host.files.write(JSON.stringify(next));
    state = next;
    isWritten = true;
  };

  const send = ({ projectKey, userId }: UsageAccess, event: SentEvent, isRolled = false): boolean => {
    const { event: name, ...own } = event;
    if (!state || !isWanted(state.remote, name, userId)) return false;
    const spent = spend(state, isRolled);
    change(spent.state);
    if (!spent.sends) return false;
    sink ??= host.sink(projectKey);
    sink.capture({ distinctId: userId, event: name, properties: { ...common, ...own } });
    return true;
  };

  /** Begins the new day, once there is one, with what was counted on the last. */
  const roll = async (person: UsageAccess) => {
    const { day, buckets } = await load();
    if (day === today()) return;
    change(nextUsageDay(await load(), today()));
    for (const bucket of buckets) send(person, rolledEvent(bucket, day), true);
  };

  const record = async (person: UsageAccess, event: UsageEvent) => {
    await roll(person);
    const current = await load();
    if (isCounted(event)) {
      if (isWanted(current.remote, event.event, person.userId))
        change(countUse(current, event, host.now().getUTCHours()));
    } else if (event.event !== "install_snapshot") send(person, event);
    else if (current.snapshot_day !== today()) {
      change({ ...current, snapshot_day: today() });
      const isSent = send(person, { ...event, dropped_events: current.dropped });
      if (isSent) change({ ...(await load()), dropped: 0 });
    }
  };

  const readRemote = async () => {
    remoteReadAt = now();
    const settings = SettingsSchema.safeParse(await host.readSettings().catch(() => null)).data;
    hasRemote = true;
    if (settings) change({ ...(await load()), remote: settings[PRODUCT_TAG].telemetry ?? null });
  };

  const mayAct = () => access() !== null || mayTrace();
  const startTicks = () => {
    stopTicks ??= host.repeat(TICK_MS, () => void enqueue(tick));
  };

  const tick = async () => {
    if (!mayAct()) return;
    await load();
    if (now() - remoteReadAt >= REMOTE_MS) await readRemote();
    // The person may have changed their mind meanwhile.
    const person = access();
    if (person) {
      await roll(person);
      void takeSnapshot();
    }
    await flush();
  };

  const start = async () => {
    await load();
    startTicks();
    await readRemote();
    const person = access();
    if (person) {
      await record(person, { event: "app_started" });
      void takeSnapshot();
    }
    await flush();
  };

  const takeSnapshot = async () => {
    const source = snapshotSource;
    const userId = access()?.userId;
    if (!source || userId === undefined || isTakingSnapshot || state?.snapshot_day === today()) return;
    isTakingSnapshot = true;
    try {
      const counts: InstallCounts = InstallCountsSchema.parse(await source());
      await enqueue(async () => {
        const person = access();
        if (snapshotSource !== source || person?.userId !== userId) return;
        await record(person, { event: "install_snapshot", ...counts });
        await flush();
      });
    } catch {
      // The next tick tries again.
    } finally {
      isTakingSnapshot = false;
    }
  };

  // Consent to performance traces

  const traceConsent = (): TraceConsent | undefined =>
    state && !isClearing ? liveTraceConsent(state, now(), isAlpha) : undefined;
  const tracingUntil = () => traceConsent()?.tracing_until ?? null;

  return {
    /** Counts or sends an event in the name of whoever is signed in now. */
    async capture(event: UsageEvent): Promise<void> {
      const person = access();
      if (person) await enqueue(() => record(person, event));
    },
    async sync(): Promise<void> {
      if (isStarted || !access()) return enqueue(tick);
      isStarted = true;
      await enqueue(start);
    },
    /** After the computer woke. */
    async resume(): Promise<void> {
      if (!mayAct()) return;
      startTicks();
      await enqueue(async () => {
        await load();
        await readRemote();
        await flush();
      });
    },
    setSnapshotSource(source: SnapshotSource): void {
      snapshotSource = source;
      if (isStarted) void takeSnapshot();
    },
    /** Sends what was counted today, and ends. */
    async quit(): Promise<void> {
      snapshotSource = undefined;
      stopTicks?.();
      await enqueue(async () => {
        const person = access();
        if (state && person) {
          await roll(person);
          const { buckets } = state;
          change({ ...state, buckets: [] });
          for (const bucket of buckets) send(person, rolledEvent(bucket, today()), true);
        }
        await flush();
        await sink?.shutdown(SHUTDOWN_MS).catch(() => {});
        sink = undefined;
      });
    },

    traceConsent,
    alphaChoice: (): AlphaChoice | null => state?.alpha_choice ?? null,
    loadTracePreference: () =>
      enqueue(async () => {
        await load();
        return tracingUntil();
      }),
    /** Gives when the consent ends, null when it has no end or there is none, and undefined when it was not kept. */
    setTracePreference: (enabled: boolean | undefined, choice?: AlphaChoice) =>
      enqueue(async () => {
        const current = await load();
        // The person is asked only once.
        if (choice && current.alpha_choice) return tracingUntil();
        const chosen = choice ? { ...current, alpha_choice: choice } : current;
        if (enabled === true) await write(withTraceConsent(chosen, now(), isAlpha));
        else await write(enabled === false ? withoutTraceConsent(chosen) : chosen);
        return tracingUntil();
      }),
    async clearTracePreference(): Promise<void> {
      isClearing = true;
      await enqueue(async () => {
        change(withoutTraceConsent(await load()));
        await flush();
      });
      isClearing = false;
    },
    /** Whether a trace may begin, or with `isCounted` go on that was counted already. */
    traceAllowed(isReserved = false): boolean {
      if (!state || !hasRemote || !mayTrace() || !traceConsent()) return false;
      const { trace_counter: _, ...uncounted } = state;
      return nextTraceCount(isReserved ? uncounted : state, today()) !== undefined;
    },
    /** Takes one trace out of the day's budget. */
    reserveTrace: async (isLive: () => boolean): Promise<boolean> =>
      (await enqueue(async () => {
        const current = await load();
        const trace_counter = isLive() ? nextTraceCount(current, today()) : undefined;
        if (!trace_counter) return false;
        await write({ ...current, trace_counter });
        return true;
      })) ?? false,
  };
}

type SentEvent = { readonly event: UsageEvent["event"]; readonly [property: string]: unknown };

function readState(text: string | null): UsageState | undefined {
  try {
    return text === null ? undefined : UsageStateSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}
