/*
 * Lays an addition, edit or switch of mode over the earlier limit, if there is one, and passes the
 * result through the schema.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { type HardLimit, HardLimitSchema } from "@mivo/shared/records/hard-limit";
import type { LimitChange } from "@mivo/shared/records/limit-change";

/** The limit as a change would have it; what it means has yet to be worked out. */
export function limitRecordFromChange(
  change: Exclude<LimitChange, { readonly kind: "remove" }>,
  earlier: HardLimit | undefined,
  { coworker_id }: Pick<Chat, "coworker_id">,
  projectId: string | null,
): HardLimit {
  // The spread comes first, so the fields after it win: created_at carries over, while policy and
  // compile are cleared because they belong to the earlier version. Exactly one owner is set: a
  // project id makes coworker_id null.
  return HardLimitSchema.parse({
    ...earlier,
    version: 1,
    organization_id: earlier?.organization_id ?? null,
    user_id: earlier?.user_id ?? null,
    coworker_id: projectId === null ? coworker_id : null,
    project_id: projectId,
    source_coworker_id: earlier ? earlier.source_coworker_id : coworker_id,
    text: change.kind === "mode-change" ? earlier?.text : change.text,
    mode: change.kind === "edit" ? (change.mode ?? earlier?.mode) : change.mode,
    created_at: earlier?.created_at ?? new Date().toISOString(),
    policy: null,
    compile: null,
    compile_rebuild_owner: null,
    adr_path: null,
    removal_requested_at: null,
  });
}
