import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { ToolArgumentsOf } from "@mivo/shared/runtime/protocol/tools/define";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf, findChat } from "../../stores/records";
import { sessionState } from "../../stores/sessions";
import { resumeWarm } from "../../sync/session-readers";
import { fitChatMode } from "./mode/change";

// An AI app takes seconds to start. It does so while the person still writes or speaks.

/** So long an AI app surely stays after it was asked for; a little later it is put to rest. */
const AWAKE_MS = 10 * 60_000;
/** The same for one whose chat has not begun. */
const READY_MS = 4 * 60_000;

let last: { readonly client: RuntimeCaller; readonly subject: string; readonly at: number } | null = null;

/** The Runtime, where it was not asked for this already. */
function whomToAsk(subject: string, staysMs: number, now: number): RuntimeCaller | null {
  const client = currentRuntime();
  const isThere = last?.client === client && last?.subject === subject && now - last.at < staysMs;
  if (!client || isThere) return null;
  last = { client, subject, at: now };
  return client;
}

/** Has the AI app of a chat start again where it was put to rest. */
export function keepCoworkerAwake(chatId: string, now = Date.now()): void {
  fitChatMode(chatId);
  const session = activeSessionOf(chatId);
  if (sessionState(session) !== "done" || findChat(chatId)?.value.training) return;
  const client = whomToAsk(session, AWAKE_MS, now);
  if (client) void resumeWarm(client, session);
}

/** A chat that will begin with the message of this key. */
export type WrittenChat = ToolArgumentsOf<typeof sessionTools.get_ready>;

/** Has the AI app of a new chat get ready for its first message. */
export function getCoworkerReady(chat: WrittenChat, now = Date.now()): void {
  const client = whomToAsk(JSON.stringify(chat), READY_MS, now);
  if (client) void client.call(sessionTools.get_ready, chat);
}
