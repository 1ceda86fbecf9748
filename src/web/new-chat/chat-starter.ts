import type { ChatFolder } from "@mivo/shared/runtime/protocol/tools/folders";
import { useState } from "react";
import { createPersonalChatStarter } from "../chat/delivery/start/personal";
import type { ChatStartPlanner, Row } from "../chat/delivery/start/planner";
import { useStableCallback } from "../hooks/stable-callback";

interface ChatStarter {
  readonly start: ChatStartPlanner;
  /** Where the chat will work, once the Runtime has made room for it. */
  readonly folder: ChatFolder | null;
}

/** Starts one chat with this coworker alone. */
export function useChatStarter(coworker: Row<"coworkers">): ChatStarter {
  const [folder, setFolder] = useState<ChatFolder | null>(null);
  const getCoworker = useStableCallback(() => coworker);
  const [start] = useState(() => createPersonalChatStarter(getCoworker, setFolder));
  return { start, folder };
}
