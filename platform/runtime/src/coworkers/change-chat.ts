/*
 * Starts a chat in which a coworker asks what the person wants changed about it. The request is
 * turned into a first message by changePrompt and handed to startCoworkerChat together with the
 * coworker's own folder. Afterwards the mode in which the session really runs is compared with the
 * person's default, and the caller learns of one particular difference.
 */
import { randomUUID } from "node:crypto";
import { instructionText } from "@mivo/shared/i18n/messages/instructions";
import type { ChangeContext } from "@mivo/shared/records/limit-change";
import type { ChangeChatRequest } from "@mivo/shared/runtime/protocol/tools/change-chats";
import type { RuntimeContext } from "../context";
import { makeCoworkerFolder } from "../folders/own-folders";
import { refuse } from "../refusal";
import { startCoworkerChat } from "./start-chat";

/** Lets a coworker ask what the person wants changed, in a chat that works in its own folder. */
export async function startChangeChat(
  context: RuntimeContext,
  { coworker_id, change_context: change, locale, harness, app_scope }: ChangeChatRequest,
  signal: AbortSignal,
) {
  const { directory, records, sessions } = context;
  // Comes before the folder is made and the chat started, so a coworker that is gone leaves
  // neither behind.
  if (!records.get("coworkers", coworker_id))
    refuse("path_not_found", "The teammate does not exist any more", { coworker_id });
  // A change that names no project gives null, which makes it a chat outside projects.
  const { projectId = null } = change;
  const session_id = await startCoworkerChat(
    context,
    {
      key: randomUUID(),
      coworker_id,
      project_id: projectId,
      thread_id: null,
      locale,
      change,
      harness,
      folder: makeCoworkerFolder(directory, coworker_id),
      title: instructionText("change.kind", locale),
      message: changePrompt(change),
    },
    signal,
  );
  const settings = records.settings(app_scope);
  // Can only be asked once the session exists. With a default of "yolo" and a session in "auto"
  // the answer has mode_recovered: true; in other cases the member is absent, not false.
  const isRecovered = settings?.default_mode === "yolo" && sessions.status(session_id)?.mode === "auto";
  return { session_id, ...(isRecovered && { mode_recovered: true as const }) };
}

/** The coworker's side of the person's wish; the person sees the same facts on a card. */
function changePrompt(change: ChangeContext): string {
  // An empty change has no facts to tell. Its line becomes "" and is filtered out before joining,
  // so four paragraphs remain and no gap shows.
  const isAbout = Object.keys(change).length > 0;
  return [
    "The person wants to change something about you or your work.",
    isAbout ? `This is what it is about: ${JSON.stringify(change)}` : "",
    "Ask in one short, plain question what they want changed, unless that is clear already. Change nothing before they have told or confirmed it, and only what they named.",
    "Your instructions stand in AGENTS.md in your own folder, which is your current folder; keep what is not concerned. Trained tasks and their schedules change as described in your instructions. A limit changes only with the person's yes in Mivo: propose what they want with propose_limit_changes, and say that it waits for them to save it. Never write limits to files.",
    "When it is done, say briefly what you changed.",
  ]
    .filter((part) => part !== "")
    .join("\n\n");
}
