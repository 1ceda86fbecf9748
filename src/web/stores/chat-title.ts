import { SESSION_TITLE_MAX } from "@mivo/shared/runtime/protocol/ids";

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
