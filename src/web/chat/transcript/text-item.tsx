import { useLiveTextEntry } from "../../stores/live-text";
import { MessageMarkdown } from "../markdown/text";
import type { TextEntry } from "./model/model";

/** What a coworker wrote. Only this is drawn again while more of it arrives. */
export function TextItem({ item }: { readonly item: TextEntry }) {
  const { text, streaming, live } = item;
  const entry = useLiveTextEntry(live?.sessionId ?? null);
  const tail = entry && entry.messageId === live?.messageId ? entry.text : "";
  return <MessageMarkdown text={text + tail} streaming={streaming} />;
}
