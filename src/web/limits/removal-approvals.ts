import type { I18n } from "../i18n/use-i18n";
import type { RecordRow } from "../stores/records";

/** A coworker asks to have a project's limit removed, which only the person decides. */
export interface LimitRemovalApproval {
  readonly type: "removal";
  /** Names the limit where others name their session: no session waits for the answer. */
  readonly sessionId: `limit:${string}`;
  readonly chatId: null;
  /** The limit's id. */
  readonly requestId: string;
  /** The limit as the person sees it; a changed one is not removed. */
  readonly removalVersion: number;
  readonly removalProjectId: string;
  readonly removalText: string;
  readonly agent: string;
  readonly project: string;
  readonly chat: string;
  readonly at: number;
  readonly scheduled: false;
  readonly waiting: 0;
}

interface Named {
  readonly id: string;
  readonly name: string;
}

/** The removals that wait for the person. One whose coworker or project is gone is nobody's wish any more. */
export function limitRemovalApprovals(
  limits: readonly RecordRow<"hard_limits">[],
  coworkers: readonly Named[],
  projects: readonly Named[],
  text: I18n["text"],
): readonly LimitRemovalApproval[] {
  return limits.flatMap(({ id, value, record_version }) => {
    const { removal_requested_at: askedAt, project_id: projectId, source_coworker_id: coworkerId } = value;
    if (!askedAt || projectId === null || record_version === undefined) return [];
    const agent = coworkers.find((coworker) => coworker.id === coworkerId)?.name;
    const project = projects.find((each) => each.id === projectId)?.name;
    if (agent === undefined || project === undefined) return [];
    return [
      {
        type: "removal",
        sessionId: `limit:${id}`,
        chatId: null,
        requestId: id,
        removalVersion: record_version,
        removalProjectId: projectId,
        removalText: value.text,
        agent,
        project,
        chat: text("needsYou.title"),
        at: Date.parse(askedAt),
        scheduled: false,
        waiting: 0,
      },
    ];
  });
}
