import type { Chat } from "@mivo/shared/records/chat";
import { cutSessionTitle } from "@mivo/shared/runtime/protocol/ids";
import type { RuntimeContext } from "../context";
import { leadIfNobodyDoes } from "../coworkers/start-chat";

/** The chat as it goes on in another folder: the one of a project that was set up from it, or any other. */
export function inDestination(context: RuntimeContext, chat: Chat, destination: string | undefined): Chat {
  if (destination === undefined) return chat;
  const { folder, pending_continuation: pending, onboarding_moves: moves, ...rest } = chat;
  const move = moves?.[pending?.move_card_key ?? ""];
  const project = context.records.read("projects", move?.project_id ?? "")?.value;
  if (!move || project?.folder !== destination)
    return folder === undefined ? chat : { ...chat, folder: destination };
  const { project_id, thread_id } = move;
  beginThread(context, chat, project_id, thread_id);
  leadIfNobodyDoes(context, project_id, chat.coworker_id);
  if (chat.thread_id !== thread_id) leaveThread(context, chat.thread_id);
  return { ...rest, pending_continuation: pending, onboarding_moves: moves, project_id, thread_id };
}

function beginThread(
  { records, sessions }: RuntimeContext,
  chat: Chat,
  project_id: string,
  id: string,
): void {
  const group_id = sessions.status(chat.active_session_id)?.group_id;
  if (!group_id || records.get("threads", id)) return;
  const { organization_id, user_id, coworker_id: lead_coworker_id, title, archived } = chat;
  records.write("threads", id, {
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
