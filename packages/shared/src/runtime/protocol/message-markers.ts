// Before a person's message reaches an AI app, context blocks may be put in front of it. The Runtime keeps
// the message as it was sent, so whoever shows the person's own words removes the leading blocks again.

export const THREAD_CONTEXT_START = "<mivo-thread-context>\nMessages in this thread since your last turn\n";
export const THREAD_CONTEXT_END = "\n</mivo-thread-context>\n\n";
export const LIMIT_CONTEXT_START = "<mivo-limit-context>\n";
export const LIMIT_CONTEXT_END = "\n</mivo-limit-context>\n\n";
export const LIMIT_BASELINE_START = "<mivo-limit-baseline>\n";
export const LIMIT_BASELINE_END = "\n</mivo-limit-baseline>\n\n";
export const BRAINSTORM_OPENING_START = "<mivo-brainstorm-opening>\n";
export const BRAINSTORM_OPENING_END = "\n</mivo-brainstorm-opening>";

export type BrainstormKind = "spoken" | "written";

const guidance = (line: string) => `<mivo-brainstorm-guidance>\n${line}\n</mivo-brainstorm-guidance>\n\n`;

/** What a coworker is told while a voice brainstorm runs and once it has ended. */
export const BRAINSTORM_GUIDANCE: Readonly<Record<BrainstormKind, string>> = {
  spoken: guidance(
    "Brainstorm voice mode is on for this turn. This is a spoken working meeting with the person. Your reply is read aloud. Answer in one to three short spoken sentences and let the person lead; ask at most one question at a time. Do the real work with your tools as usual, and take the time you need. When the useful output is longer than a few sentences, write it to an HTML or Markdown file in this chat's folder (choose the format). Keep updating that file while the conversation stays on the same subject; start a new file when the person moves to a separate subject or asks for one. Each time, say in one or two sentences what changed, linking the file by its project-relative path. Never read file contents, code or long lists aloud.",
  ),
  written: guidance(
    "Brainstorm voice mode has ended. Return to the normal written reply style and length, and use your usual judgment about whether to create a file.",
  ),
};

export function withBrainstormGuidance(message: string, kind: BrainstormKind): string {
  return BRAINSTORM_GUIDANCE[kind] + message;
}

interface StrippedMessage {
  /** The text without its leading blocks. */
  readonly message: string;
  /** The kind of the guidance block removed. */
  readonly brainstorm: BrainstormKind | null;
  /** Whether a brainstorm opening was removed. */
  readonly opening: boolean;
}

const BLOCKS: readonly (readonly [start: string, end: string])[] = [
  [THREAD_CONTEXT_START, THREAD_CONTEXT_END],
  [LIMIT_CONTEXT_START, LIMIT_CONTEXT_END],
  [LIMIT_BASELINE_START, LIMIT_BASELINE_END],
  [BRAINSTORM_OPENING_START, BRAINSTORM_OPENING_END],
];

/** Blocks come in any order and may repeat, but at most one guidance block is removed. */
export function stripMessageMarkers(text: string): StrippedMessage {
  let brainstorm: BrainstormKind | null = null;
  let opening = false;
  let start = 0;
  for (;;) {
    if (brainstorm === null) {
      brainstorm = guidanceAt(text, start);
      if (brainstorm !== null) start += BRAINSTORM_GUIDANCE[brainstorm].length;
    }
    const block = BLOCKS.find(([blockStart]) => text.startsWith(blockStart, start));
    if (block === undefined) break;
    const [blockStart, blockEnd] = block;
    const end = text.indexOf(blockEnd, start + blockStart.length);
    if (end === -1) break;
    start = end + blockEnd.length;
    opening ||= blockStart === BRAINSTORM_OPENING_START;
  }
  return { message: text.slice(start), brainstorm, opening };
}

function guidanceAt(text: string, position: number): BrainstormKind | null {
  if (text.startsWith(BRAINSTORM_GUIDANCE.spoken, position)) return "spoken";
  if (text.startsWith(BRAINSTORM_GUIDANCE.written, position)) return "written";
  return null;
}

/** The person's own words of a message as it was sent. */
export function messageBody(text: string): string {
  return stripMessageMarkers(text).message;
}

/** Whether the message only asked a coworker to open a brainstorm. */
export function isBareOpening(text: string): boolean {
  const { message, opening } = stripMessageMarkers(text);
  return opening && message === "";
}

/** The guidance that a message starts with, and what follows it. */
export function brainstormGuidanceOf(
  text: string,
): { readonly kind: BrainstormKind; readonly message: string } | null {
  const kind = guidanceAt(text, 0);
  return kind && { kind, message: text.slice(BRAINSTORM_GUIDANCE[kind].length) };
}

/** The message with what its coworker has to know of its limits. */
export const withLimitContext = (limits: string, message: string): string =>
  LIMIT_CONTEXT_START + limits + LIMIT_CONTEXT_END + message;

/** The message with what the person wrote to others in the thread meanwhile. */
export const withThreadContext = (texts: readonly string[], message: string): string =>
  THREAD_CONTEXT_START +
  texts.map((text) => JSON.stringify({ sender: "person", text })).join("\n") +
  THREAD_CONTEXT_END +
  message;

/** Whether the message tells a coworker of changed limits, by itself or among what happened in a thread. */
export function isLimitContextMessage(text: string): boolean {
  const message = brainstormGuidanceOf(text)?.message ?? text;
  return (
    message.startsWith(LIMIT_CONTEXT_START) ||
    (message.startsWith(THREAD_CONTEXT_START) && message.includes(LIMIT_CONTEXT_START))
  );
}

/** Has a coworker answer a message that Mivo wrote in the person's language. */
export const withReplyLanguage = (text: string, languageName: string): string =>
  `${text}\n\nReply language: ${languageName}, unless your profile records a standing language preference: that one wins.`;

/** Earlier versions named nothing but the language. */
const REPLY_LANGUAGE =
  /\n\nReply language: [\p{L} ]+(?:, unless your profile records a standing language preference: that one wins\.)?$/u;

export const withoutReplyLanguage = (text: string): string => text.replace(REPLY_LANGUAGE, "");

/** Has a coworker speak first in a voice brainstorm. */
export function brainstormOpeningPrompt(languageName: string): string {
  return `${BRAINSTORM_OPENING_START}The person just started a Brainstorm voice chat and has not said anything yet. Greet them in one short spoken sentence that asks what they want to brainstorm. You may refer to what you know about them or this project. Speak ${languageName}. Do not create files for this greeting.${BRAINSTORM_OPENING_END}`;
}
