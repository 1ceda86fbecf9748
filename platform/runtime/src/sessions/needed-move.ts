import { randomUUID } from "node:crypto";
import type { ContinuationStart } from "@mivo/shared/runtime/protocol/continuation-start";
import type { RuntimeContext } from "../context";
import { isFolder } from "../folders/own-folders";
import { refuse } from "../refusal";
import type { SessionRow, SessionStore } from "./store";

/** As many as a move can choose among. */
const MAX_CANDIDATES = 32;

export type NeededMoves = ReturnType<typeof createNeededMoves>;

/** Why a chat has to move before its coworker can read a message, and how. */
export function createNeededMoves(context: RuntimeContext, store: SessionStore) {
  const { records, membership, harnesses } = context;

  /** The person has removed its AI app. */
  function lacksApp({ id, harness_id }: SessionRow): boolean {
    const scope = store.scopeOf(id);
    return scope !== undefined && store.chatOf(id) !== null && membership.isRemoved(scope, harness_id);
  }

  /** The folder that its project has by now, where the one in which it began is gone. */
  function movedFolder({ id, cwd }: SessionRow): string | null {
    if (isFolder(cwd)) return null;
    const project = records.read("projects", store.chatOf(id)?.project_id ?? "")?.value;
    return project && !project.archived && isFolder(project.folder) ? project.folder : null;
  }

  return {
    isNeeded: (row: SessionRow): boolean => lacksApp(row) || movedFolder(row) !== null,

    /** Null where the chat can stay. Refuses where there is no AI app for it. */
    async moveFor(row: SessionRow): Promise<ContinuationStart | null> {
      const { id, harness_id: harness, model, mode } = row;
      const app_scope = store.scopeOf(id);
      const start = {
        ...(app_scope !== undefined && { app_scope }),
        contract_version: 1,
        action: "start",
        session_id: id,
        request_id: randomUUID(),
        trigger_seq: null,
        mode,
        browser: false,
        runtime_owned: true,
      } as const;
      const destination_folder = movedFolder(row);
      const place = destination_folder === null ? {} : { destination_folder };
      if (lacksApp(row)) {
        const apps = (await harnesses.list()).map((app) => membership.describe(app_scope ?? "", app));
        const candidates = apps.filter(({ added, routing_reason }) => added && routing_reason === "eligible");
        if (candidates.length === 0) refuse("no_harness_available", "No AI app is available");
        const candidate_harnesses = candidates.slice(0, MAX_CANDIDATES).map((app) => app.id);
        const choice = { candidate_harnesses, harness: null, model: null, requires: ["code" as const] };
        return { ...start, ...place, ...choice, reason: "removed" };
      }
      if (app_scope !== undefined && store.chatOf(id) !== null && !membership.isChosen(app_scope, harness))
        refuse("harness_disabled", "The person has turned the AI app off", { harness });
      await harnesses.requireModel(harness, model);
      if (destination_folder === null) return null;
      return {
        ...start,
        ...place,
        reason: "manual",
        candidate_harnesses: [harness],
        harness,
        model,
        requires: [],
      };
    },
  };
}
