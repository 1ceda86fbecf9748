import { callRuntimeTool, type RuntimeCaller } from "@mivo/shared/runtime/call";
import { agentContextReaders } from "../../../coworkers/instructions/session";
import { sendToChat } from "../senders";
import { createFolderChatStartPlanner } from "./folder";
import {
  type ChatStartPlanner,
  isLaunchFolderMissing,
  type Row,
  type StartRequest,
  type StartResult,
} from "./planner";
import { type ChatFolder, ChatFolderSchema, checkReservedChat } from "./reserved-chat";

interface Reservation {
  readonly key: string;
  readonly chat: ChatFolder;
  readonly planner: ChatStartPlanner;
}

/** Starts a chat with one coworker alone, in a folder that the Runtime makes for it first. */
export function createPersonalChatStarter(
  getCoworker: () => Row<"coworkers">,
  onAllocated?: (chat: ChatFolder) => void,
): ChatStartPlanner {
  let reservation: Reservation | null = null;
  let lastKey: string | undefined;
  let isFolderMissing = false;

  async function reserve(client: RuntimeCaller, key: string): Promise<StartResult | Reservation> {
    const prepared = await callRuntimeTool(client, "prepare_chat", { key }, ChatFolderSchema);
    if (!prepared.ok) return { ok: false, kind: "runtime", error: prepared.error };
    const chat = prepared.data;
    const planner = createFolderChatStartPlanner(
      () => chat.folder,
      getCoworker,
      agentContextReaders,
      () => chat.chat_id,
    );
    onAllocated?.(chat);
    return { key, chat, planner };
  }

  async function run(client: RuntimeCaller, request: StartRequest): Promise<StartResult> {
    let { key } = request;
    if (reservation && isFolderMissing && request.replaceMissingFolder) {
      const earlier = await checkReservedChat(client, reservation.chat, request.chats, true);
      if (earlier) return earlier;
      const newKey = await request.replaceMissingFolder();
      if (newKey === null) return { ok: false, kind: "draft" };
      key = newKey;
      reservation = null;
    }
    if (!reservation) {
      lastKey = (key ?? lastKey ?? crypto.randomUUID()).toLowerCase();
      const reserved = await reserve(client, lastKey);
      if ("ok" in reserved) return reserved;
      reservation = reserved;
    }
    const result = await reservation.planner.run(client, { ...request, key: reservation.key });
    isFolderMissing = isLaunchFolderMissing(result);
    return result;
  }

  return { run, hasSession: () => reservation?.planner.hasSession() === true, followUp: sendToChat };
}
