/*
 * Defines what a migration step is and lists, in order, the steps that build and extend the core
 * tables. A step's SQL runs first, and its optional callback then does what fixed SQL text cannot,
 * such as making an id for each store. Column lists and index texts that are exported stand apart
 * from the baseline that embeds them, so a table can be made again from the same words. The steps
 * share the schema left by those before them, so their order in the final array is part of their
 * meaning.
 */
import { newUuidV7 } from "../runtime/protocol/ids";

// The Runtime's own tables. Stores in use were built by these very texts: a change is a new step at the end,
// never an edit of one that stands here.

type SqlValue = string | number | bigint | null | Uint8Array;

/** The open store, as a step's data part needs it. */
export interface MigrationDatabase {
  /** Runs one or more statements without parameters. */
  exec(sql: string): unknown;
  /**
   * Needed where a value has to be bound, since `exec` takes no parameters; `storeIdentity` uses
   * it for the new id.
   */
  prepare(sql: string): MigrationStatement;
}

/** Takes values for `?` in order, or one record for named parameters, whose keys go without the dollar sign. */
interface MigrationStatement {
  /**
   * Rows come back as `unknown`, so a step has to narrow or cast them before it reads a column.
   */
  all(...parameters: SqlValue[] | [Readonly<Record<string, SqlValue>>]): unknown[];
  /**
   * For writes: callers get nothing typed back, so a step that needs rows uses `all`.
   */
  run(...parameters: SqlValue[] | [Readonly<Record<string, SqlValue>>]): unknown;
}

/**
 * A step may rely on the schema that earlier steps left, but not on a later one. If `applied`
 * throws, the SQL of the same step has to be undone with it, which is why both belong to one
 * transaction.
 */
export interface MigrationStep {
  /** One or more statements, run as a whole. */
  readonly sql: string;
  /** Runs after `sql`, in the same transaction. */
  readonly applied?: (database: MigrationDatabase) => void;
}

/** The columns of `sessions` that the baseline made; `modes` lists the permission modes that a row may have. */
export const sessionColumns = (modes: string) => `
  id TEXT PRIMARY KEY,
  harness_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('spawned', 'attached', 'interactive')),
  group_id TEXT NOT NULL REFERENCES groups(id),
  parent_session_id TEXT REFERENCES sessions(id),
  depth INTEGER NOT NULL DEFAULT 0,
  cwd TEXT NOT NULL,
  state TEXT NOT NULL
    CHECK (state IN ('running', 'done', 'stalled', 'failed', 'cancelled', 'dead', 'detached')),
  mode TEXT NOT NULL CHECK (mode IN (${modes})),
  isolation TEXT NOT NULL CHECK (isolation IN ('worktree', 'shared', 'copy', 'none')),
  deliver TEXT NOT NULL DEFAULT 'push' CHECK (deliver IN ('push', 'pull')),
  native_handle TEXT,
  attach_target_json TEXT,
  worktree_path TEXT,
  branch TEXT,
  base_commit TEXT,
  heartbeat_s INTEGER NOT NULL,
  max_depth INTEGER NOT NULL,
  turns INTEGER NOT NULL DEFAULT 0,
  last_event_at INTEGER,
  created_at INTEGER NOT NULL,
  ended_at INTEGER,
  model TEXT,
  transcript_path TEXT,
  token_cleared_at INTEGER,
  owner_pid INTEGER,
  commit_turns INTEGER NOT NULL DEFAULT 0 CHECK (commit_turns IN (0, 1)),
  browser INTEGER NOT NULL DEFAULT 0 CHECK (browser IN (0, 1)),
  host TEXT,
  mode_named INTEGER NOT NULL DEFAULT 0 CHECK (mode_named IN (0, 1)),
  computer_use INTEGER NOT NULL DEFAULT 0 CHECK (computer_use IN (0, 1)),
  runner_id TEXT REFERENCES runners(id)`;

/**
 * `modes` is pasted into the CHECK as it stands, so it must be a list of quoted SQL literals with
 * commas between them. `session_id` is unique but may be NULL, and SQLite lets many NULLs stand in
 * a unique column: a session has one row at most, while rows without a session are not limited.
 * The baseline embeds this text, so an edit here would change what new stores get and leave
 * existing ones as they are.
 */
export const routingLogColumns = (modes: string) => `
  spawn_id TEXT PRIMARY KEY,
  at INTEGER NOT NULL,
  session_id TEXT UNIQUE REFERENCES sessions(id),
  requested_harness TEXT,
  requires_json TEXT NOT NULL,
  chosen_harness TEXT,
  candidates_json TEXT NOT NULL,
  mode TEXT NOT NULL CHECK (mode IN (${modes})),
  error_code TEXT`;

/**
 * SQLite drops an index together with its table, so whoever rebuilds `routing_log` has to run this
 * again. `spawn_id` settles the order of rows with an equal `at`.
 */
export const ROUTING_LOG_INDEX = `
CREATE INDEX routing_log_at_spawn_id ON routing_log (at, spawn_id);`;

/**
 * These also vanish when `sessions` is dropped and must be made again after a rebuild. The last
 * two are partial: they hold only rows that meet their WHERE clause, and SQLite uses them only for
 * queries whose own conditions imply it. In `sessions_created` the id breaks ties, so sessions
 * made at the same moment still have a fixed order.
 */
export const SESSION_INDEXES = `
CREATE INDEX sessions_created ON sessions (created_at DESC, id DESC);
CREATE INDEX sessions_group ON sessions (group_id);
CREATE INDEX sessions_kind_created ON sessions (kind, created_at);
CREATE INDEX sessions_parent ON sessions (parent_session_id);
CREATE INDEX sessions_state ON sessions (state);
CREATE INDEX sessions_token_uncleared ON sessions (created_at, id) WHERE token_cleared_at IS NULL;
CREATE INDEX sessions_worktree_path ON sessions (worktree_path) WHERE worktree_path IS NOT NULL;`;

/**
 * The modes that the baseline's CHECK clauses allow. A step that narrows them has to pass its own
 * list to the column functions, because changing this one would rewrite the baseline.
 */
const ALL_MODES = "'ask', 'auto_edit', 'yolo', 'auto'";

/**
 * Tables may name tables that are created further down, because SQLite looks up a REFERENCES
 * target when rows are written, not when the table is made. Indexes do need their table first.
 * Rows in `outbox`, `questions`, `send_keys` and `session_event_sequences` go with their session.
 * Those in `events`, `permissions`, `session_turns`, `message_deliveries` and `routing_log` have
 * no cascade, so with foreign keys on they block the deletion of their session until they are
 * removed. A runner's name is unique only among runners that are not revoked.
 */
const baseline: MigrationStep = {
  sql: `
CREATE TABLE events (
  session_id TEXT NOT NULL REFERENCES sessions(id),
  seq INTEGER NOT NULL,
  at INTEGER NOT NULL,
  type TEXT NOT NULL,
  payload_json TEXT NOT NULL,
  PRIMARY KEY (session_id, seq)
) STRICT;
CREATE TABLE groups (
  id TEXT PRIMARY KEY,
  ended_at INTEGER,
  caps_json TEXT NOT NULL DEFAULT '{}',
  message_seq INTEGER NOT NULL DEFAULT 0,
  state_seq INTEGER NOT NULL DEFAULT 0,
  trusted_root TEXT
) STRICT;
CREATE TABLE message_deliveries (
  message_id TEXT NOT NULL REFERENCES messages(id),
  session_id TEXT NOT NULL REFERENCES sessions(id),
  read_at INTEGER,
  PRIMARY KEY (message_id, session_id)
) STRICT;
CREATE TABLE messages (
  id TEXT PRIMARY KEY,
  group_id TEXT NOT NULL REFERENCES groups(id),
  seq INTEGER NOT NULL,
  at INTEGER NOT NULL,
  from_session TEXT,
  from_harness TEXT,
  to_address TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('note', 'request', 'result', 'worker_update')),
  subject TEXT NOT NULL,
  body_json TEXT NOT NULL,
  UNIQUE (group_id, seq)
) STRICT;
CREATE TABLE outbox (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  key TEXT NOT NULL,
  ordinal INTEGER NOT NULL,
  text TEXT NOT NULL,
  state TEXT NOT NULL CHECK (
    state IN ('held', 'stopped', 'transferred', 'dispatching', 'sent', 'read', 'cancelled', 'uncertain')
  ),
  accepted_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (session_id, key)
) STRICT;
CREATE TABLE permissions (
  request_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id),
  requested_at INTEGER NOT NULL,
  request_json TEXT NOT NULL,
  decision TEXT CHECK (decision IN ('allow', 'deny', 'expired'))
) STRICT;
CREATE TABLE questions (
  request_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  request_json TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'pending' CHECK (state IN ('pending', 'answered', 'expired', 'cancelled')),
  answers_json TEXT
) STRICT;
CREATE TABLE routing_log (${routingLogColumns(ALL_MODES)}
) STRICT;
CREATE TABLE runners (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  last_seen_at INTEGER,
  revoked_at INTEGER
) STRICT;
CREATE TABLE send_keys (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  kind TEXT NOT NULL CHECK (kind IN ('send', 'post')),
  key TEXT NOT NULL,
  payload_hash TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'dispatching', 'sent', 'uncertain')),
  target_user_seq INTEGER CHECK (target_user_seq > 0),
  result_json TEXT,
  PRIMARY KEY (session_id, kind, key)
) STRICT;
CREATE TABLE session_event_sequences (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL CHECK (seq >= 0)
) STRICT;
CREATE TABLE session_turns (
  session_id TEXT NOT NULL REFERENCES sessions(id),
  turn INTEGER NOT NULL CHECK (turn > 0),
  prompt TEXT NOT NULL,
  reply TEXT,
  commit_id TEXT,
  PRIMARY KEY (session_id, turn)
) STRICT;
CREATE TABLE sessions (${sessionColumns(ALL_MODES)}
) STRICT;
CREATE TABLE shared_state (
  group_id TEXT NOT NULL REFERENCES groups(id),
  key TEXT NOT NULL,
  version INTEGER NOT NULL,
  value_json TEXT NOT NULL,
  updated_by TEXT,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (group_id, key)
) STRICT;
CREATE TABLE workspace_roots (path TEXT PRIMARY KEY) STRICT;
CREATE INDEX events_rate_limited
  ON events (json_extract(payload_json, '$.harness'), at DESC, session_id DESC, seq DESC)
  WHERE type = 'rate_limited';
CREATE INDEX message_deliveries_session ON message_deliveries (session_id, read_at);
CREATE INDEX messages_group_at ON messages (group_id, at);
CREATE INDEX outbox_fifo ON outbox (session_id, ordinal);
CREATE INDEX permissions_session ON permissions (session_id);
CREATE INDEX questions_pending ON questions (session_id, state);${ROUTING_LOG_INDEX}
CREATE UNIQUE INDEX runners_active_name ON runners (name) WHERE revoked_at IS NULL;
CREATE INDEX send_keys_post_message ON send_keys (json_extract(result_json, '$.message_id')) WHERE kind = 'post';
${SESSION_INDEXES}
CREATE TABLE harness_results (
  harness_id TEXT NOT NULL,
  kind TEXT NOT NULL CHECK (kind IN ('probe', 'models')),
  fingerprint TEXT NOT NULL,
  value_json TEXT NOT NULL,
  PRIMARY KEY (harness_id, kind)
) STRICT, WITHOUT ROWID;
CREATE INDEX events_attention ON events (session_id, seq)
  WHERE type IN ('done', 'error', 'rate_limited', 'permission_request', 'permission_resolved');
CREATE INDEX events_user_messages ON events (session_id, seq) WHERE type = 'user_message';
CREATE INDEX outbox_held ON outbox (ordinal) WHERE state IN ('held', 'stopped');`,
};

/**
 * A key is unique for its caller, so two callers may use the same one, while a second insert of
 * the same pair fails. `session_id` has no REFERENCES clause: the row neither blocks the deletion
 * of its session nor goes with it.
 */
const spawnKeys: MigrationStep = {
  sql: `
CREATE TABLE spawn_keys (
  caller TEXT NOT NULL,
  key TEXT NOT NULL,
  payload_hash TEXT NOT NULL,
  session_id TEXT NOT NULL,
  result_json TEXT NOT NULL,
  PRIMARY KEY (caller, key)
) STRICT;`,
};

/**
 * Rows that already exist get NULL in both columns, which the checks let through, because a CHECK
 * fails only on a false result and not on NULL. A size of 0 is refused. The upper bound is 2^53 -
 * 1, the largest integer up to which a JavaScript number is exact.
 */
export const sessionEffortAndContext: MigrationStep = {
  sql: `
ALTER TABLE sessions ADD COLUMN effort_level TEXT CHECK (effort_level IN ('low', 'medium', 'high', 'max'));
ALTER TABLE sessions ADD COLUMN context_size INTEGER CHECK (context_size BETWEEN 1 AND 9007199254740991);`,
};

/**
 * The CHECK on `id` together with the primary key allows one row only, so statements on this table
 * can do without a WHERE clause. The change-sequence triggers later raise `change_seq` and
 * `compaction_floor`, both of which start at 0.
 */
const storeIdentity: MigrationStep = {
  sql: `
CREATE TABLE runtime_meta (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  store_id TEXT NOT NULL,
  change_seq INTEGER NOT NULL DEFAULT 0,
  compaction_floor INTEGER NOT NULL DEFAULT 0
) STRICT;
INSERT INTO runtime_meta (id, store_id) VALUES (1, '');`,
  // The id has to differ from store to store, so it cannot stand in the SQL text. Being in the
  // step's transaction, it leaves no store that has the row but not its own id.
  applied(database) {
    // The key is `id` for the parameter `$id`. The update reaches the one row that the SQL above
    // has just inserted.
    database.prepare("UPDATE runtime_meta SET store_id = $id").run({ id: newUuidV7() });
  },
};

/**
 * Sessions that already exist get NULL, which is distinct from 0. Readers and triggers have to
 * compare it with `IS` or `IS NOT`.
 */
export const sessionTruncation: MigrationStep = {
  sql: "ALTER TABLE sessions ADD COLUMN truncated_through INTEGER;",
};

/**
 * Results stored earlier keep NULL here until they are written again, so a reader has to allow for
 * a missing projection.
 */
const harnessProjection: MigrationStep = {
  sql: "ALTER TABLE harness_results ADD COLUMN projection_json TEXT;",
};

/** Groups that still have the former default limit get the present one. */
const messageLimit: MigrationStep = {
  sql: `
UPDATE groups SET caps_json = json_set(caps_json, '$.max_messages_per_hour', 100000)
  WHERE json_extract(caps_json, '$.max_messages_per_hour') = 500;`,
};

/**
 * The column has three states, NULL, 0 and 1. It has no default, so older sessions stay at NULL
 * and are not turned into a 0.
 */
export const sessionFast: MigrationStep = {
  sql: "ALTER TABLE sessions ADD COLUMN fast INTEGER CHECK (fast IN (0, 1));",
};

/**
 * The primary key allows one row for a session, so new figures replace or add to the old ones and
 * do not pile up as history. The token counts must be given, while the cost and both context
 * figures may be NULL, which keeps an unknown figure apart from a true 0. The row goes with its
 * session.
 */
const sessionUsage: MigrationStep = {
  sql: `
CREATE TABLE session_usage (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  turns INTEGER NOT NULL CHECK (turns >= 0),
  input_tokens INTEGER NOT NULL CHECK (input_tokens >= 0),
  output_tokens INTEGER NOT NULL CHECK (output_tokens >= 0),
  cache_read_input_tokens INTEGER NOT NULL CHECK (cache_read_input_tokens >= 0),
  cache_creation_input_tokens INTEGER NOT NULL CHECK (cache_creation_input_tokens >= 0),
  cost_usd REAL CHECK (cost_usd >= 0),
  context_tokens INTEGER CHECK (context_tokens >= 0),
  context_window_tokens INTEGER CHECK (context_window_tokens >= 0),
  updated_at INTEGER NOT NULL
) STRICT;`,
};

/**
 * A session can have one wait at a time: a second insert for it fails until the first row is gone.
 * A wait starts as `held` unless the insert says otherwise, and it is deleted with its session.
 */
const sessionQuotaWaits: MigrationStep = {
  sql: `
CREATE TABLE session_quota_waits (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  send_key TEXT NOT NULL,
  message TEXT NOT NULL,
  resets_at INTEGER NOT NULL CHECK (resets_at > 0),
  state TEXT NOT NULL DEFAULT 'held' CHECK (state IN ('held', 'ready'))
);`,
};

/**
 * Position is what identifies a step, so a new one goes at the end; inserting or moving one would
 * shift those that a store has already run. A new store runs all of these before the application's
 * steps, while an older store may meet the later ones after some of those steps. A step here
 * therefore must not need an application table, and must also work when such tables are already
 * there.
 */
export const CORE_MIGRATIONS: readonly MigrationStep[] = [
  baseline,
  spawnKeys,
  sessionEffortAndContext,
  storeIdentity,
  sessionTruncation,
  harnessProjection,
  messageLimit,
  sessionFast,
  sessionUsage,
  sessionQuotaWaits,
];
