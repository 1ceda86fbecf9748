import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import type { ToolActivity } from "@mivo/shared/tools/classify";
import type { ReactNode } from "react";
import { isOwnFolderLabel } from "../../coworkers/folder-label";
import type { I18n } from "../../i18n/use-i18n";
import type { CommandAsk, PlacedAction, ToolAsk } from "../tools/ask";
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

export function homeOf(place: string): HomeFolder {
  if (place === "") return "chat";
  return isOwnFolderLabel(place) ? "own" : "project";
}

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
    case "searchWeb":
      return { agent, target: ask.words };
    case "mcpTool":
      return { agent, target: ask.service, action: ask.action };
    case "computer":
      return { agent, action: ask.action };
    case "folderSettings":
    case "outside":
    case "plan":
      return { agent };
    case "useTool":
      return { agent, target: ask.tool };
  }
}

function commandActionValues({ intent, name, place }: PlacedAction, home: HomeFolder) {
  return { intent, named: yesOrNo(name !== ""), target: name, ...placeValues(place, home) };
}

function placeValues({ where, folder }: Place, home: HomeFolder): Readonly<Record<keyof Place, string>> {
  if (where === "project") return { where: home, folder };
  // A chat without a project has none to lie outside of.
  return { where: where === "outside" && home !== "project" ? "away" : where, folder };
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

/** Joins what the parts of a command do. */
function joinActions({ actions, more }: CommandAsk, phrases: readonly string[], text: Text): string {
  const [first = "", second = "", third = ""] = phrases.slice(0, actions.length);
  return text("chat.ask.commandActions", {
    count: actions.length,
    first,
    second,
    third,
    more: yesOrNo(more),
  });
}

/** What a command was to do, as the question named it; "" where that is not known. */
export function commandActionsText(ask: ToolAsk, text: Text, home: HomeFolder): string {
  if (ask.type !== "runCommand" || ask.actions.length === 0) return "";
  const phrases = ask.actions.map((action) =>
    text("chat.ask.commandAction", commandActionValues(action, home)),
  );
  return joinActions(ask, phrases, text);
}

function commandAskText(ask: CommandAsk, agent: string, text: Text, home: HomeFolder): ReactNode {
  const named = ask.also === null ? ask.actions : [...ask.actions, ask.also];
  const phrases = named.map((action, index) =>
    text("chat.ask.commandAction", markedValues(commandActionValues(action, home), index)),
  );
  const actions = joinActions(ask, phrases, text);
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
