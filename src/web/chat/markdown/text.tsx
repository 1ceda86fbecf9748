import type { Settings } from "@mivo/shared/records/settings";
import { useMemo, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useSettings } from "../../stores/records";
import { MarkdownBody } from "./body";
import type { TablePart } from "./elements";
import { LONG_PIECE_CHARS } from "./long-text";
import { endOpenMarks } from "./open-marks";
import type { FootnoteLabels } from "./parse";
import type { Reveal } from "./reveal";
import { createStreamSplitter, type StreamedText } from "./streaming";
import { WrittenText } from "./written-text";

/** What a piece of a text begins with, which decides how far it stands from the one before; a paragraph is the rule. */
export const beginsWith = (piece: string): "heading" | "block" | undefined =>
  /^#{1,6}\s/.test(piece) ? "heading" : /^(?:```|~~~|\||>|---)/.test(piece) ? "block" : undefined;

interface MarkdownTextProps {
  readonly text: string;
  readonly labels: FootnoteLabels;
  /** The text is still arriving. */
  readonly streaming?: boolean;
  /** The text is one piece of a long table. */
  readonly tablePart?: TablePart;
  /** The text is one piece of a long code block. */
  readonly codePart?: boolean;
  /** Without it the spacing is that of the surrounding text. */
  readonly spacing?: Settings["display_density"];
  /** Stands in place of a table that is being written. */
  readonly writing?: string;
  /** Stands in place of a code block that is being written. */
  readonly writingCode?: string;
  readonly reveal?: Reveal | undefined;
}

/** Markdown with the labels and spacing of a chat, or with labels of its own and nothing else added. */
export function Markdown({
  labels,
  ...props
}: Omit<MarkdownTextProps, "labels"> & Partial<Pick<MarkdownTextProps, "labels">>) {
  return labels ? <MarkdownText {...props} labels={labels} /> : <MessageMarkdown {...props} />;
}

/** What a chat's texts call their footnotes. */
export function useMarkdownLabels(): FootnoteLabels {
  const { text } = useI18n();
  return useMemo(
    () => ({
      footnotes: text("chat.markdown.footnotes"),
      backReference: text("chat.markdown.backToReference", { n: "{n}" }),
    }),
    [text],
  );
}

export function MessageMarkdown(
  props: Omit<MarkdownTextProps, "labels" | "spacing" | "writing" | "writingCode">,
) {
  const { text } = useI18n();
  const { display_density } = useSettings();
  const labels = useMarkdownLabels();
  return (
    <MarkdownText
      {...props}
      labels={labels}
      spacing={display_density}
      writing={text("chat.markdown.writingTable")}
      writingCode={text("chat.markdown.writingCode")}
    />
  );
}

export function MarkdownText(props: MarkdownTextProps) {
  const { text, labels, streaming = false, tablePart, codePart, spacing, reveal } = props;
  const [splitStream] = useState(createStreamSplitter);
  if (tablePart || codePart)
    return <MarkdownBody text={text} {...labels} tablePart={tablePart} codePart={codePart} />;
  const { pieces, open }: StreamedText = streaming ? splitStream(text) : { pieces: [text], open: null };
  const placeholder = open === "table" ? props.writing : open === "code" ? props.writingCode : undefined;
  return (
    <div
      className="mivo-markdown"
      data-private="true"
      data-markdown-density={spacing}
      data-begins={pieces[0] && beginsWith(pieces[0])}
    >
      {(reveal ? [pieces.join("")] : pieces).map((piece, index) => (
        // An element of its own, because the browser looks at all that stands beside what is new.
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added, and the last one keeps its elements when it settles.
        <div key={index} className="mivo-markdown" data-begins={beginsWith(piece)}>
          {streaming && piece.length > LONG_PIECE_CHARS ? (
            // To read it again with each word would hold up the page.
            <WrittenText text={piece} />
          ) : (
            <MarkdownBody
              text={streaming && index === pieces.length - 1 ? endOpenMarks(piece) : piece}
              {...labels}
              reveal={reveal}
            />
          )}
        </div>
      ))}
      {placeholder !== undefined && <p className="text-secondary">{placeholder}</p>}
    </div>
  );
}
