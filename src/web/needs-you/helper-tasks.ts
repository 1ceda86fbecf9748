/*
 * Sorts running sessions by the chat they work for and lists, per chat id, what helps there. A
 * session with a chat of its own adds one task per subagent; a session without one is itself the
 * task, filed under the chat that rootChatOf finds.
 */
import { type HelperRuns, rootChatOf } from "../coworkers/helper-runs";
import type { ParentOf } from "../stores/session-parents";
import type { ChatArrangement, HelperTask } from "./chat-tree";
import type { SessionFacts } from "./session-facts";

interface HelperTaskInput {
  readonly arrangement: Pick<ChatArrangement, "chats" | "bySession">;
  /** The sessions at work. */
  readonly running: Iterable<readonly [sessionId: string, facts: SessionFacts]>;
  readonly runs: HelperRuns;
  readonly parentOf: ParentOf;
}

/** What helpers do for each chat just now. */
export function runningHelperTasks({
  arrangement: { chats, bySession },
  running,
  runs,
  parentOf,
}: HelperTaskInput): ReadonlyMap<string, readonly HelperTask[]> {
  const tasks = new Map<string, HelperTask[]>();
  const add = (chatId: string, task: HelperTask) => {
    const known = tasks.get(chatId);
    if (known) known.push(task);
    else tasks.set(chatId, [task]);
  };
  for (const [sessionId, { requests, subagents, firstText }] of running) {
    const own = bySession.get(sessionId);
    const chatId = own?.id ?? rootChatOf(sessionId, { chatIds: chats, runs, parentOf });
    // With no chat to file it under, the session is left out.
    if (chatId === null) continue;
    // Requests that carry a native part do not count as waiting here.
    const waiting = requests.some(({ permission }) => permission.native === undefined);
    // A chat's own session without subagents adds nothing, so a chat can be absent from the map;
    // no list in it is empty.
    if (own) {
      for (const { callId, task } of subagents)
        add(chatId, {
          id: `${sessionId}/${callId}`,
          kind: "subagent",
          task,
          sessionId,
          // Of several, nobody knows which one asks.
          waiting: waiting && subagents.length === 1,
        });
    } else {
      const kind = runs.helpers.has(sessionId) ? "learning" : "session";
      add(chatId, { id: sessionId, kind, task: firstText, waiting, sessionId });
    }
  }
  return tasks;
}
