import { callRuntimeTool, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { agentContextReaders } from "../../../coworkers/instructions/session";
import { isLaunchFolderMissing, type StartFailure, type StartResult } from "../../../coworkers/start-result";
import { sendToChat } from "../senders";
import { createFolderChatStartPlanner } from "./folder";
import type { ChatStartPlanner, Row, StartRequest } from "./planner";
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
  let reserving: Promise<Reservation | StartFailure> | null = null;
  let lastKey: string | undefined;
  let isFolderMissing = false;

  async function reserve(client: RuntimeCaller, key: string): Promise<Reservation | StartFailure> {
    const prepared = await callRuntimeTool(client, "prepare_chat", { key }, ChatFolderSchema);
    reserving = null;
    if (!prepared.ok) return { ok: false, kind: "runtime", error: prepared.error };
    const chat = prepared.data;
    const planner = createFolderChatStartPlanner(
      () => chat.folder,
      getCoworker,
      agentContextReaders,
      () => chat.chat_id,
    );
    reservation = { key, chat, planner };
    onAllocated?.(chat);
    return reservation;
  }

  function reserveOnce(client: RuntimeCaller, key = lastKey ?? crypto.randomUUID()) {
    lastKey = key.toLowerCase();
    reserving ??= reserve(client, lastKey);
    return reserving;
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
    const reserved = reservation ?? (await reserveOnce(client, key));
    if ("ok" in reserved) return reserved;
    const result = await reserved.planner.run(client, { ...request, key: reserved.key });
    isFolderMissing = isLaunchFolderMissing(result);
    return result;
  }

  return { run, hasSession: () => reservation?.planner.hasSession() === true, followUp: sendToChat };
}
