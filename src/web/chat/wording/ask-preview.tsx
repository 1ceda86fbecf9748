import { Fragment } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { MessageMarkdown } from "../markdown/text";
import type { AskPreview } from "../tools/ask";
import { splitAtBlankLines } from "../tools/blank-lines";

type Text = I18n["text"];

/** What a tool call would write, send, run or open. */
export function AskPreviewBox({ preview, text }: { readonly preview: AskPreview; readonly text: Text }) {
  const note = previewNote(preview);
  return (
    <section aria-label={text("chat.ask.previewLabel")} className="flex flex-col gap-space-4">
      <div
        data-private="true"
        className={`rounded-lg border border-subtle bg-surface px-space-12 py-space-8 text-body ${
          preview.type === "command" && preview.whole ? "" : "max-h-[10.5lh] overflow-y-auto"
        }`}
      >
        <PreviewContent preview={preview} text={text} />
      </div>
      {note && <p className="text-caption text-secondary">{text(note)}</p>}
    </section>
  );
}

function previewNote(preview: AskPreview) {
  if (preview.type === "link") return null;
  if (preview.cut) return "chat.ask.previewCut";
  return preview.type === "command" && !preview.whole ? "chat.ask.previewScrolls" : null;
}

function PreviewContent({ preview, text }: { readonly preview: AskPreview; readonly text: Text }) {
  switch (preview.type) {
    case "text":
      if (preview.markdown) return <MessageMarkdown text={preview.text} />;
      return (
        <div className="wrap-anywhere whitespace-pre-wrap">
          <WrittenLines written={preview.text} text={text} />
        </div>
      );
    case "diff":
      return (
        <pre className="wrap-anywhere whitespace-pre-wrap font-mono text-mono">
          {preview.lines.map(({ sign, text }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: equal lines may follow each other
            <span key={index} className={`block ${sign === "-" ? "text-danger" : "text-success"}`}>
              {sign} {text}
            </span>
          ))}
        </pre>
      );
    case "fields":
      return (
        <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-space-12 gap-y-space-4">
          {preview.entries.map(([name, value], index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a name may stand twice
            <div key={index} className="contents">
              <dt className="text-secondary">{name}</dt>
              <dd className="wrap-anywhere whitespace-pre-wrap">
                <WrittenLines written={value} text={text} />
              </dd>
            </div>
          ))}
        </dl>
      );
    case "command":
      return (
        <pre className="wrap-anywhere whitespace-pre-wrap font-mono text-mono">
          <WrittenLines written={preview.text} text={text} />
        </pre>
      );
    case "link":
      return <pre className="whitespace-pre-wrap break-all font-mono text-mono">{preview.text}</pre>;
  }
}

/** A text as it is written, but for the empty lines that would push the rest of it out of sight. */
function WrittenLines({ written, text }: { readonly written: string; readonly text: Text }) {
  return splitAtBlankLines(written).map(({ text: lines, blank }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: equal parts may follow each other
    <Fragment key={index}>
      {lines}
      {blank > 0 && (
        <span className="block font-sans text-caption text-secondary">
          {text("chat.ask.blankLines", { count: blank })}
        </span>
      )}
    </Fragment>
  ));
}
