import { sendToChat } from "../../chat/delivery/attempt";
import { createMessage, type Message } from "../../stores/message";
import { removeRecord } from "../../stores/record-write";

/** What the person has to say about a to-do. */
type TodoAnswer =
  | { readonly kind: "done"; readonly note: string; readonly files: readonly string[] }
  | { readonly kind: "dismiss"; readonly reason: string };

/** The message to the coworker, in the language of its instructions. */
export function todoAnswerText(title: string, answer: TodoAnswer): string {
  if (answer.kind === "dismiss") {
    const reason = answer.reason.trim();
    return `Dismissed: ${title}.${reason && ` Reason: ${reason}`}`;
  }
  const note = answer.note.trim();
  const files = answer.files.length > 0 ? ["Files:", ...answer.files.map((path) => `- ${path}`)] : [];
  return [`Marked done: ${title}.${note && ` Note: ${note}`}`, ...files].join("\n");
}

type TodoResult = { readonly ok: true } | { readonly ok: false; readonly error: { readonly code: string } };

export interface TodoAnswerDeps {
  readonly send: typeof sendToChat;
  readonly remove: (todoId: string) => Promise<boolean>;
}

export const todoAnswerDeps: TodoAnswerDeps = {
  send: sendToChat,
  remove: (todoId) => removeRecord("user_tasks", todoId),
};

/** Names a message: the same text is the same one, which arrives once however often it is tried. */
type TriedMessage = Pick<Message, "key" | "text">;

/**
 * Tells the coworker, then takes the to-do off the list. "save": the coworker knows, and only the to-do is still there.
 * `keep` hears of the message before it goes out, which then is `tried`.
 */
export async function answerTodo(
  todoId: string,
  { session_id, title }: { readonly session_id: string; readonly title: string },
  answer: TodoAnswer,
  { tried, keep }: { readonly tried: TriedMessage | null; readonly keep: (message: TriedMessage) => void },
  deps: TodoAnswerDeps = todoAnswerDeps,
): Promise<TodoResult> {
  const text = todoAnswerText(title, answer);
  const message = createMessage(text, tried?.text === text ? { key: tried.key } : {});
  keep({ key: message.key, text });
  const sent = await deps.send(session_id, message);
  if (!sent.ok) return sent;
  return (await deps.remove(todoId)) ? { ok: true } : { ok: false, error: { code: "save" } };
}
