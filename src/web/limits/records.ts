import type { HardLimit } from "@mivo/shared/records/hard-limit";

/** Whether the limit binds this coworker in this project; null stands for outside any. */
export const limitAppliesTo = (
  limit: Pick<HardLimit, "coworker_id" | "project_id">,
  coworkerId: string,
  projectId: string | null,
): boolean => limit.coworker_id === coworkerId || (projectId !== null && limit.project_id === projectId);

/** Equal for what is the same limit to a person, however far the Runtime is with it; null for none. */
export const limitIdentityKey = (limit: HardLimit | undefined): string | null =>
  limit === undefined
    ? null
    : JSON.stringify([
        limit.coworker_id,
        limit.project_id,
        limit.text,
        limit.mode ?? "enforced",
        limit.source_coworker_id,
        limit.created_at,
        limit.removal_requested_at ?? null,
      ]);
