import type { Chat } from "@mivo/shared/records/chat";
import type { ToolKind } from "@mivo/shared/tools/tables";
import { useMemo } from "react";
import { limitHref, limitPolicyKind } from "../../limits/links";
import { useHardLimits } from "../../stores/records";

/** The limits that hold in a chat, found by their texts. The same functions while none of them changes. */
export interface ChatLimits {
  /** What a refusal with this text kept the coworker from; null where it quotes no limit. */
  readonly kindOf: (refusal: string, kind: ToolKind) => ToolKind | null;
  readonly hrefOf: (limit: string) => string;
}

export function useChatLimits(chat: Pick<Chat, "coworker_id" | "project_id"> | null): ChatLimits {
  const limits = useHardLimits();
  const coworkerId = chat?.coworker_id ?? null;
  const projectId = chat?.project_id ?? null;
  return useMemo(() => {
    const scope = coworkerId === null ? null : { coworkerId, projectId };
    return {
      kindOf: (refusal, kind) => limitPolicyKind(refusal, scope, limits, kind),
      hrefOf: (limit) => limitHref(limit, scope, limits),
    };
  }, [limits, coworkerId, projectId]);
}
