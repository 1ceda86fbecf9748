import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";

// What a coworker is shown of its work to learn from it.

export type WorkPart =
  | { readonly person: string }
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

function partOf(event: SessionEvent): WorkPart | null {
  switch (event.type) {
    case "user_message": {
      const { text, person_text, sender_session_id } = event.payload;
      return sender_session_id === undefined ? { person: cut(person_text ?? text) } : { teammate: cut(text) };
    }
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

/** Small talk teaches nothing: the coworker did something, or the person answered what it had said. */
export const canTeach = (work: readonly WorkPart[], isAnswer: boolean): boolean =>
  work.some((part) => "step" in part) || work.filter((part) => "person" in part).length > (isAnswer ? 0 : 1);
