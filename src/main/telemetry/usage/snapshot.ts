import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import type { Table } from "@mivo/shared/records/tables";
import { ListHarnessesOutputSchema } from "@mivo/shared/runtime/protocol/harness";
import { ANALYTICS_ENGINE_NAMES } from "@mivo/shared/usage/contract";
import type { AccountRecords } from "../../account/roots-database";
import type { HarnessLister } from "../../runtime/harnesses";

// How much a person has of what, once a day.

interface EngineObservations {
  /** Notes how a command of an AI app ended. */
  observe(kind: "install" | "login" | "status", engine: EngineId, result: EngineCommandResult): void;
  snapshot(): Promise<{
    readonly engines_installed: readonly string[];
    readonly engines_logged_in: readonly string[];
  }>;
}

interface EngineCommandResult {
  readonly ok: boolean;
  readonly code?: number | null;
}

/** Which AI apps are installed and signed in: the Runtime says so, or else what was seen of their commands. */
export function createEngineObservations(listHarnesses: HarnessLister): EngineObservations {
  const installed = new Set<EngineId>();
  const signedIn = new Set<EngineId>();
  return {
    observe(kind, engine, { ok, code }) {
      if (!ok || code !== 0) {
        if (kind === "status") signedIn.delete(engine);
        return;
      }
      installed.add(engine);
      if (kind !== "install") signedIn.add(engine);
    },
    async snapshot() {
      const { harnesses } = ListHarnessesOutputSchema.parse(await listHarnesses(true));
      const names = (field: "installed" | "logged_in", seen: ReadonlySet<EngineId>) =>
        ENGINE_IDS.filter(
          (id) => harnesses.find((harness) => harness.id === id)?.[field] ?? seen.has(id),
        ).map((id) => ANALYTICS_ENGINE_NAMES[id]);
      return {
        engines_installed: names("installed", installed),
        engines_logged_in: names("logged_in", signedIn),
      };
    },
  };
}

/** Counts the records of whoever is signed in. A listing that fails leaves its count out. */
export function createSnapshotSource(
  { list }: Pick<AccountRecords, "list">,
  observations: Pick<EngineObservations, "snapshot">,
) {
  const records = async (table: Table) => {
    const result = await list(table);
    return result.ok ? result.records : undefined;
  };
  return async () => {
    const [sessions, projects, agents, tasks, limits, engines] = await Promise.all([
      records("chats"),
      records("projects"),
      records("coworkers"),
      records("trained_tasks"),
      records("hard_limits"),
      observations.snapshot(),
    ]);
    const routines = tasks?.flatMap((task) =>
      task.table === "trained_tasks"
        ? task.value.schedules.filter(({ project_id }) => project_id === null)
        : [],
    );
    return {
      sessions: sessions?.length,
      projects: projects?.length,
      agents: agents?.length,
      skills: tasks?.length,
      routines: routines?.length,
      hard_limits: limits?.length,
      ...engines,
    };
  };
}
