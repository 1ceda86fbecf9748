import type { Chat } from "@mivo/shared/records/chat";
import { SESSION_TITLE_MAX } from "@mivo/shared/runtime/protocol/ids";
import type { I18n } from "../i18n/use-i18n";

/** A chat's title as a person reads it: without the marks of formatted text, and with a sign that it was cut. */
export function shownChatTitle(title: string): string {
  const plain = title
    .replace(/^\s*(?:#{1,6}|>|[-*+])\s+/, "")
    .replace(/(\*\*|__|~~|`)(?=\S)(.+?)(?<=\S)\1/g, "$2")
    .replace(/\*\*/g, "")
    .trim();
  const shown = plain || title;
  return title.length >= SESSION_TITLE_MAX ? `${shown.trimEnd()}…` : shown;
}

/** What lists call a chat. */
export const listedChatTitle = (
  { training, title }: Pick<Chat, "training" | "title">,
  text: I18n["text"],
): string => (training === "change" ? text("change.kind") : shownChatTitle(title));
