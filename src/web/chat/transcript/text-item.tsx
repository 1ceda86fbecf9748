import { startTransition, useContext, useEffect, useMemo, useState } from "react";
import { flushSync } from "react-dom";
import { useStableCallback } from "../../hooks/stable-callback";
import { useLiveTextEntry } from "../../stores/live-text";
import { useSettings } from "../../stores/records";
import { LinkCardsContext } from "../markdown/body";
import { DrawNoteContext } from "../markdown/links";
import { LongMarkdown } from "../markdown/long-markdown";
import {
  createTextCutter,
  type Definition,
  definitionsIn,
  LONG_PIECE_CHARS,
  pieceOfNote,
  withDefinitions,
} from "../markdown/long-text";
import { type Reveal, revealInPieces } from "../markdown/reveal";
import { FocusedMessage, MessageFocusContext } from "../markdown/search-marks";
import { beginsWith, MessageMarkdown } from "../markdown/text";
import { estimatedHeight } from "../markdown/written-text";
import { useMessageCards } from "./message-cards";
import type { TextEntry } from "./model/model";
import { NearView } from "./near-view";
import { TranscriptScrollContext } from "./scroll";

const NO_DEFINITIONS: readonly Definition[] = [];

/** What a coworker wrote. Only this is drawn again while more of it arrives. */
export function TextItem({ item }: { readonly item: TextEntry }) {
  const cards = useMessageCards(item);
  return (
    <LinkCardsContext value={cards}>
      <WrittenItem item={item} />
    </LinkCardsContext>
  );
}

function WrittenItem({ item }: { readonly item: TextEntry }) {
  const { streaming, live, sources } = item;
  const { display_density } = useSettings();
  const entry = useLiveTextEntry(live?.sessionId ?? null);
  const text = item.text + (entry && entry.messageId === live?.messageId ? entry.text : "");
  const [cut] = useState(createTextCutter);
  const { settled, rest, unfinished } = cut(text, !streaming);
  const [, cutMore] = useState({});
  useEffect(() => {
    if (!unfinished) return;
    const timer = setTimeout(() => startTransition(() => cutMore({})));
    return () => clearTimeout(timer);
  });
  const [seenFrom] = useState(streaming ? settled.length : Number.POSITIVE_INFINITY);
  const isCut = settled.length > 0;
  const definitions = useMemo(
    () => (isCut && !streaming ? definitionsIn(text) : NO_DEFINITIONS),
    [isCut, streaming, text],
  );
  const focus = useContext(MessageFocusContext);
  const source = focus && sources.find(({ seq }) => seq === focus.seq);
  const reveals = focus && source ? revealInPieces([...settled, rest], source, focus) : [];

  const [wanted, setWanted] = useState(-1);
  const scroll = useContext(TranscriptScrollContext);
  const drawNote = useStableCallback((note: string) => {
    if (scroll?.node) scroll.pauseFollowing(scroll.node);
    const piece = pieceOfNote(note, [...settled, rest], definitions);
    flushSync(() => setWanted(piece));
  });

  const end = unfinished ? (
    <div style={{ height: estimatedHeight(rest) }} />
  ) : (
    <TextPiece text={rest} definitions={definitions} streaming={streaming} reveal={reveals[settled.length]} />
  );
  if (!isCut) return end;
  return (
    <div className="mivo-markdown" data-markdown-density={display_density} data-pieces>
      <DrawNoteContext value={drawNote}>
        {settled.map((piece, index) => (
          <NearView
            // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added.
            key={index}
            estimate={estimatedHeight(piece)}
            begins={beginsWith(piece)}
            // What settles under the person's eyes has been drawn already.
            startsNear={index >= seenFrom}
            isWanted={index === wanted || reveals[index]?.focus.ref !== undefined}
          >
            <TextPiece text={piece} definitions={definitions} reveal={reveals[index]} />
          </NearView>
        ))}
        {end}
      </DrawNoteContext>
    </div>
  );
}

interface TextPieceProps {
  readonly text: string;
  /** Of the whole text. */
  readonly definitions: readonly Definition[];
  readonly streaming?: boolean;
  readonly reveal: Reveal | undefined;
}

function TextPiece({ text, definitions, streaming = false, reveal }: TextPieceProps) {
  const complete = useMemo(() => withDefinitions(text, definitions), [text, definitions]);
  if (streaming || text.length <= LONG_PIECE_CHARS)
    return <MessageMarkdown text={complete} streaming={streaming} reveal={reveal} />;
  if (!reveal) return <LongMarkdown text={text} />;
  return (
    <FocusedMessage focus={reveal.focus}>
      <LongMarkdown text={text} />
    </FocusedMessage>
  );
}
