/*
 * Builds the tables, search index and triggers that hold a readable copy of chat messages. A chat
 * record yields one segment for each of its sessions, messages hang on segments, and the full-text
 * index follows the messages through triggers. Deleting a segment cascades to its messages and
 * from there to the index, which needs foreign keys to be on. When a chat's shown members change,
 * its segments are rebuilt; when a session's links, scope or parentage change, its messages go and
 * `scan_seq` returns to 0.
 */
import type { MigrationStep } from "./core";

// What a chat shows, derived from its sessions' events and searchable. The events remain the truth: whatever could
// alter the history throws the part it touches away, to be read from the events again.

/** The segments of the chats: their sessions, without helpers. `chats` narrows it to one chat. */
const insertSegments = (chats = "") => `
  INSERT INTO app_history_segments (chat_id, session_id)
    SELECT DISTINCT chat.id, sessions.id
    FROM app_records AS chat, json_each(chat.value_json, '$.session_ids') AS member
    JOIN sessions ON sessions.id = member.value AND sessions.helper = 0
    WHERE chat.collection = 'chats'${chats}
      AND json_type(chat.value_json, '$.session_ids') = 'array'
      AND json_extract(chat.value_json, '$.version') = 1
      AND json_type(chat.value_json, '$.organization_id') = 'text'
      AND json_type(chat.value_json, '$.user_id') = 'text';`;

/**
 * The delete must come first: it clears the messages by cascade and frees the keys for the insert,
 * whose new rows start at `scan_seq` 0. A record whose `value_json` became NULL lists no sessions,
 * so the chat ends with no segments.
 */
const REBUILD_SEGMENTS = `
  DELETE FROM app_history_segments WHERE chat_id = NEW.id;${insertSegments(" AND chat.id = NEW.id")}`;

/**
 * Unlike a rebuild, this keeps the segments and resets them, in each chat that has the session.
 * The argument is pasted into an IN list, so it may be several expressions with commas between
 * them.
 */
const forgetMessages = (sessions: string) => `
  DELETE FROM app_history_messages WHERE session_id IN (${sessions});
  UPDATE app_history_segments SET scan_seq = 0, unproven_input = 0 WHERE session_id IN (${sessions});`;

/**
 * With several paths `json_extract` returns one JSON array, so a single comparison covers all
 * members. The title is not among them, so renaming a chat keeps its history. For a NULL
 * `value_json` the result is NULL, which `IS NOT` counts as a change.
 */
const shownMembers = (row: "OLD" | "NEW") => `json_extract(
    ${row}.value_json, '$.organization_id', '$.user_id', '$.session_ids', '$.active_session_id', '$.first_message',
    '$.first_message_app_owned', '$.training', '$.limit_resume_keys', '$.started_by_message_id',
    '$.trained_task_id', '$.scheduled_for'
  )`;

const INDEX_NEW_TEXT = `
  INSERT INTO app_history_fts (rowid, text) VALUES (NEW.id, NEW.text);`;
/**
 * The index keeps no text of its own, so FTS5 has to be given the exact old text to find the
 * entries it must take out. Other words here would leave the index damaged.
 */
const UNINDEX_OLD_TEXT = `
  INSERT INTO app_history_fts (app_history_fts, rowid, text) VALUES ('delete', OLD.id, OLD.text);`;

/**
 * The tables of records, scopes, context events and links must exist already, since triggers and
 * foreign keys here refer to them. Chats that are already stored get their segments at once, but
 * no messages: `scan_seq` 0 leaves those to be read from the events. On a text update the old
 * words are taken out before the new ones go in.
 */
export const displayHistory: MigrationStep = {
  sql: `
CREATE TABLE app_history_segments (
  chat_id TEXT NOT NULL,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  scan_seq INTEGER NOT NULL DEFAULT 0 CHECK (scan_seq >= 0),
  unproven_input INTEGER NOT NULL DEFAULT 0 CHECK (unproven_input IN (0, 1)),
  PRIMARY KEY (chat_id, session_id)
) STRICT;
CREATE INDEX app_history_segments_session ON app_history_segments (session_id, chat_id);
CREATE TABLE app_history_messages (
  id INTEGER PRIMARY KEY,
  chat_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  at INTEGER NOT NULL,
  role TEXT NOT NULL CHECK (role IN ('user', 'assistant')),
  text TEXT NOT NULL,
  UNIQUE (chat_id, session_id, seq),
  FOREIGN KEY (chat_id, session_id) REFERENCES app_history_segments(chat_id, session_id) ON DELETE CASCADE,
  FOREIGN KEY (session_id, seq) REFERENCES session_context_events(session_id, seq) ON DELETE CASCADE
) STRICT;
CREATE INDEX app_history_messages_page
  ON app_history_messages (chat_id, at DESC, session_id DESC, seq DESC);
-- Without it, each event that goes with its session would be looked for in the whole history.
CREATE INDEX app_history_messages_event ON app_history_messages (session_id, seq);
CREATE VIRTUAL TABLE app_history_fts USING fts5(
  text, content = 'app_history_messages', content_rowid = 'id', tokenize = 'unicode61'
);
CREATE TRIGGER app_history_fts_insert AFTER INSERT ON app_history_messages
BEGIN${INDEX_NEW_TEXT}
END;
CREATE TRIGGER app_history_fts_delete AFTER DELETE ON app_history_messages
BEGIN${UNINDEX_OLD_TEXT}
END;
CREATE TRIGGER app_history_fts_update AFTER UPDATE OF text ON app_history_messages
BEGIN${UNINDEX_OLD_TEXT}${INDEX_NEW_TEXT}
END;${insertSegments()}
CREATE TRIGGER app_history_record_insert AFTER INSERT ON app_records WHEN NEW.collection = 'chats'
BEGIN${REBUILD_SEGMENTS}
END;
CREATE TRIGGER app_history_record_update AFTER UPDATE OF value_json ON app_records
WHEN NEW.collection = 'chats'
  AND ${shownMembers("NEW")} IS NOT ${shownMembers("OLD")}
BEGIN${REBUILD_SEGMENTS}
END;
CREATE TRIGGER app_history_record_delete AFTER DELETE ON app_records WHEN OLD.collection = 'chats'
BEGIN
  DELETE FROM app_history_segments WHERE chat_id = OLD.id;
END;
CREATE TRIGGER app_history_boundary_insert AFTER INSERT ON session_context_links
BEGIN${forgetMessages("NEW.source_session_id, NEW.target_session_id")}
END;
CREATE TRIGGER app_history_boundary_delete AFTER DELETE ON session_context_links
BEGIN${forgetMessages("OLD.source_session_id, OLD.target_session_id")}
END;
CREATE TRIGGER app_history_session_identity AFTER UPDATE OF helper, parent_session_id ON sessions
WHEN NEW.helper IS NOT OLD.helper OR NEW.parent_session_id IS NOT OLD.parent_session_id
BEGIN${forgetMessages("NEW.id")}
END;
CREATE TRIGGER app_history_scope_insert AFTER INSERT ON app_session_scopes
BEGIN${forgetMessages("NEW.session_id")}
END;
CREATE TRIGGER app_history_scope_update AFTER UPDATE ON app_session_scopes
BEGIN${forgetMessages("NEW.session_id")}
END;
CREATE TRIGGER app_history_scope_delete AFTER DELETE ON app_session_scopes
BEGIN${forgetMessages("OLD.session_id")}
END;`,
};
