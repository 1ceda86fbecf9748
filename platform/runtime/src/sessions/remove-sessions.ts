import type { Database } from "better-sqlite3";

// What was said goes with the chat that the person removes: with its own sessions also those that worked for it, moved
// its work along or learned from it.

const WITH_ITS_HELPERS = `
  WITH RECURSIVE gone (id) AS (
    SELECT value FROM json_each(?)
    UNION SELECT sessions.id FROM gone JOIN sessions ON parent_session_id = gone.id
    UNION SELECT compact_session_id FROM gone JOIN session_continuations ON source_session_id = gone.id
    UNION SELECT target_session_id FROM gone JOIN session_continuations ON source_session_id = gone.id
    UNION SELECT helper_id FROM gone JOIN app_learning_reviews ON review_json ->> '$.session_id' = gone.id
  )
  SELECT sessions.id FROM gone JOIN sessions ON sessions.id = gone.id`;

export const withHelpers = (database: Database, sessions: readonly string[]): readonly string[] =>
  database.prepare<[string], string>(WITH_ITS_HELPERS).pluck().all(JSON.stringify(sessions));

/** All that the sessions have asked the person. */
export const requestsOf = (database: Database, sessions: readonly string[]): readonly string[] =>
  database
    .prepare<{ readonly ids: string }, string>(
      `SELECT request_id FROM permissions WHERE session_id IN (SELECT value FROM json_each(@ids))
       UNION ALL SELECT request_id FROM questions WHERE session_id IN (SELECT value FROM json_each(@ids))`,
    )
    .pluck()
    .all({ ids: JSON.stringify(sessions) });

/** What refers to a session and does not go by itself. */
const REFERENCES = [
  ["events", "session_id"],
  ["session_turns", "session_id"],
  ["permissions", "session_id"],
  ["message_deliveries", "session_id"],
  ["routing_log", "session_id"],
  ["session_context_links", "source_session_id"],
  ["session_context_links", "target_session_id"],
] as const;

const attachedIn = (table: string, list: string) =>
  `SELECT file.value ->> '$.attachment_id' AS id FROM ${table}, json_each(${list}) AS file
   WHERE file.type = 'object'`;
const WAITING = attachedIn("outbox", "attachments_json");
const SENT = `${attachedIn("events", "payload_json, '$.attachments'")} AND events.type = 'user_message'`;

/** The draft for which a file has just arrived once more may not be stored yet. */
const ARRIVING_MS = 60_000;

/** A file that was sent elsewhere too, or is about to be, stays; the others go at the next cleaning. */
const RELEASE_FILES = `
  UPDATE attachments SET referenced = 0,
    uploaded_at = iif(uploaded_at < unixepoch() * 1000 - ${ARRIVING_MS}, 0, uploaded_at)
  WHERE id IN (SELECT value FROM json_each(?)) AND id NOT IN (
    ${SENT} UNION ALL ${WAITING}
    UNION ALL ${attachedIn("session_continuations", "accepted_cutoff_json, '$.start.attachments'")}
  )`;

const EVENTS_AT_ONCE = 500;

/**
 * Removes most of what was said in sessions that are about to be removed, a little with each step. The person's messages
 * stay until the end: they tell which files go, too.
 */
export function* forgetAnswers(database: Database, sessions: readonly string[]): Iterable<unknown> {
  const last = database.prepare<[string], number | null>("SELECT max(seq) FROM events WHERE session_id = ?");
  const forget = database.prepare<[string, number, number]>(
    "DELETE FROM events WHERE session_id = ? AND seq >= ? AND seq < ? AND type <> 'user_message'",
  );
  for (const id of sessions) {
    const end = last.pluck().get(id) ?? -1;
    for (let seq = 0; seq <= end; seq += EVENTS_AT_ONCE) yield forget.run(id, seq, seq + EVENTS_AT_ONCE);
  }
}

/** Removes sessions that have ended, with all that was said in them, within the transaction of the caller. */
export function removeSessions(database: Database, sessions: readonly string[]): void {
  const listed = "IN (SELECT value FROM json_each(?))";
  const run = (sql: string, ids: readonly string[]) => database.prepare(sql).run(JSON.stringify(ids));
  const read = (sql: string) => database.prepare<[string], string>(sql).pluck().all(JSON.stringify(sessions));
  const files = [SENT, WAITING].flatMap((attached) => read(`${attached} AND session_id ${listed}`));
  const groups = read(`SELECT DISTINCT group_id FROM sessions WHERE id ${listed}`);
  // They refer to one another.
  database.pragma("defer_foreign_keys = on");
  for (const [table, column] of REFERENCES) run(`DELETE FROM ${table} WHERE ${column} ${listed}`, sessions);
  run(`DELETE FROM app_records WHERE collection GLOB '_*' AND id ${listed}`, sessions);
  run(`DELETE FROM sessions WHERE id ${listed}`, sessions);
  if (files.length > 0) run(RELEASE_FILES, files);
  // Coworkers who are still there go on reading what was written to them.
  const empty = "IN (SELECT value FROM json_each(?) WHERE value NOT IN (SELECT group_id FROM sessions))";
  for (const table of ["messages", "shared_state"])
    run(`DELETE FROM ${table} WHERE group_id ${empty}`, groups);
  run(`DELETE FROM groups WHERE id ${empty}`, groups);
}
