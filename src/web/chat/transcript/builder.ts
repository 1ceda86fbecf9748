import type { SessionEvent } from "@mivo/shared/runtime/events";
import { type MessagePlaces, pendingMessageItems } from "./deliveries";
import { countDones, firstRelayedMessage, isBackgroundStopped, isPersonCancel } from "./events";
import type {
  EngineSwitch,
  InputItem,
  QueuedMessage,
  StreamedText,
  TranscriptInput,
  TranscriptItem,
  TranscriptModel,
  TranscriptSegment,
  TranscriptTurn,
  TurnUserMessage,
} from "./model";
import { createRemember, keepEqual, keepFields, type Remember, sameElements } from "./remember";
import { pendingQuestionEvent } from "./requests";
import { liveUnlessFinal } from "./texts";
import { buildTurnItems, createTurnMemory, type ParsedTurn, type TurnContext } from "./turn-items";
import { createSessionReader, type SessionReading, type Turn } from "./turns";

export type TranscriptBuilder = (input: TranscriptInput) => TranscriptModel;

/**
 * Builds a chat's transcript again and again. Only the turns about which something is new are read, and what did
 * not change stays the same object.
 */
export function createTranscriptBuilder(): TranscriptBuilder {
  let sessions = new Map<string, SessionBuilder>();
  let last: TranscriptModel | undefined;

  function buildSegments(input: TranscriptInput, segments: readonly TranscriptSegment[]): TranscriptModel {
    const builders = segments.map(
      ({ sessionId }) => sessions.get(sessionId) ?? createSessionBuilder(sessionId),
    );
    sessions = new Map(
      segments.map(({ sessionId }, index) => [sessionId, builders[index] as SessionBuilder]),
    );
    const readings = segments.map(({ events }, index) => (builders[index] as SessionBuilder).read(events));
    const lastIndex = segments.length - 1;
    const segmentOf = (key: string | undefined) => {
      const owner = key === undefined ? -1 : readings.findLastIndex(({ messages }) => messages.has(key));
      return owner === -1 ? lastIndex : owner;
    };
    const withAttachments = readings.findLastIndex(({ lastAttachmentSeq }) => lastAttachmentSeq > 0);

    const turns: TranscriptTurn[] = [];
    const queued: QueuedMessage[] = [];
    const switches: { readonly beforeTurn: number; readonly switch: EngineSwitch }[] = [];
    let endsBefore = 0;
    for (const [index, segment] of segments.entries()) {
      const ends = endsBefore;
      const outgoing = input.outgoing
        .filter(({ options }) => segmentOf(options?.key) === index)
        .map((entry) => ({
          ...entry,
          afterDones: Math.max(entry.afterDones - ends, 0),
          sentDones: Math.max(entry.sentDones - ends, 0),
        }));
      const own = (builders[index] as SessionBuilder).build(
        {
          ...(index === 0 ? input : withoutFirstMessage(input)),
          ...(index < lastIndex && {
            pending: [],
            streamed: null,
            openRequestId: null,
            pendingQuestion: null,
          }),
          sessionId: segment.sessionId,
          harness: segment.harness,
          events: segment.events,
          outgoing,
        },
        readings[index] as SessionReading,
        index < withAttachments,
      );
      if (segment.switch) switches.push({ beforeTurn: turns.length, switch: segment.switch });
      for (const turn of own.turns) turns.push(turn);
      queued.push(...own.queued);
      endsBefore += countDones(segment.events);
    }
    return { turns, queued, switches };
  }

  const single = createSessionBuilder(null);
  return (input) => {
    const next = input.segments
      ? buildSegments(input, input.segments)
      : single.build(input, single.read(input.events), false);
    last = keepFields(last, next);
    return last;
  };
}

function withoutFirstMessage(input: TranscriptInput): TranscriptInput {
  const { firstMessage: _, firstPersonText: __, firstMessageAppOwned: ___, ...others } = input;
  return others;
}

type SessionBuilder = ReturnType<typeof createSessionBuilder>;

interface Parsed {
  readonly events: readonly SessionEvent[];
  readonly live: StreamedText | null;
  /** What is known of the answers to the turn's requests. */
  readonly answers: readonly unknown[];
  readonly turn: ParsedTurn;
}

interface SessionModel {
  readonly turns: readonly TranscriptTurn[];
  readonly queued: readonly QueuedMessage[];
}

const NEW_TURN: Turn = { events: [], completed: false };

/** `segmentId`: the session, when it is one of several. */
function createSessionBuilder(segmentId: string | null) {
  const read = createSessionReader();
  let memory = createTurnMemory();
  let inSegment = createRemember();
  let input: Omit<TranscriptInput, "segments" | "streamed"> | undefined;
  let place: TurnContext["place"] = null;
  let parsed: (Parsed | undefined)[] = [];
  let model: SessionModel = { turns: [], queued: [] };
  /** How many of the model's turns nothing was added to but by the log. */
  let settledTurns = 0;
  let streamed: StreamedText | null = null;
  const inputs = new Map<string, InputItem>();

  function answersOf(events: readonly SessionEvent[], { resolutions }: SessionReading): readonly unknown[] {
    const { decisions, openRequestId, pendingQuestion } = input as TranscriptInput;
    return events.flatMap((event) => {
      if (event.type !== "permission_request" && event.type !== "question") return [];
      const id = event.payload.request_id;
      const isOpen = id === openRequestId || id === pendingQuestion?.request_id;
      return [resolutions.get(id), decisions?.get(id), isOpen, pendingQuestion === undefined];
    });
  }

  return {
    read,

    build(
      { segments: _, streamed: writing, ...told }: TranscriptInput,
      reading: SessionReading,
      hasLaterAttachments: boolean,
    ): SessionModel {
      const earlier = input;
      const current = keepFields(earlier && { ...earlier, events: told.events }, told);
      input = current;
      streamed = keepEqual(streamed, writing ?? null);
      const { sessionId, placeOf } = current;
      const nextPlace = keepEqual(place, (sessionId !== undefined && placeOf?.(sessionId)) || null);
      if (!earlier || nextPlace !== place || describesOtherwise(earlier, current)) {
        memory = createTurnMemory();
        inSegment = createRemember();
        parsed = [];
      }
      const isOther = !earlier || nextPlace !== place || !sameBesideEvents(earlier, current);
      place = nextPlace;

      const first =
        current.firstMessage === undefined || current.olderHistory?.pending
          ? null
          : {
              text: current.firstMessage,
              ...(current.firstPersonText !== undefined && { personText: current.firstPersonText }),
            };
      const live = liveUnlessFinal(reading.turns.at(-1)?.events ?? [], streamed);
      const places = (turns: readonly Turn[]) =>
        pendingMessageItems({
          reading,
          turns,
          outgoing: current.outgoing,
          pending: current.pending ?? [],
          first,
        });
      const turns = withOpenTurns(
        reading,
        current,
        live,
        () => first !== null || places([]).inputsOf(0).length > 0,
      );
      const messages = places(turns);
      const context: TurnContext = {
        input: current,
        place,
        breaks: new Set(
          (current.historyEvents ?? [])
            .filter(({ session_id }) => session_id === current.sessionId)
            .map(({ after_seq }) => after_seq),
        ),
        resolutions: reading.resolutions,
        memory,
      };

      const buildTurn = (index: number): TranscriptTurn => {
        const turn = turns[index] as Turn;
        const ownLive = index === turns.length - 1 ? live : null;
        const answers = answersOf(turn.events, reading);
        let known = parsed[index];
        if (
          known?.events !== turn.events ||
          known.live !== ownLive ||
          !sameElements(known.answers, answers)
        ) {
          const items = buildTurnItems(turn.events, context, ownLive);
          known = { events: turn.events, live: ownLive, answers, turn: items };
          parsed[index] = known;
        }
        const user = messages.userOf(index);
        const isAppOwned = index === 0 && first !== null && current.firstMessageAppOwned === true;
        const next: TranscriptTurn = {
          ...(turn.completed && { completed: true }),
          user: isAppOwned ? null : user,
          skill: known.turn.skill,
          permissions: known.turn.permissions,
          ...userMessageTurnParts(turn.events, known.turn, inputsOf(messages, index), {
            showCoworkerReplies: current.showCoworkerReplies === true,
            throughSeq: current.olderHistory?.throughSeq,
            lastAttachmentSeq: hasLaterAttachments ? Number.MAX_SAFE_INTEGER : reading.lastAttachmentSeq,
          }),
        };
        return kept(next, index);
      };

      const kept = (turn: TranscriptTurn, index: number) =>
        keepFields(
          model.turns[index],
          segmentId === null ? turn : asSegmentTurn(turn, index, segmentId, inSegment),
        );

      const inputsOf = (from: MessagePlaces, index: number) =>
        from.inputsOf(index).map((item) => {
          const kept = keepEqual(inputs.get(item.key), item);
          inputs.set(item.key, kept);
          return kept;
        });

      const all = isOther || reading.changed === null;
      const firstOpen = all ? 0 : Math.min(Math.max(settledTurns - 1, 0), turns.length);
      const next = model.turns.slice(0, firstOpen);
      for (const index of reading.changed ?? []) if (index < firstOpen) next[index] = buildTurn(index);
      for (let index = firstOpen; index < turns.length; index += 1) next.push(buildTurn(index));
      for (const message of messages.trailing) next.push(kept(sentTurn(message), next.length));
      settledTurns = reading.turns.length;
      parsed.length = Math.min(parsed.length, turns.length);
      model = {
        turns: sameElements(next, model.turns) ? model.turns : next,
        queued: keepEqual(model.queued, messages.queued),
      };
      return model;
    },
  };
}

type SessionInput = Omit<TranscriptInput, "segments" | "streamed">;

/** Whether tool calls and requests would be told in other words. */
function describesOtherwise(a: SessionInput, b: SessionInput): boolean {
  const wording = ({ harness, project, cwd, sessionId, limitKind, given, historyEvents }: SessionInput) => [
    harness,
    project,
    cwd,
    sessionId,
    limitKind,
    given,
    historyEvents,
  ];
  return !sameElements(wording(a), wording(b));
}

function sameBesideEvents(a: SessionInput, b: SessionInput): boolean {
  const others = ({ events: _, ...rest }: SessionInput) => rest;
  const [before, after] = [others(a), others(b)];
  return keepFields(before, after) === before;
}

/** The session's turns, with room for what shows before the log tells of it. */
function withOpenTurns(
  reading: SessionReading,
  { pendingQuestion }: SessionInput,
  live: StreamedText | null,
  hasMessage: () => boolean,
): readonly Turn[] {
  let { turns, ended } = reading;
  if (pendingQuestion && !reading.requestTurns.has(pendingQuestion.request_id)) {
    const event = pendingQuestionEvent(pendingQuestion, reading.lastSeq);
    const open = ended ? undefined : turns.at(-1);
    turns = open
      ? [...turns.slice(0, -1), { ...open, events: [...open.events, event] }]
      : [...turns, { ...NEW_TURN, events: [event] }];
    ended = false;
  }
  if (turns.length === 0 && hasMessage()) turns = [NEW_TURN];
  return live && (turns.length === 0 || ended) ? [...turns, NEW_TURN] : turns;
}

interface TurnPartOptions {
  readonly showCoworkerReplies: boolean;
  readonly throughSeq: number | undefined;
  readonly lastAttachmentSeq: number;
}

function userMessageTurnParts(
  events: readonly SessionEvent[],
  parsed: ParsedTurn,
  inputs: readonly InputItem[],
  { showCoworkerReplies, throughSeq, lastAttachmentSeq }: TurnPartOptions,
): Pick<
  TranscriptTurn,
  "fileRequests" | "text" | "items" | "retainedKey" | "stoppedByPerson" | "backgroundWorkStopped"
> {
  const fileRequests = events.filter(
    (event) => event.type === "file_requested" && event.seq > lastAttachmentSeq,
  );
  const hidesText = !showCoworkerReplies && firstRelayedMessage(events) !== undefined;
  const own = hidesText ? parsed.items.filter(({ type }) => type !== "text") : parsed.items;
  const items: readonly TranscriptItem[] =
    inputs.length === 0 ? own : [...own, ...inputs].sort((a, b) => a.seq - b.seq);
  const retained =
    throughSeq === undefined ? undefined : (events.findLast(({ seq }) => seq <= throughSeq) ?? events[0]);
  const stopped = events.findLast(isBackgroundStopped);
  return {
    ...(fileRequests.length > 0 && { fileRequests: fileRequests as TranscriptTurn["fileRequests"] }),
    text: hidesText ? "" : parsed.text,
    items,
    ...(retained && { retainedKey: retained.seq }),
    ...(events.some(isPersonCancel) && { stoppedByPerson: true }),
    ...(stopped && { backgroundWorkStopped: stopped.payload.message }),
  };
}

function asSegmentTurn(
  turn: TranscriptTurn,
  index: number,
  sessionId: string,
  remember: Remember,
): TranscriptTurn {
  const items = turn.items.map((item) =>
    remember(item, [], () => ({ ...item, key: `${sessionId}:${item.key}` })),
  );
  return { ...turn, items, origin: { sessionId, turn: index + 1 } };
}

const sentTurn = (user: TurnUserMessage): TranscriptTurn => ({
  user,
  text: "",
  skill: null,
  permissions: [],
  items: [],
});
