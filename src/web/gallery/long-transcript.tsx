import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { useMemo, useRef, useState } from "react";
import { useLiveText } from "../chat/open/live-text";
import { TurnFrame, useTurnFocus } from "../chat/screen/message-focus";
import { createTranscriptBuilder } from "../chat/transcript/model/builder";
import { transcriptTurnKey } from "../chat/transcript/model/turn-keys";
import { TranscriptScroller } from "../chat/transcript/scroller";
import { TypingIndicator } from "../chat/transcript/status-lines";
import { LiveTextFollower, VirtualTurnList } from "../chat/transcript/turn-list";
import { EMPTY_LOG, mergeEvents } from "../stores/event-log";
import { applyTextDeltas, endLiveText } from "../stores/live-text";
import { call, done, result, SESSION, said, text, uuid } from "../stores/sample-session";
import { Button } from "../ui/button";
import { chatOf, morningEvents } from "./sample-chat";
import { SampleTurn, useItemContext } from "./sample-turn";

const TURNS = 2000;
const OLDER_TURNS = 40;
const EVENTS_PER_TURN = 10;

/** Turns of very different heights. */
function turnEvents(turn: number): readonly SessionEvent[] {
  const words = "The sales report counts an order when it is placed, the finance report when it is paid. ";
  return morningEvents(
    [
      said(`Question ${turn}`, turn),
      call(`a${turn}`, "Read", { file_path: `/home/ana/Reports/${turn}.md` }),
      result(`a${turn}`),
      text(`Answer ${turn}. ${words.repeat(1 + ((turn * 7) % 13))}`, turn),
      done,
    ],
    turn * EVENTS_PER_TURN,
  );
}

const answerSeq = (turn: number) => turnEvents(turn).find(({ type }) => type === "text")?.seq ?? 0;

const range = (first: number, last: number) =>
  Array.from({ length: last - first }, (_, index) => first + index);

/** Made only when somebody wants to see it, since that takes a while. */
export function LongTranscript() {
  const [isOpen, setOpen] = useState(false);
  if (isOpen) return <LongChat />;
  return (
    <Button variant="secondary" track="common.tryAgain" className="self-start" onClick={() => setOpen(true)}>
      A chat of {TURNS} turns
    </Button>
  );
}

/** A chat that grows at both ends. */
function LongChat() {
  const [build] = useState(createTranscriptBuilder);
  const [first, setFirst] = useState(OLDER_TURNS + 1);
  const [events, setEvents] = useState(
    () => mergeEvents(EMPTY_LOG, range(first, first + TURNS).flatMap(turnEvents)).log,
  );
  const [sent, setSent] = useState(0);
  const [writing, setWriting] = useState(0);
  const [found, setFound] = useState<number | null>(null);
  const next = useRef(first + TURNS);
  const pieces = useRef(0);
  const count = useRef<HTMLOutputElement>(null);
  const [noteDrawing] = useState(() => () => {
    if (count.current) count.current.value = `${Number(count.current.value) + 1}`;
  });

  const focus = useTurnFocus(
    found === null
      ? {}
      : {
          focusSeq: answerSeq(first + found),
          focusNavigation: `${found}`,
          searchQuery: `PAID ${first + found}`,
        },
  );

  const isWriting = writing > 0;
  const streamed = useLiveText(SESSION, isWriting);
  const model = build({ ...chatOf(events), streamed });
  const items = useItemContext(isWriting, noteDrawing);
  const keys = useMemo(() => transcriptTurnKey(model, isWriting), [model, isWriting]);

  const loadOlder = () => {
    if (first === 1) return;
    setFirst(1);
    setEvents(mergeEvents(events, range(1, first).flatMap(turnEvents)).log);
  };
  const add = (added: readonly SessionEvent[]) => {
    endLiveText(new Map([[SESSION, added]]));
    setEvents(mergeEvents(events, added).log);
  };
  const write = () => {
    applyTextDeltas([
      {
        session_id: SESSION,
        message_id: `txt_${uuid(next.current)}`,
        index: pieces.current,
        delta: "More and more words arrive in this answer. ".repeat(3),
      },
    ]);
    pieces.current += 1;
  };
  const actions = {
    Reply() {
      add(turnEvents(next.current).slice(isWriting ? 1 : 0));
      next.current += 1;
      setWriting(0);
    },
    Ask() {
      pieces.current = 0;
      add(turnEvents(next.current).slice(0, 1));
      setSent(sent + 1);
      setWriting(next.current);
    },
    Write: write,
    Find: () => setFound(found === null ? 1000 : null),
  };
  return (
    <div className="flex flex-col gap-space-12">
      <div className="flex flex-wrap items-center gap-space-8">
        {Object.entries(actions).map(([label, act]) => (
          <Button key={label} variant="secondary" size="sm" track="common.tryAgain" onClick={act}>
            {label}
          </Button>
        ))}
        <output ref={count} className="text-caption text-secondary" aria-label="Texts drawn" />
      </div>
      <div className="flex h-[560px] flex-col rounded-lg border border-subtle">
        <TranscriptScroller
          className="px-space-24 py-space-16"
          label="Conversation"
          sent={sent}
          jumpLabel="New messages"
          onReachStart={loadOlder}
        >
          <LiveTextFollower model={model} />
          <VirtualTurnList
            count={keys.length}
            itemKeys={keys}
            version={model}
            focusKey={found === null ? undefined : keys[found]}
            focusNavigation={found === null ? undefined : `${found}`}
            focusMessage={focus.message?.ref}
            historyRange={{ first: events.at(0)?.seq ?? 0, last: events.at(-1)?.seq ?? 0, pending: false }}
            draw={(index) => {
              const turn = model.turns[index];
              return turn ? (
                <TurnFrame focus={index === found ? focus : null}>
                  <SampleTurn turn={turn} items={items} />
                </TurnFrame>
              ) : (
                <TypingIndicator label="Ana is working on it…" />
              );
            }}
          />
        </TranscriptScroller>
      </div>
    </div>
  );
}
