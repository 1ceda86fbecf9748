import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { type ChatFolder, folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { isLaunchFolderMissing, type StartFailure, type StartResult } from "../../../coworkers/start-result";
import { createFolderChatStartPlanner } from "./folder";
import type { ChatStartPlanner, PersonalChatStarter, Row, StartRequest } from "./planner";
import { checkReservedChat } from "./reserved-chat";

interface Reservation {
  readonly chat: ChatFolder;
  readonly planner: ChatStartPlanner;
}

/**
 * Starts chats with one coworker alone, each in a folder that the Runtime makes for it first. A message has one chat:
 * its key gives the same one whenever the start is tried again.
 */
export function createPersonalChatStarter(getCoworker: () => Row<"coworkers">): PersonalChatStarter {
  const reservations = new Map<string, Promise<Reservation | StartFailure>>();
  let lastKey: string | undefined;
  let isFolderMissing = false;

  async function reserve(client: RuntimeCaller, key: string): Promise<Reservation | StartFailure> {
    const prepared = await client.call(folderTools.prepare_chat, { key });
    if (!prepared.ok) {
      reservations.delete(key);
      return { ok: false, kind: "runtime", error: prepared.error };
    }
    const chat = prepared.data;
    return { chat, planner: createFolderChatStartPlanner(chat, key, getCoworker) };
  }

  function reserveOnce(client: RuntimeCaller, key: string): Promise<Reservation | StartFailure> {
    const reserved = reservations.get(key) ?? reserve(client, key);
    reservations.set(key, reserved);
    return reserved;
  }

  async function run(client: RuntimeCaller, request: StartRequest): Promise<StartResult> {
    let key = request.key ?? lastKey ?? crypto.randomUUID();
    if (key !== lastKey) isFolderMissing = false;
    lastKey = key;
    let reserved = await reserveOnce(client, key);
    if ("ok" in reserved) return reserved;
    if (isFolderMissing && request.replaceMissingFolder) {
      const earlier = await checkReservedChat(client, reserved.chat, true);
      if (earlier) return earlier;
      const newKey = await request.replaceMissingFolder();
      if (newKey === null) return { ok: false, kind: "draft" };
      key = newKey;
      lastKey = key;
      reserved = await reserveOnce(client, key);
      if ("ok" in reserved) return reserved;
    }
    const result = await reserved.planner.run(client, { ...request, key });
    isFolderMissing = isLaunchFolderMissing(result);
    return result;
  }

  return {
    run,
    prepare: (client, key) => void reserveOnce(client, key),
    async chatOf(client, key) {
      const reserved = await reserveOnce(client, key);
      return "ok" in reserved ? null : reserved.chat.chat_id;
    },
  };
}
