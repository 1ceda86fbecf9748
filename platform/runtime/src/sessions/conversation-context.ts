import { inOneLine } from "@mivo/shared/values/one-line";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { coworkerFolder } from "../folders/own-folders";
import type { Records } from "../records/records";
import type { SessionStore } from "./store";
import { changedLimits } from "./told-limits";

const INSTRUCTIONS = "_session_instructions";
const RECALLED_TURNS = 20;
const RECALLED_LENGTH = 4000;

/** Refuses with `value_too_large`. */
export function keepInstructions(
  records: Records,
  id: string,
  instructions = "",
  skillFolders: readonly string[] = [],
): void {
  const skills = skillFolders.map((folder) => `- ${folder}`).join("\n");
  const parts = [
    instructions,
    skills && `Your skills are in these folders. Read a skill's SKILL.md before you use it:\n${skills}`,
  ].filter(Boolean);
  if (parts.length > 0) records.put(INSTRUCTIONS, id, parts.join("\n\n"));
}

/** Gives a session that goes on with another one's work the same instructions. */
export function passInstructions(records: Records, from: string, to: string): void {
  const instructions = instructionsOf(records, from);
  if (instructions !== null) records.put(INSTRUCTIONS, to, instructions);
}

/** Who the session's coworker is and what it has to keep to, as `keepInstructions` keeps it. */
export const instructionsOf = (records: Records, id: string): string | null =>
  records.own(INSTRUCTIONS, id, z.string())?.value ?? null;

/** What an AI app is told before the first message of a conversation: who it is, and what was said before. */
export function conversationContext(
  context: Pick<RuntimeContext, "directory" | "limits" | "records">,
  store: SessionStore,
  id: string,
): string | null {
  const { directory, records } = context;
  const instructions = instructionsOf(records, id);
  const chat = store.chatOf(id);
  const limits = changedLimits(context, store, id);
  const handOff = store.handOffTo(id);
  // The last one is the turn that is just beginning.
  const earlier = store.lastTurns(id, RECALLED_TURNS + 1).slice(0, -1);
  const recalled = earlier.map(
    ({ prompt, reply }) => `They wrote:\n${cut(prompt)}\n\nYou answered:\n${cut(reply ?? "(nothing)")}`,
  );
  const parts = [
    ...(instructions === null ? [] : [instructions]),
    // Instructions are written before there is a session, and speak of its id.
    ...(chat
      ? [
          `Your Runtime session id is ${id}. Your group is ${store.get(id)?.group_id}.`,
          `Your own folder is \`${coworkerFolder(directory, chat.coworker_id)}\`. What you write into AGENTS.md there is told to you at the start of each chat.`,
          'A message that begins with "[mivo message" comes from a teammate or a helper, who do not see what you reply here. Where they need an answer, call `post` with the session that the message names.',
        ]
      : []),
    ...(limits ? [`Your limits have changed. These hold now, in place of all others:\n\n${limits}`] : []),
    ...(handOff
      ? [`You go on with work that began with another AI app. This is its hand-off:\n\n${handOff}`]
      : []),
    ...(recalled.length > 0 ? ["This conversation goes on from an earlier one.", ...recalled] : []),
  ];
  return parts.length > 0 ? parts.join("\n\n") : null;
}

/** Some apps name a conversation after how it begins, and that is with what Mivo tells them. */
export function isNamedByContext(title: string, context: string | null): boolean {
  const shown = inOneLine(title).replace(/\s*(?:…|\.{3})$/, "");
  return context !== null && shown !== "" && inOneLine(context).startsWith(shown);
}

const cut = (text: string) => (text.length > RECALLED_LENGTH ? `${text.slice(0, RECALLED_LENGTH)}…` : text);
