import { changeChatTools } from "@mivo/shared/runtime/protocol/tools/change-chats";
import { startChangeChat } from "../coworkers/change-chat";
import { serveTools } from "./tool";

export const changeChatHandlers = serveTools(changeChatTools, {
  app_change_chat: {
    description: "Start a chat in which the person changes something about a coworker",
    run: (request, { context, signal }) => startChangeChat(context, request, signal),
  },
});
