import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import type { ToolActivity } from "@mivo/shared/tools/classify";
import { Fragment, type ReactNode } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { MessageMarkdown } from "../markdown/text";
import type { AskPreview, CommandAsk, PlacedAction, ToolAsk } from "../tools/ask";
import { splitAtBlankLines } from "../tools/blank-lines";
import type { Place } from "../tools/file-places";
import { emphasisMarker, renderEmphasized, withoutMarkers } from "./emphasis";

type Text = I18n["text"];

/** An ask that is said in a sentence of its own. */
type SpokenAsk = Exclude<ToolAsk, { readonly type: "count" }>;

export function askKey<Type extends SpokenAsk["type"]>(ask: { readonly type: Type }) {
  return `chat.ask.${ask.type}` as const;
}

/** What the folder is called in which a chat works. */
type HomeFolder = "project" | "chat" | "own";

/** The values of an ask's sentence; `target` is what it shows in bold. `agent` is who asks. */
function askTextValues(ask: SpokenAsk, agent: string, home: HomeFolder): Readonly<Record<string, string>> {
  switch (ask.type) {
    case "createFile":
    case "changeFile":
    case "readFile":
      return { agent, target: ask.file, ...placeValues(ask.place, home) };
    case "runCommand":
      return {
        agent,
        ...placeValues(ask.place, home),
        described: yesOrNo(ask.description !== null),
        description: ask.description ?? "",
        changes: yesOrNo(ask.also !== null),
      };
    case "openWebsite":
      return { agent, target: ask.site };
    case "mcpTool":
      return { agent, target: ask.service, action: ask.action };
    case "computer":
      return { agent, action: ask.action };
    case "folderSettings":
      return { agent };
    case "useTool":
      return { agent, target: ask.tool };
  }
}

function commandActionValues({ intent, name, place }: PlacedAction, home: HomeFolder) {
  return { intent, named: yesOrNo(name !== ""), target: name, ...placeValues(place, home) };
}

function placeValues({ where, folder }: Place, home: HomeFolder): Readonly<Record<keyof Place, string>> {
  return { where: where === "project" ? home : where, folder };
}

function yesOrNo(condition: boolean): "yes" | "no" {
  return condition ? "yes" : "no";
}

/** The headline of a permission question. */
export function askText(ask: SpokenAsk, agent: string, text: Text, home: HomeFolder = "project"): ReactNode {
  if (ask.type === "runCommand") return commandAskText(ask, agent, text, home);
  const values = askTextValues(ask, agent, home);
  const target = ask.type === "mcpTool" ? mcpActionLabel(ask, text) : (values.target ?? "");
  return renderEmphasized(text(askKey(ask), markedValues(values, 0)), [target]);
}

function commandAskText(ask: CommandAsk, agent: string, text: Text, home: HomeFolder): ReactNode {
  const named = ask.also === null ? ask.actions : [...ask.actions, ask.also];
  const phrases = named.map((action, index) =>
    text("chat.ask.commandAction", markedValues(commandActionValues(action, home), index)),
  );
  const [first = "", second = "", third = ""] = phrases.slice(0, ask.actions.length);
  const actions = text("chat.ask.commandActions", {
    count: ask.actions.length,
    first,
    second,
    third,
    more: yesOrNo(ask.more),
  });
  const sentence = text(askKey(ask), {
    ...withoutMarkers(askTextValues(ask, agent, home)),
    actions,
    also: phrases[ask.actions.length] ?? "",
  });
  return renderEmphasized(
    sentence,
    named.map(({ name }) => name),
  );
}

function markedValues(values: Readonly<Record<string, string>>, index: number): MessageArguments {
  return { ...withoutMarkers(values), target: emphasisMarker(index) };
}

/** What a connector's tool acts on: its service, or one thing in it. */
export function mcpActionLabel(
  {
    action,
    service,
    item,
  }: Pick<Extract<ToolActivity, { readonly type: "mcp" }>, "action" | "service" | "item">,
  text: Text,
): string {
  return action === "search" || action === "use" ? service : text("chat.mcp.object", { item, service });
}

/** What a tool call would write, send, run or open. */
export function AskPreviewBox({ preview, text }: { readonly preview: AskPreview; readonly text: Text }) {
  const note = previewNote(preview);
  return (
    <section aria-label={text("chat.ask.previewLabel")} className="flex flex-col gap-space-4">
      <div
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
