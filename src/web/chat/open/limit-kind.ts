import type { Chat } from "@mivo/shared/records/chat";
import { useMemo } from "react";
import { limitPolicyKind } from "../../limits/links";
import { useHardLimits } from "../../stores/records";
import type { TranscriptInput } from "../transcript/model/model";

/** Tells what a refusal that quotes one of the chat's limits kept the coworker from. */
export function useLimitKind(
  chat: Pick<Chat, "coworker_id" | "project_id"> | null,
): NonNullable<TranscriptInput["limitKind"]> {
  const limits = useHardLimits();
  const coworkerId = chat?.coworker_id ?? null;
  const projectId = chat?.project_id ?? null;
  return useMemo(() => {
    const scope = coworkerId === null ? null : { coworkerId, projectId };
    return (refusal, kind) => limitPolicyKind(refusal, scope, limits, kind);
  }, [limits, coworkerId, projectId]);
}
