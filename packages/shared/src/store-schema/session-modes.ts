/*
 * Builds the SQL of one migration step that narrows stored session modes to "yolo" and "auto". It
 * first rewrites modes held inside JSON columns, then copies both tables into new ones with the
 * narrowed mode. The old tables are dropped only after the copy, and the new ones take over their
 * names after that. The index and session context statements come last, so they run against the
 * tables under their final names.
 */
import { SESSION_CONTEXT_CREATED, SESSION_CONTEXT_NATIVE } from "./app-baseline";
import {
  type MigrationStep,
  ROUTING_LOG_INDEX,
  routingLogColumns,
  SESSION_INDEXES,
  sessionColumns,
} from "./core";

/**
 * Spliced into both table definitions as SQL, so the quotes belong to the text. NARROWED_MODE may
 * yield only values from this list.
 */
const MODES = "'yolo', 'auto'";
/**
 * Any mode other than "yolo" becomes "auto", also NULL, so no old value reaches the new tables.
 */
const NARROWED_MODE = "CASE mode WHEN 'yolo' THEN 'yolo' ELSE 'auto' END";

/**
 * Changes only the mode and keeps the rest of the document: {"mode":"ask"} becomes
 * {"mode":"auto"}. Where the column is NULL or lacks the path, json_extract gives NULL, so the row
 * stays untouched.
 */
const narrowStoredMode = (table: string, column: string, path: string) => `
UPDATE ${table} SET ${column} = json_set(${column}, '${path}', 'auto')
  WHERE json_extract(${column}, '${path}') IN ('ask', 'auto_edit');`;

/**
 * Leaves a session the modes "auto" and "yolo". A check cannot be changed in place, so both tables are built anew.
 * Whoever runs this step has foreign keys switched off: dropping `sessions` would empty the tables below it.
 */
export const sessionModes: MigrationStep = {
  sql: `${narrowStoredMode("spawn_keys", "result_json", "$.mode")}
${narrowStoredMode("session_continuations", "prepared_json", "$.mode")}
${narrowStoredMode("session_continuations", "accepted_cutoff_json", "$.start.mode")}
CREATE TABLE sessions_new (${sessionColumns(MODES)},
  writable_dirs TEXT NOT NULL DEFAULT '[]',
  ask_paths TEXT NOT NULL DEFAULT '[]',
  helper INTEGER NOT NULL DEFAULT 0 CHECK (helper IN (0, 1))
) STRICT;
INSERT INTO sessions_new (
  id, harness_id, kind, group_id, parent_session_id, depth, cwd, state, mode, isolation, deliver, native_handle,
  attach_target_json, worktree_path, branch, base_commit, heartbeat_s, max_depth, turns, last_event_at, created_at,
  ended_at, model, transcript_path, token_cleared_at, owner_pid, commit_turns, browser, host, mode_named,
  computer_use, runner_id, writable_dirs, ask_paths, helper
) SELECT
  id, harness_id, kind, group_id, parent_session_id, depth, cwd, state, ${NARROWED_MODE}, isolation, deliver,
  native_handle, attach_target_json, worktree_path, branch, base_commit, heartbeat_s, max_depth, turns,
  last_event_at, created_at, ended_at, model, transcript_path, token_cleared_at, owner_pid, commit_turns, browser,
  host, mode_named, computer_use, runner_id, writable_dirs, ask_paths, helper
FROM sessions;
CREATE TABLE routing_log_new (${routingLogColumns(MODES)}
) STRICT;
INSERT INTO routing_log_new (
  spawn_id, at, session_id, requested_harness, requires_json, chosen_harness, candidates_json, mode, error_code
) SELECT
  spawn_id, at, session_id, requested_harness, requires_json, chosen_harness, candidates_json, ${NARROWED_MODE},
  error_code
FROM routing_log;
DROP TABLE routing_log;
DROP TABLE sessions;
ALTER TABLE sessions_new RENAME TO sessions;
ALTER TABLE routing_log_new RENAME TO routing_log;${ROUTING_LOG_INDEX}${SESSION_INDEXES}${SESSION_CONTEXT_CREATED}${SESSION_CONTEXT_NATIVE}`,
};
