/*
 * Builds SQL that gives changed rows the next number from the single `runtime_meta` row. Triggers
 * raise that counter first and then copy it into the row, or into `deleted_sessions` when a
 * session goes. Purging a deletion mark lifts `compaction_floor`, which tells up to which number
 * such marks may be gone. The two later constants add columns to what counts as a session change
 * and need the triggers of the main step in place.
 */
import type { MigrationStep } from "./core";

// Sessions, records and deletions share one rising number, so that a reader that knows the last number it saw
// can ask for what came after. Progress and text do not count: their readers follow the session's own events.

const COUNTER = "(SELECT change_seq FROM runtime_meta)";

const RAISE_COUNTER = `
  UPDATE runtime_meta SET change_seq = change_seq + 1;`;

/**
 * The counter must rise before it is read, or two changes would share a number. Writing
 * `change_seq` does not fire `sessions_change_update`, because that column is not in its list.
 */
const STAMP_SESSION = `${RAISE_COUNTER}
  UPDATE sessions SET change_seq = ${COUNTER} WHERE id = NEW.id;`;

/**
 * This write fires `records_change_update` again, but by then `change_seq` differs from its old
 * value, so the WHEN clause there stops a second raise.
 */
const STAMP_RECORD = `${RAISE_COUNTER}
  UPDATE app_records SET change_seq = ${COUNTER} WHERE collection = NEW.collection AND id = NEW.id;`;

/**
 * `max` keeps the floor from falling when marks are purged out of order: purging 9 and then 4
 * leaves it at 9.
 */
const RAISE_FLOOR = `
  UPDATE runtime_meta SET compaction_floor = max(compaction_floor, OLD.change_seq);`;

/**
 * `UPDATE OF` fires when a listed column is assigned, even with an equal value. The argument lands
 * inside the list, so it is either nothing or names that end with a comma, as in `fast, `.
 */
const stampUpdatedSession = (afterContextSize: string) => `
CREATE TRIGGER sessions_change_update AFTER UPDATE OF
  state, mode, model, effort_level, context_size, ${afterContextSize}turns, ended_at, browser, computer_use, host,
  helper, cwd, group_id, parent_session_id, depth, isolation, deliver, native_handle ON sessions
BEGIN${STAMP_SESSION}
END;`;

/**
 * Existing rows are numbered before their own triggers exist, so the backfill does not stamp them
 * twice. With 4 sessions and 2 records, sessions get 1 to 4, the counter becomes 4, records get 5
 * and 6, and the counter ends at 6. `deleted_at` is in milliseconds: whole seconds times 1000 plus
 * the three digits after the point of `%f`, so `07.250` adds 250.
 */
export const changeSequence: MigrationStep = {
  sql: `
ALTER TABLE sessions ADD COLUMN change_seq INTEGER NOT NULL DEFAULT 0;
UPDATE sessions SET change_seq = numbered.position
  FROM (SELECT id, row_number() OVER (ORDER BY id) AS position FROM sessions) AS numbered
  WHERE sessions.id = numbered.id;
UPDATE runtime_meta SET change_seq = (SELECT count(*) FROM sessions);
CREATE INDEX sessions_change ON sessions (change_seq);
CREATE TABLE deleted_sessions (
  id TEXT PRIMARY KEY,
  change_seq INTEGER NOT NULL,
  deleted_at INTEGER NOT NULL
) STRICT;
CREATE INDEX deleted_sessions_change ON deleted_sessions (change_seq);
CREATE TRIGGER sessions_change_insert AFTER INSERT ON sessions
BEGIN${STAMP_SESSION}
END;${stampUpdatedSession("")}
CREATE TRIGGER sessions_change_delete AFTER DELETE ON sessions
BEGIN${RAISE_COUNTER}
  INSERT INTO deleted_sessions (id, change_seq, deleted_at) VALUES (
    OLD.id,
    ${COUNTER},
    strftime('%s', 'now') * 1000 + CAST(substr(strftime('%f', 'now'), 4) AS INTEGER)
  );
END;
CREATE TRIGGER events_change_insert AFTER INSERT ON events
WHEN NEW.type IN (
  'done', 'error', 'rate_limited', 'login_required', 'interrupted', 'permission_request', 'permission_resolved',
  'question', 'question_resolved', 'continuation_changed', 'turn_started'
)
BEGIN${RAISE_COUNTER}
  UPDATE sessions SET change_seq = ${COUNTER}, last_event_at = NEW.at WHERE id = NEW.session_id;
END;
ALTER TABLE app_records ADD COLUMN change_seq INTEGER NOT NULL DEFAULT 0;
UPDATE app_records SET change_seq = ${COUNTER} + numbered.position
  FROM (
    SELECT collection, id, row_number() OVER (ORDER BY collection, id) AS position FROM app_records
  ) AS numbered
  WHERE app_records.collection = numbered.collection AND app_records.id = numbered.id;
UPDATE runtime_meta SET change_seq = change_seq + (SELECT count(*) FROM app_records);
CREATE INDEX app_records_change ON app_records (change_seq);
CREATE TRIGGER records_change_insert AFTER INSERT ON app_records
BEGIN${STAMP_RECORD}
END;
CREATE TRIGGER records_change_update AFTER UPDATE ON app_records WHEN NEW.change_seq = OLD.change_seq
BEGIN${STAMP_RECORD}
END;
CREATE TRIGGER records_compaction AFTER DELETE ON app_records WHEN OLD.value_json IS NULL
BEGIN${RAISE_FLOOR}
END;
CREATE TRIGGER sessions_compaction AFTER DELETE ON deleted_sessions
BEGIN${RAISE_FLOOR}
END;`,
};

/**
 * `IS NOT` also compares NULL, so going from NULL to 5 counts as a change, while writing 5 over 5
 * does not.
 */
export const STAMP_TRUNCATED_SESSION = `
CREATE TRIGGER sessions_change_truncation AFTER UPDATE OF truncated_through ON sessions
WHEN NEW.truncated_through IS NOT OLD.truncated_through
BEGIN${STAMP_SESSION}
END;`;

/**
 * SQLite cannot alter a trigger, so the old one is dropped and made again with the longer list.
 * The drop fails if `changeSequence` has not run.
 */
export const STAMP_FAST_SESSION = `
DROP TRIGGER sessions_change_update;${stampUpdatedSession("fast, ")}`;
