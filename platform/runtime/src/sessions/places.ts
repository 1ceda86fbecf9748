import { sessionOwner } from "@mivo/shared/runtime/session-owner";
import type { Database } from "better-sqlite3";
import type { ChatPlace } from "../connectors/chat-connectors";

/** Which chat a session works for, and with that whose connectors and limits it has. */
export function createSessionPlaces(database: Database) {
  const sql = {
    parent: database.prepare<[string], { parent: string | null }>(
      "SELECT parent_session_id AS parent FROM sessions WHERE id = ?",
    ),
    chat: database.prepare<{ id: string }, ChatPlace>(
      `SELECT id, value_json ->> '$.coworker_id' AS coworker_id, value_json ->> '$.project_id' AS project_id,
         value_json ->> '$.organization_id' AS organization_id, value_json ->> '$.user_id' AS user_id
       FROM app_records WHERE collection = 'chats' AND value_json IS NOT NULL AND id = coalesce(
         (SELECT id FROM app_records WHERE collection = 'chats' AND id = @id),
         (SELECT id FROM app_records WHERE collection = 'chats' AND value_json IS NOT NULL
           AND EXISTS (SELECT 1 FROM json_each(value_json, '$.session_ids') WHERE value IN
             (@id, (SELECT source_session_id FROM session_continuations WHERE target_session_id = @id))) LIMIT 1))`,
    ),
    putAway: database
      .prepare<{ id: string; project_id: string | null }, 0 | 1>(
        `SELECT EXISTS (SELECT 1 FROM app_records WHERE value_json ->> '$.archived'
           AND (collection = 'chats' AND id = @id OR collection = 'projects' AND id = @project_id))`,
      )
      .pluck(),
    reviewed: database
      .prepare<[string], string>(
        "SELECT review_json ->> '$.chat_id' FROM app_learning_reviews WHERE helper_id = ?",
      )
      .pluck(),
  };

  const chatOf = (id: string): ChatPlace | null => sql.chat.get({ id }) ?? null;
  const reviewedChatOf = (id: string): string | null => sql.reviewed.get(id) ?? null;
  const ownerOf = (id: string) => {
    const parent_session_id = sql.parent.get(id)?.parent ?? null;
    return sessionOwner({ parent_session_id, learns_from: reviewedChatOf(id) }, chatOf(id));
  };

  function workplaceOf(id: string): ChatPlace | null {
    const owner = ownerOf(id);
    if (owner.kind === "helper") return workplaceOf(owner.parentId);
    return owner.kind === "chat" ? owner.chat : null;
  }

  /** The place whose limits bind the session and its helpers. One that learns from a chat keeps to those of that chat. */
  function limitsPlaceOf(id: string): ChatPlace | null {
    const owner = ownerOf(id);
    if (owner.kind === "helper") return limitsPlaceOf(owner.parentId);
    return owner.kind === "review" ? chatOf(owner.chatId) : workplaceOf(id);
  }

  /** Whether the person has archived the chat that the session works for, or its project: nothing goes on there by itself. */
  function isPutAway(id: string): boolean {
    const chat = workplaceOf(id);
    return chat !== null && sql.putAway.get({ id: chat.id, project_id: chat.project_id }) === 1;
  }

  return {
    /** The chat that the session belongs to; the first session of a chat has its id. */
    chatOf,
    /** The chat whose connectors the session has: a helper works for the chat that it came from. */
    workplaceOf,
    limitsPlaceOf,
    isPutAway,
    /** The chat that a coworker learns from in the session. */
    reviewedChatOf,
  };
}
