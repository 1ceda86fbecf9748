import type { ChatStartPlanner, Row } from "./planner";
import { startChat } from "./spawn";

/** Starts chats with one coworker alone, each in a folder that the Runtime makes for it. */
export const createPersonalChatStarter = (
  getCoworker: () => Pick<Row<"coworkers">, "id">,
): ChatStartPlanner => ({
  run: (client, request) =>
    startChat(client, { coworker_id: getCoworker().id, project_id: null, thread_id: null }, request),
});
