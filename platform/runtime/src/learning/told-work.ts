import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";

// What a coworker is shown of its work to learn from it.

export type WorkPart =
  | { readonly person: string }
  | { readonly task: string }
  | { readonly teammate: string }
  | { readonly coworker: string }
  | { readonly step: string; readonly with: string }
  | { readonly failed: string };

/** Leaves room beside all else that a record of instructions holds. */
const MAX_WORK_LENGTH = 60_000;
const MAX_TEXT_LENGTH = 6000;
const MAX_STEP_LENGTH = 300;

const cut = (text: string, length = MAX_TEXT_LENGTH) =>
  text.length > length ? `${text.slice(0, length)}…` : text;

function messagePart({ payload }: EventOf<"user_message">): WorkPart | null {
  switch (authorOf(payload)) {
    case "person":
      return { person: cut(wordsOf(payload)) };
    case "task":
      return { task: cut(wordsOf(payload)) };
    case "coworker":
      return { teammate: cut(payload.text) };
    case "app":
      return null;
  }
}

function partOf(event: SessionEvent): WorkPart | null {
  switch (event.type) {
    case "user_message":
      return messagePart(event);
    case "text":
      return { coworker: cut(event.payload.text) };
    case "tool_call":
      return { step: event.payload.tool, with: cut(event.payload.input, MAX_STEP_LENGTH) };
    case "tool_result":
      return event.payload.is_error ? { failed: cut(event.payload.output, MAX_STEP_LENGTH) } : null;
    case "tool_refused":
      return { failed: cut(event.payload.reason, MAX_STEP_LENGTH) };
    default:
      return null;
  }
}

/** The last `turns` turns, from the events the newest first. Of very long work the older part is left out. */
export function toldWork(events: Iterable<SessionEvent>, turns: number): readonly WorkPart[] {
  const parts: WorkPart[] = [];
  let length = 0;
  let left = turns;
  for (const event of events) {
    const part = partOf(event);
    if (part) {
      length += JSON.stringify(part).length;
      if (length > MAX_WORK_LENGTH && parts.length > 0) break;
      parts.push(part);
    }
    if (event.type === "user_message") left -= 1;
    if (left <= 0) break;
  }
  return parts.reverse();
}

/** By these words people say that something counts from now on, in the languages that Mivo speaks. */
const LASTING_WISH = new RegExp(
  `(?<!\\p{L})(?:${[
    "remember|always|never|from now on|next time|every time|i prefer",
    "husk|alltid|aldri|heretter|fra nå av|neste gang|hver gang|jeg foretrekker",
    "lembre(?:-se)?|sempre|nunca|a partir de agora|daqui em diante|próxima vez|toda vez|prefiro",
  ].join("|")})(?!\\p{L})`,
  "iu",
);

/**
 * Small talk teaches nothing: the coworker did something, the person answered what it had said, or they said what
 * it shall keep to.
 */
export function canTeach(work: readonly WorkPart[], isAnswer: boolean): boolean {
  const said = work.flatMap((part) => ("person" in part ? part.person : []));
  return (
    said.length > (isAnswer ? 0 : 1) ||
    work.some((part) => "step" in part) ||
    said.some((words) => LASTING_WISH.test(words))
  );
}
