import type { Chat } from "@mivo/shared/records/chat";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import { messageBody, withoutReplyLanguage } from "@mivo/shared/runtime/protocol/message-markers";
import { getTextLocale } from "../../i18n/store";
import { translate } from "../../i18n/translate";

/** A chat in which a coworker learns a task from the person; it can only be read afterwards. */
export const isTrainingChat = ({ training }: Pick<Chat, "training">): boolean =>
  training === "interview" || training === "teach";

/** What a chat is called by its first message, until it has a better title. */
export const defaultChatTitle = (firstMessage: string): string =>
  cutSessionTitle(withoutReplyLanguage(messageBody(firstMessage))) ||
  translate("newChat.title", {}, getTextLocale());
