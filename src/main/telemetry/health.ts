/*
 * Gathers one snapshot of the computer, its services and its AI engines, and caches it for a
 * minute. The engine listing and the probes run side by side; their results are merged, redacted
 * as JSON and checked against the shared schema. Time limits are nested: most probes have their
 * own, all of them share one, and the snapshot and the cache's wait each have a longer one. The
 * Runtime's connection and lister are state that `setRuntime` replaces; before that, the Runtime
 * counts as unconnected and the engines as unknown.
 */
import { ConnectionSchema } from "@mivo/shared/bridge/contract";
import { ENGINE_IDS } from "@mivo/shared/records/product-fields";
import { redactJsonText } from "@mivo/shared/redaction/json-redact";
import { redactText } from "@mivo/shared/redaction/report-redact";
import {
  type EngineHealth,
  type HealthSnapshot,
  HealthSnapshotSchema,
  type ServiceProbe,
} from "@mivo/shared/report/health";
import { ListHarnessesOutputSchema } from "@mivo/shared/runtime/protocol/harness";
import { z } from "zod";
import { cuaDriverVersion, isCuaDriverReady } from "../computer-use/probe";
import type { ProcessRunner } from "../process/runner";
import type { HarnessLister } from "../runtime/harnesses";
import type { Fetch } from "../runtime/health";
import type { ConnectionView } from "../runtime/lifecycle";
import { locateCuaDriver, locateMivo, type RuntimeLocator } from "../runtime/locate";
import { readRelayStatus } from "../runtime/relay";

const PROBE_MS = 1000;
const PROBES_MS = 2000;
const ENGINES_MS = 15_000;
/**
 * One second above the engines' limit, so a listing that uses up its 15 seconds still leaves time
 * to deliver the rest with unknown engines.
 */
export const SNAPSHOT_MS = 16_000;
const CACHE_MS = 60_000;

/** The operation's value, or the fallback when it fails or takes too long. It is not cancelled. */
export async function settleWithin<Value, Fallback>(
  operation: Promise<Value>,
  fallback: Fallback,
  ms = PROBES_MS,
): Promise<Value | Fallback> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<Fallback>((resolve) => {
    timer = setTimeout(resolve, ms, fallback).unref();
  });
  try {
    // The race also handles a rejection that comes after the timeout, so it does not surface as
    // unhandled.
    return await Promise.race([operation, late]);
  } catch {
    return fallback;
  } finally {
    clearTimeout(timer);
  }
}

export interface HealthSources {
  readonly version: string;
  readonly channel: HealthSnapshot["computer"]["channel"];
  readonly arch: string;
  readonly home: string;
  readonly locator: RuntimeLocator;
  /** The makers' services that this run talks to; null when none are settled. */
  readonly services: () => { readonly platform: string; readonly relay: string } | null;
  /** Where crash reports leave through. */
  readonly tunnel: string;
  readonly runtimeVersion: () => Promise<string | null>;
  readonly run: ProcessRunner;
  readonly fetch: Fetch;
  readonly now?: () => number;
}

export interface DesktopHealthSnapshot {
  /** Looks at everything now; null when that fails as a whole. With `refresh` the Runtime looks anew, too. */
  gather(refresh?: boolean): Promise<HealthSnapshot | null>;
  /** Called once the Runtime is there to be asked. */
  setRuntime(connection: ConnectionView["current"], harnesses: HarnessLister): void;
}

const UNREACHABLE: ServiceProbe = { reachable: false, latency_ms: null };

const DaemonHealthSchema = z.object({ version: z.string(), started_at: z.iso.datetime() });

/** One bounded look at everything that the application depends on. Nothing that fails makes it fail. */
export function createDesktopHealthSnapshot(sources: HealthSources): DesktopHealthSnapshot {
  const { locator, run, fetch, now = Date.now } = sources;
  let connection: () => Promise<unknown> = async () => ({ error: "Runtime is starting" });
  let harnesses: HarnessLister = async () => null;

  const probeService = (base: string | undefined): Promise<ServiceProbe> => {
    if (base === undefined) return Promise.resolve(UNREACHABLE);
    const startedAt = now();
    const probe = async () => {
      const { ok, body } = await fetch(`${base}/health`, { signal: AbortSignal.timeout(PROBE_MS) });
      // Time until the response arrives, not its body. A wall clock may be set back meanwhile,
      // hence the floor of 0.
      const latency = Math.max(0, now() - startedAt);
      // Only the status matters, so the unread body is given up; a failure to cancel must not
      // become an unhandled rejection.
      void body?.cancel().catch(() => {});
      return { reachable: ok, latency_ms: latency };
    };
    // This limit holds even if `fetch` ignores its signal. A refused connection ends here too, as
    // unreachable without a latency.
    return settleWithin(probe(), UNREACHABLE, PROBE_MS);
  };

  const readRuntime = async () => {
    // Read before the daemon is asked, since a bad status, a malformed reply or a timeout below
    // falls back to this version. The wait has no limit of its own; the one on all probes covers
    // it.
    const unconnected = { version: await sources.runtimeVersion(), connected: false, daemon_uptime_ms: null };
    const readDaemon = async () => {
      const { success, data } = ConnectionSchema.safeParse(await connection());
      if (!success) return unconnected;
      const response = await fetch(`${data.url}/health`, {
        headers: { authorization: `Bearer ${data.token}` },
        signal: AbortSignal.timeout(PROBE_MS),
      });
      if (!response.ok) return unconnected;
      const { version, started_at } = DaemonHealthSchema.parse(await response.json());
      return {
        version,
        connected: true,
        daemon_uptime_ms: Math.max(0, now() - Date.parse(started_at)),
      };
    };
    return settleWithin(readDaemon(), unconnected, PROBE_MS);
  };

  const readDriver = async () => {
    const path = locateCuaDriver(locator);
    if (path === undefined) return { location: null, version: null, ready: false };
    // One process serves both uses: its promise is offered to the readiness check and awaited
    // again for the version.
    const result = run(path, ["--version"], { timeoutMs: PROBE_MS });
    const ready = await isCuaDriverReady(path, locator.platform, () => result, PROBE_MS);
    return { location: path, version: cuaDriverVersion(await result), ready };
  };

  const readRelayState = (): Promise<string | null> => {
    const read = async () => {
      const status = await readRelayStatus(locateMivo(locator), (command, args) =>
        run(command, args, { timeoutMs: PROBE_MS }),
      );
      return status.ok ? status.state : null;
    };
    return settleWithin(read(), null, PROBE_MS);
  };

  const look = async (refresh: boolean): Promise<HealthSnapshot | null> => {
    // Started before the probes and awaited after them, so the two overlap: at worst they take
    // about 15 seconds, not 17.
    const listing = settleWithin(harnesses(refresh), null, ENGINES_MS);
    const services = sources.services();
    const probes = await settleWithin(
      Promise.all([
        readRuntime(),
        readDriver(),
        probeService(services?.platform),
        probeService(services?.relay),
        probeService(sources.tunnel),
        readRelayState(),
      ]),
      null,
    );
    // A probe that rejects, or all of them together passing two seconds, gives up the whole
    // snapshot instead of a partial one.
    if (!probes) return null;
    const [runtime, driver, platform, relay, tunnel, relayState] = probes;
    const snapshot: HealthSnapshot = {
      computer: {
        mivo_version: sources.version,
        channel: sources.channel,
        os: locator.platform,
        architecture: sources.arch,
        runtime,
        cua_driver: driver,
      },
      services: { platform, relay, sentry_tunnel: tunnel, browser_relay_state: relayState },
      engines: engineRows(await listing),
    };
    // Paths under the home folder are shortened here: `/home/ana/mivo/bin/cua-driver` leaves as
    // `~/mivo/bin/cua-driver`. The schema then checks the redacted result, and a mismatch throws,
    // which `gather` turns into null.
    const scrubbed = redactJsonText(snapshot, (text) => redactText(text, sources.home));
    return HealthSnapshotSchema.parse(JSON.parse(scrubbed));
  };

  return {
    gather: (refresh = false) => settleWithin(look(refresh), null, SNAPSHOT_MS),
    setRuntime(nextConnection, nextHarnesses) {
      connection = nextConnection;
      harnesses = nextHarnesses;
    },
  };
}

function engineRows(listing: unknown): EngineHealth[] {
  const listed = ListHarnessesOutputSchema.safeParse(listing).data?.harnesses ?? [];
  // Rows follow `ENGINE_IDS`, listed or not, so a null or malformed listing still gives a full set
  // of unknown engines. Listed ids outside that set are left out.
  return ENGINE_IDS.map((id) => {
    const harness = listed.find((candidate) => candidate.id === id);
    const health = harness?.health ?? "unknown";
    return {
      id,
      installed: harness?.installed ?? null,
      version: harness?.version ?? null,
      signed_in: harness?.logged_in ?? null,
      // An app that the Runtime cannot work with is neither well nor ill.
      health: health === "unsupported" ? "unknown" : health,
    };
  });
}

/** Gives the snapshot of the last minute to whoever reports; `force` takes a new one. */
export function createHealthCache(
  gather: () => Promise<HealthSnapshot | null>,
  now: () => number = Date.now,
): (force: boolean) => Promise<HealthSnapshot | null> {
  let entry: { readonly at: number; readonly pending: Promise<HealthSnapshot | null> } | undefined;
  return async (force) => {
    // The promise is stored before it settles, so callers who come meanwhile share one run. Age
    // counts from the start of gathering, and an entry exactly 60,000 ms old is replaced.
    if (force || !entry || now() - entry.at >= CACHE_MS) entry = { at: now(), pending: gather() };
    const asked = entry;
    // One second beyond the snapshot's own limit, so that limit normally settles first.
    const snapshot = await settleWithin(asked.pending, null, SNAPSHOT_MS + 1000);
    // A forced call may have stored a newer entry during the wait; the comparison keeps a failed
    // older run from deleting it.
    if (!snapshot && entry === asked) entry = undefined;
    return snapshot;
  };
}
