import { useContext, useMemo, useState } from "react";
import { useLiveTextEntry } from "../../stores/live-text";
import type { Reveal } from "../markdown/body";
import { createTextCutter } from "../markdown/long-text";
import { MessageFocusContext } from "../markdown/search-marks";
import { MessageMarkdown } from "../markdown/text";
import type { TextEntry } from "./model/model";
import { NearView } from "./near-view";

/** What a coworker wrote. Only this is drawn again while more of it arrives. */
export function TextItem({ item }: { readonly item: TextEntry }) {
  const { text, streaming, live } = item;
  const entry = useLiveTextEntry(live?.sessionId ?? null);
  const tail = entry && entry.messageId === live?.messageId ? entry.text : "";
  const reveal = useReveal(item);
  const [cut] = useState(createTextCutter);
  const { settled, rest } = cut(text + tail);
  const end = <MessageMarkdown text={rest} streaming={streaming} reveal={reveal} />;
  if (settled.length === 0) return end;
  return (
    <div className="flex flex-col gap-space-12">
      {settled.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added.
        <NearView key={index} estimate={estimatedHeight(piece)}>
          <MessageMarkdown text={piece} />
        </NearView>
      ))}
      {end}
    </div>
  );
}

/** The part of a text to which a search or a link led. */
function useReveal({ sources }: TextEntry): Reveal | undefined {
  const focus = useContext(MessageFocusContext);
  const source = focus && sources.find(({ seq }) => seq === focus.seq);
  return useMemo(() => (focus && source ? { source, focus } : undefined), [focus, source]);
}

const CHARS_PER_LINE = 90;
const LINE_HEIGHT = 24;

const estimatedHeight = ({ length }: string): number => Math.ceil(length / CHARS_PER_LINE) * LINE_HEIGHT;
