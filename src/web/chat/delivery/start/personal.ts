import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { isLaunchFolderMissing } from "../../../coworkers/start-result";
import type { ChatStartPlanner, Row } from "./planner";
import { startChat } from "./spawn";

/** Starts chats with one coworker alone, each in a folder that the Runtime makes for it. */
export const createPersonalChatStarter = (getCoworker: () => Row<"coworkers">): ChatStartPlanner => ({
  async run(client, { replaceMissingFolder, ...request }) {
    const place = { coworker_id: getCoworker().id, project_id: null, thread_id: null };
    const started = await startChat(client, place, request);
    if (!replaceMissingFolder || !isLaunchFolderMissing(started)) return started;
    const key = await replaceMissingFolder();
    return key === null ? { ok: false, kind: "draft" } : startChat(client, place, { ...request, key });
  },
  async chatOf(client, key) {
    const prepared = await client.call(folderTools.prepare_chat, { key });
    return prepared.ok ? prepared.data.chat_id : null;
  },
});
