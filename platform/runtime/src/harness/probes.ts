import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import { parseJson } from "@mivo/shared/values/json";
import type { RuntimeContext } from "../context";
import { AI_APPS } from "./apps";
import { type Environment, findCommand } from "./environment";
import { type Probe, ProbeSchema, probeApp } from "./probe";

/** What the AI apps said of themselves. To ask them all takes seconds, for which nobody should have to wait. */
interface Probes {
  /** Asks the app, unless that was done since the Runtime started. */
  ask(id: EngineId, refresh?: boolean): Promise<Probe>;
  /** Whether it has told something since then. */
  hasAnswered(id: EngineId): boolean;
  /** Does not wait for an app that an earlier Runtime has asked: `isStale` then. */
  recall(id: EngineId): Promise<{ readonly probe: Probe; readonly isStale: boolean }>;
  /** Asks each app that was not asked yet, and has everybody look again who was told of earlier answers. */
  askAll(): Promise<void>;
}

export function createProbes(
  { database, notices, fenceForLooks }: Pick<RuntimeContext, "database" | "notices" | "fenceForLooks">,
  environment: Environment,
): Probes {
  const asked = new Map<EngineId, Promise<Probe>>();
  const answered = new Set<EngineId>();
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
    const probe = await probeApp(AI_APPS[id], environment, await fenceForLooks());
    answered.add(id);
    const text = JSON.stringify(probe);
    // The Runtime may have stopped meanwhile.
    if (probe.path !== null && database.open && select.get(id, probe.path) !== text)
      store.run(id, probe.path, text);
    return probe;
  }

  const ask: Probes["ask"] = (id, refresh = false) => {
    const known = asked.get(id);
    if (known && !refresh) return known;
    const asking = askAnew(id);
    asked.set(id, asking);
    return asking;
  };

  /** Only while the app still lies where it did. */
  function earlier(id: EngineId): Probe | null {
    const path = findCommand(AI_APPS[id].command, environment);
    const text = path === null ? undefined : select.get(id, path);
    // Another version of the Runtime may have written it in another shape.
    return text === undefined ? null : (ProbeSchema.safeParse(parseJson(text)).data ?? null);
  }

  return {
    ask,
    hasAnswered: (id) => answered.has(id),
    async recall(id) {
      const probe = answered.has(id) ? null : earlier(id);
      if (probe === null) return { probe: await ask(id), isStale: false };
      hasToldEarlier = true;
      return { probe, isStale: true };
    },
    async askAll() {
      // One after another: the computer has better things to do right after a start.
      for (const id of ENGINE_IDS) await ask(id);
      if (hasToldEarlier) notices.publish({ type: "tools" });
    },
  };
}
