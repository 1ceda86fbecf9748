import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { shownText } from "@mivo/shared/runtime/protocol/message-words";
import { utf8Length } from "@mivo/shared/values/utf8";
import type { RuntimeContext } from "../context";
import { Refusal } from "../refusal";
import { askOnce } from "../sessions/ask-once";
import { failedFor, MoveFailure } from "./failure";

// What the next AI app is told of the work so far.

const INSTRUCTIONS = `The chat below, between a person and their AI coworker, moves to another AI app. Write the hand-off with which the coworker goes on there as if nothing had happened: the other app will see nothing of the chat but your text. Use no tools, ask nothing and change no files.

Tell, in the language of the chat:
- what the person wants, with every wish, rule and decision of theirs that still counts;
- what has been done and found out, with the files, commands and results that matter;
- what is not finished yet, and what comes next.

Keep names, numbers, dates, paths and quotes exactly as they are. Leave out what does not matter any more. Answer with the hand-off alone, as Markdown.`;

/** About as much as every AI app reads at once, beside its own instructions. */
const MAX_CHAT_LENGTH = 160_000;
const MAX_TEXT_LENGTH = 12_000;
const MAX_HAND_OFF_BYTES = 65_536;
const HAND_OFF_MS = 5 * 60_000;

type Said =
  | { readonly person: string }
  /** A task that it has run counts among them. */
  | { readonly mivo: string }
  | { readonly teammate: string }
  | { readonly coworker: string }
  | { readonly file: string; readonly change: string }
  | { readonly failure: string };

function sayingOf(event: SessionEvent): Said | null {
  switch (event.type) {
    case "user_message": {
      const text = cut(shownText(event.payload));
      const author = authorOf(event.payload);
      return author === "person"
        ? { person: text }
        : author === "coworker"
          ? { teammate: text }
          : { mivo: text };
    }
    case "text":
      return { coworker: cut(event.payload.text) };
    case "file_change":
      return { file: event.payload.path, change: event.payload.change };
    case "error":
    case "rate_limited":
    case "login_required":
      return { failure: event.payload.message };
    default:
      return null;
  }
}

const cut = (text: string) => (text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}…` : text);

/**
 * What is asked for the hand-off; null where nothing was said. The last line holds the chat alone, from the events the
 * newest first: of a chat too long for one reading, the older part is left out.
 */
export function handOffPrompt(events: Iterable<SessionEvent>, earlier: string | null): string | null {
  const said: Said[] = [];
  let length = earlier?.length ?? 0;
  for (const event of events) {
    const saying = sayingOf(event);
    if (!saying) continue;
    length += JSON.stringify(saying).length;
    if (length > MAX_CHAT_LENGTH && said.length > 0) break;
    said.push(saying);
  }
  if (said.length === 0 && earlier === null) return null;
  const chat = [...(earlier === null ? [] : [{ handed_off_before: earlier }]), ...said.reverse()];
  return `${INSTRUCTIONS}\n\nThe chat is ${JSON.stringify(chat)}`;
}

/** Has an AI app write the hand-off. `started` hears of the session that it works in. */
export async function writeHandOff(
  context: RuntimeContext,
  question: Parameters<typeof askOnce>[1],
  signal: AbortSignal,
  started: (session: string) => void,
): Promise<string> {
  const timeout = AbortSignal.timeout(HAND_OFF_MS);
  const { end, text } = await askOnce(context, question, AbortSignal.any([signal, timeout]), started).catch(
    failedFor("harness_failed"),
  );
  signal.throwIfAborted();
  const failure = (reason: MoveFailure["reason"], code: RuntimeErrorCode, message: string) =>
    new MoveFailure(reason, new Refusal(code, message, { harness: question.harness }));
  if (timeout.aborted) throw failure("compaction_timeout", "harness_timeout", "No hand-off came");
  if (end === "login_required") throw failure("harness_failed", "login_required", "Nobody is signed in");
  if (end !== "done") throw failure("harness_failed", "harness_error", `The hand-off ended as ${end}`);
  const handOff = text.trim();
  if (handOff === "" || utf8Length(handOff) > MAX_HAND_OFF_BYTES)
    throw failure("compaction_invalid", "harness_error", "The hand-off is no use");
  return handOff;
}
