import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf, findChat } from "../../stores/records";
import { resumeWarm } from "../../sync/session-readers";
import { sessionState } from "./payload";

/** So long an AI app surely stays after it was asked for; a little later it is put to rest. */
const AWAKE_MS = 10 * 60_000;

let last: { readonly client: RuntimeCaller; readonly session: string; readonly at: number } | null = null;

/** Has the coworker's AI app get ready while the person still writes or speaks: where it rests, its start takes seconds. */
export function keepCoworkerAwake(chatId: string, now = Date.now()): void {
  const client = currentRuntime();
  const session = activeSessionOf(chatId);
  const isAwake = last?.client === client && last?.session === session && now - last.at < AWAKE_MS;
  if (!client || isAwake || sessionState(session) !== "done" || findChat(chatId)?.value.training) return;
  last = { client, session, at: now };
  void resumeWarm(client, session);
}
