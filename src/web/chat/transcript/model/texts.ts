import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { detectLoginRequired, isLoginFailureText } from "../../../engines/apps/login-detection";
import type { LiveMark, StreamedText, TextSource } from "./model";
import type { Remember } from "./remember";
import { errorEchoTest } from "./turn-errors";

type TextEvent = EventOf<"text">;

/** What the coworker wrote without doing anything else in between. */
interface TurnText {
  readonly seq: number;
  /** Unique within the turn. */
  readonly id: string;
  readonly text: string;
  readonly streaming: boolean;
  readonly sources: readonly TextSource[];
  readonly live?: LiveMark;
}

const GAP = "\n\n";
/** So much text in a row is not joined with more: whoever draws or searches it would have to read it all again. */
const LONGEST_JOINED = 100_000;

const isTopLevelText = (event: SessionEvent | undefined): event is TextEvent =>
  event?.type === "text" && !event.payload.parent_tool_use_id;

/** Joins texts that follow each other, unless something stands between them: `breaks` holds such places. */
export function mergeTurnTexts(
  events: readonly SessionEvent[],
  breaks: ReadonlySet<number>,
  remember: Remember = (_key, _parts, make) => make(),
): readonly TurnText[] {
  const runs: TextEvent[][] = [];
  let isOpen = false;
  let length = 0;
  for (const event of events) {
    if (isTopLevelText(event)) {
      if (isOpen && length < LONGEST_JOINED) runs.at(-1)?.push(event);
      else {
        runs.push([event]);
        length = 0;
      }
      length += event.payload.text.length;
      isOpen = true;
    } else isOpen = false;
    if (breaks.has(event.seq)) isOpen = false;
  }
  const ids = new Set<string>();
  return runs.map((run) => {
    const first = run[0] as TextEvent;
    const own = first.payload.message_id ?? `${first.seq}`;
    const id = ids.has(own) ? `${own}:${first.seq}` : own;
    ids.add(id);
    return remember(first, [id, ...run], () => joinRun(id, run));
  });
}

function joinRun(id: string, run: readonly TextEvent[]): TurnText {
  const sources: TextSource[] = [];
  let text = "";
  for (const { seq, payload } of run) {
    const start = sources.length === 0 ? 0 : text.length + GAP.length;
    text += (sources.length === 0 ? "" : GAP) + payload.text;
    sources.push({ seq, start, end: text.length });
  }
  return { seq: run[0]?.seq ?? 0, id, text, streaming: false, sources };
}

/** All that the coworker wrote in a turn, and last what it is writing now. */
export function turnTexts(
  events: readonly SessionEvent[],
  live: StreamedText | null,
  breaks: ReadonlySet<number>,
  remember?: Remember,
): readonly TurnText[] {
  const repeatsError = errorEchoTest(events);
  const lastVisible = events.findLastIndex(
    (event) => isTopLevelText(event) && !repeatsError(event.payload.text),
  );
  const texts = mergeTurnTexts(events.slice(0, lastVisible + 1), breaks, remember);
  const isNotice = detectLoginRequired(events) ? isLoginFailureText : () => false;
  const shown = texts.filter(({ text }) => !isNotice(text));

  if (!live || (live.text === "" && live.sessionId === undefined)) return shown;
  if (live.text !== "" && (repeatsError(live.text) || isNotice(live.text))) return shown;
  const last = events.at(-1);
  const continues = lastVisible !== -1 && last === events[lastVisible] && !breaks.has(last?.seq ?? 0);
  const latest = continues ? shown.at(-1) : undefined;
  const written = latest && latest.text.length < LONGEST_JOINED ? latest : undefined;
  return [...(written ? shown.slice(0, -1) : shown), liveTail(written, last, live)];
}

function liveTail(
  written: TurnText | undefined,
  last: SessionEvent | undefined,
  { messageId, text, sessionId }: StreamedText,
): TurnText {
  return {
    ...(written ?? { seq: (last?.seq ?? 0) + 0.5, id: messageId, sources: [] }),
    text: written ? written.text + GAP + text : text,
    streaming: true,
    ...(sessionId !== undefined && { live: { sessionId, messageId } }),
  };
}

/** Nothing once the text has arrived whole. */
export function liveUnlessFinal(
  events: readonly SessionEvent[],
  live: StreamedText | null | undefined,
): StreamedText | null {
  const isFinal = events.some(
    (event) => event.type === "text" && event.payload.message_id === live?.messageId,
  );
  return live && !isFinal ? live : null;
}
