import { chatTools } from "@mivo/shared/runtime/protocol/tools/chats";
import { readChat } from "../search/read-chat";
import { serveTools } from "./tool";

export const chatHandlers = serveTools(chatTools, {
  chat_read: {
    description: "What was said in a chat, a page at a time",
    run: (request, { context }) => readChat(context, request),
  },
  chat_search: {
    description: "Find words in the titles of chats and in what was said in them",
    run: (request, { context }) => context.chatSearch.find(request),
  },
});
