import type { Chat } from "@mivo/shared/records/chat";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import type { RuntimeContext } from "../context";
import { leadIfNobodyDoes } from "../coworkers/start-chat";

type Destination = string | undefined;

/** The thread in which the chat goes on, where the folder is that of a project that was set up from it. */
function threadAt({ records }: RuntimeContext, chat: Chat, destination: Destination) {
  const move = chat.onboarding_moves?.[chat.pending_continuation?.move_card_key ?? ""];
  const project = records.read("projects", move?.project_id ?? "")?.value;
  return destination !== undefined && project?.folder === destination ? move : undefined;
}

/** The group of the session in which the chat goes on; undefined for one of its own, as each thread has it. */
export function groupAt(context: RuntimeContext, chat: Chat, destination: Destination, current: string) {
  const move = threadAt(context, chat, destination);
  if (!move || move.thread_id === chat.thread_id) return current;
  return context.records.read("threads", move.thread_id)?.value?.group_id;
}

/** The chat as it goes on in another folder, with the session that is ready there. */
export function inDestination(
  context: RuntimeContext,
  chat: Chat,
  destination: Destination,
  sessionId: string,
): Chat {
  if (destination === undefined) return chat;
  const { folder, ...rest } = chat;
  const move = threadAt(context, chat, destination);
  if (!move) return folder === undefined ? chat : { ...chat, folder: destination };
  const { project_id, thread_id } = move;
  beginThread(context, chat, { project_id, thread_id, sessionId });
  leadIfNobodyDoes(context, project_id, chat.coworker_id);
  if (chat.thread_id !== thread_id) leaveThread(context, chat.thread_id);
  return { ...rest, project_id, thread_id };
}

interface NewThread {
  readonly project_id: string;
  readonly thread_id: string;
  readonly sessionId: string;
}

function beginThread(
  { records, sessions }: RuntimeContext,
  chat: Chat,
  { project_id, thread_id, sessionId }: NewThread,
): void {
  const group_id = sessions.status(sessionId)?.group_id;
  if (!group_id || records.get("threads", thread_id)) return;
  const { organization_id, user_id, coworker_id: lead_coworker_id, title, archived } = chat;
  records.write("threads", thread_id, {
    version: 1,
    organization_id,
    user_id,
    project_id,
    lead_coworker_id,
    group_id,
    title: cutSessionTitle(title),
    archived,
    last_read_at: null,
  });
}

/** The chat is still in the thread; where it is the only one, nothing would be left there to open. */
function leaveThread({ database, records }: RuntimeContext, id: string | null): void {
  if (id === null) return;
  const chats = database
    .prepare<[string], string>(
      `SELECT id FROM app_records
       WHERE collection = 'chats' AND value_json IS NOT NULL AND value_json ->> '$.thread_id' = ? LIMIT 2`,
    )
    .all(id);
  if (chats.length < 2) records.remove("threads", id);
}
