import { setMaxListeners } from "node:events";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { parseJson } from "@mivo/shared/values/json";
import type { RuntimeContext } from "../context";
import { AI_APPS } from "./apps";
import { type Environment, findCommand } from "./environment";
import { type Probe, ProbeSchema, probeApp } from "./probe";

/** What the AI apps said of themselves. To ask them all takes seconds, for which nobody should have to wait. */
export interface Probes {
  /**
   * Asks the app, unless it has said since the Runtime started that it can work. What keeps it from that may end at any
   * time, and nobody would tell.
   */
  ask(id: EngineId, refresh?: boolean): Promise<Probe>;
  /** The app has worked, or could not. Where something else was known of it, it is asked anew. */
  noteWork(id: EngineId, hasWorked: boolean): void;
  /** Whether it has told something since then. */
  hasAnswered(id: EngineId): boolean;
  /** What the app said last since the Runtime started, also while it is asked anew: one that hangs takes long. */
  latest(id: EngineId): Promise<Probe>;
  /** Does not wait for an app that an earlier Runtime has asked: `isStale` then. */
  recall(id: EngineId): Promise<{ readonly probe: Probe; readonly isStale: boolean }>;
  /** Asks each app that was not asked yet, and has everybody look again who was told of earlier answers. */
  askAll(): Promise<void>;
  /** Ends what is being asked, so that nothing of it outlives the Runtime. */
  stop(): Promise<void>;
}

const canWork = ({ path, canSpeak, isHealthy, signedIn }: Probe): boolean =>
  path !== null && canSpeak && isHealthy && signedIn !== false;

export function createProbes(
  { database, notices, fenceForLooks }: Pick<RuntimeContext, "database" | "notices" | "fenceForLooks">,
  environment: Environment,
): Probes {
  /** Those under way, and those that found an app that can work. */
  const asked = new Map<EngineId, Promise<Probe>>();
  const answered = new Map<EngineId, Probe>();
  const running = new Set<Promise<Probe>>();
  const ending = new AbortController();
  const { signal } = ending;
  // All that is asked at the same time listens to it.
  setMaxListeners(0, signal);
  let hasToldEarlier = false;

  const select = database
    .prepare<[string, string], string>(
      "SELECT value_json FROM harness_results WHERE harness_id = ? AND kind = 'probe' AND fingerprint = ?",
    )
    .pluck();
  const store = database.prepare(
    `INSERT INTO harness_results (harness_id, kind, fingerprint, value_json) VALUES (?, 'probe', ?, ?)
     ON CONFLICT DO UPDATE SET fingerprint = excluded.fingerprint, value_json = excluded.value_json`,
  );

  async function askAnew(id: EngineId): Promise<Probe> {
    const probe = await probeApp(AI_APPS[id], environment, await fenceForLooks(), signal);
    if (signal.aborted) return probe;
    const text = JSON.stringify(probe);
    const isNews = answered.has(id) && JSON.stringify(answered.get(id)) !== text;
    answered.set(id, probe);
    if (isNews) notices.publish({ type: "tools" });
    if (probe.path !== null && select.get(id, probe.path) !== text) store.run(id, probe.path, text);
    return probe;
  }

  const pathOf = (id: EngineId) => findCommand(AI_APPS[id].command, environment);
  /** It was removed, or lies elsewhere now. */
  const hasMoved = (id: EngineId) => {
    const known = answered.get(id);
    return known !== undefined && known.path !== pathOf(id);
  };

  const ask: Probes["ask"] = (id, refresh = false) => {
    const known = asked.get(id);
    if (known && !refresh && !hasMoved(id)) return known;
    const asking = askAnew(id);
    asked.set(id, asking);
    running.add(asking);
    const forget = () => {
      if (asked.get(id) === asking) asked.delete(id);
    };
    asking.then((probe) => canWork(probe) || forget(), forget).finally(() => running.delete(asking));
    return asking;
  };
  const latest: Probes["latest"] = async (id) => (!hasMoved(id) && answered.get(id)) || ask(id);

  /** Only while the app still lies where it did. */
  function earlier(id: EngineId): Probe | null {
    const path = pathOf(id);
    const text = path === null ? undefined : select.get(id, path);
    // Another version of the Runtime may have written it in another shape.
    return text === undefined ? null : (ProbeSchema.safeParse(parseJson(text)).data ?? null);
  }

  return {
    ask,
    latest,
    noteWork(id, hasWorked) {
      const known = answered.get(id);
      if (known && !signal.aborted && canWork(known) !== hasWorked) ask(id, !hasWorked).catch(() => {});
    },
    hasAnswered: (id) => answered.has(id),
    async recall(id) {
      const probe = answered.has(id) ? null : earlier(id);
      if (probe === null) return { probe: await latest(id), isStale: false };
      hasToldEarlier = true;
      return { probe, isStale: true };
    },
    async askAll() {
      // One after another: the computer has better things to do right after a start.
      for (const id of ENGINE_IDS) if (!signal.aborted) await ask(id);
      if (hasToldEarlier) notices.publish({ type: "tools" });
    },
    async stop() {
      ending.abort();
      await Promise.allSettled(running);
    },
  };
}
