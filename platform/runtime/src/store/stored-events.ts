import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import {
  inferredAuthor,
  type MessageAuthor,
  openingAuthorOf,
} from "@mivo/shared/runtime/protocol/message-author";
import type { Database } from "better-sqlite3";

/** An event as the store keeps it. */
export interface EventRow {
  readonly seq: number;
  readonly at: number;
  readonly place?: number;
  readonly type: string;
  readonly payload_json: string;
}

export type EventReader = (session: string, row: EventRow) => SessionEvent;

type Opening = Parameters<typeof openingAuthorOf>[0];

/** Reads stored events, all of which say who wrote a message: those of earlier versions by what their chat tells. */
export function createEventReader(database: Database): EventReader {
  const field = (name: keyof Opening) => `value_json ->> '$.${name}' AS ${name}`;
  const fields = [
    "first_message",
    "first_message_app_owned",
    "scheduled_for",
    "started_by_message_id",
  ] as const;
  const opening = database.prepare<[string], Opening>(
    `SELECT ${fields.map(field).join(", ")} FROM app_records
     WHERE collection = 'chats' AND id = ? AND value_json IS NOT NULL`,
  );
  const parent = database
    .prepare<[string], string | null>("SELECT parent_session_id FROM sessions WHERE id = ?")
    .pluck();

  /** A session that has no chat of its own works for another one, or goes on with what a chat had asked before. */
  function openerOf(session: string): MessageAuthor {
    const chat = opening.get(session);
    if (chat) return openingAuthorOf(chat);
    return parent.get(session) ? "coworker" : "app";
  }

  return (session, { payload_json, ...row }) => {
    // Rows were written from events, so they are what the type says.
    const event = { ...row, payload: JSON.parse(payload_json) } as SessionEvent;
    if (event.type !== "user_message" || event.payload.author) return event;
    const { payload } = event;
    const opener = payload.source === "spawn" ? openerOf(session) : undefined;
    return { ...event, payload: { ...payload, author: inferredAuthor(payload, opener) } };
  };
}
