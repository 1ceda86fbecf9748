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
    reviewed: database.prepare<[string], { session: string }>(
      "SELECT review_json ->> '$.session_id' AS session FROM app_learning_reviews WHERE helper_id = ?",
    ),
  };

  const parentOf = (id: string): string | null => sql.parent.get(id)?.parent ?? null;
  const chatOf = (id: string): ChatPlace | null => sql.chat.get({ id }) ?? null;

  function workplaceOf(id: string): ChatPlace | null {
    for (let session: string | null = id; session !== null; ) {
      const chat = chatOf(session);
      if (chat) return chat;
      session = parentOf(session);
    }
    return null;
  }

  /** The place whose limits bind the session and its helpers. One that learns from a chat keeps to those of that chat. */
  function limitsPlaceOf(id: string): ChatPlace | null {
    const place = chatOf(id) ?? workplaceOf(sql.reviewed.get(id)?.session ?? "");
    if (place) return place;
    const parent = parentOf(id);
    return parent === null ? null : limitsPlaceOf(parent);
  }

  return {
    /** The chat that the session belongs to; the first session of a chat has its id. */
    chatOf,
    /** The chat whose connectors the session has: a helper works for the chat that it came from. */
    workplaceOf,
    limitsPlaceOf,
  };
}
