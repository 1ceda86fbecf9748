import type { ChatFolder } from "@mivo/shared/runtime/protocol/tools/folders";
import { readOwnFacts } from "../../../coworkers/own-facts";
import { verifyChatScratch } from "../../../coworkers/start-checks";
import { commonFacts } from "./facts";
import type { ChatStartPlanner, Row } from "./planner";
import { checkReservedChat, inspectSyncProvider } from "./reserved-chat";
import { spawnChat } from "./spawn";
import { startOnce } from "./start-once";

/** Starts the chat that a folder was prepared for, outside projects. */
export const createFolderChatStartPlanner = (
  chat: ChatFolder,
  key: string,
  getCoworker: () => Row<"coworkers">,
): ChatStartPlanner =>
  startOnce(async (client, request) => {
    const { chat_id: chatId, folder } = chat;
    const [earlier, own, grant, syncProvider] = await Promise.all([
      checkReservedChat(client, chat),
      readOwnFacts(client, getCoworker(), null, folder),
      verifyChatScratch(client, { scratch_chat_id: chatId }),
      inspectSyncProvider(client, chatId, key),
    ]);
    if (earlier) return earlier;
    if (!own.ok) return own;
    if (!grant.ok) return { ...grant, kind: "folder" };
    const place = { kind: "folder", folder, syncProvider, projectId: null } as const;
    return spawnChat(client, { ...own.value, ...(await commonFacts(request)), place, chatId, key });
  });
