import { appBaseline } from "./app-baseline";
import {
  attachmentBindings,
  attachmentDraftSelections,
  attachmentUploads,
  RECORD_LOST_OWNER,
} from "./attachment-uploads";
import { changeSequence, STAMP_FAST_SESSION, STAMP_TRUNCATED_SESSION } from "./change-sequence";
import {
  type MigrationDatabase,
  type MigrationStep,
  sessionEffortAndContext,
  sessionFast,
  sessionTruncation,
} from "./core";
import { displayHistory } from "./display-history";
import { sessionModes } from "./session-modes";
import { migrateSharedDocumentsHistory } from "./shared-documents-history";

// The application's layer, on top of the whole core chain. As there: steps are appended, never edited.

/** The text of a step that does its work in `applied`. */
const NOTHING = "SELECT 1;";

function hasSessionColumn(database: MigrationDatabase, name: string): boolean {
  return database.prepare("SELECT 1 FROM pragma_table_info('sessions') WHERE name = ?").all(name).length > 0;
}

/** Building `sessions` anew lost the columns that the core chain had added by then. */
function restoreSessionColumns(database: MigrationDatabase, column: string, step: MigrationStep): void {
  if (!hasSessionColumn(database, column)) database.exec(step.sql);
}

/** Nothing reads or writes the data of the former git features any more. */
const withoutGitFeatures: MigrationStep = {
  sql: `
DELETE FROM session_turns WHERE rewound = 1;
DELETE FROM events WHERE type IN ('merged', 'synced', 'merge_blocked', 'push_result');
UPDATE session_continuations SET prepared_json = json_remove(prepared_json, '$.commit_turns')
  WHERE prepared_json IS NOT NULL;
DROP TABLE session_rewinds;
DROP TABLE project_settings;
ALTER TABLE session_turns DROP COLUMN point;
ALTER TABLE session_turns DROP COLUMN rewound;
ALTER TABLE sessions DROP COLUMN side_of;`,
};

const restoredEffortAndContext: MigrationStep = {
  sql: NOTHING,
  applied: (database) => restoreSessionColumns(database, "effort_level", sessionEffortAndContext),
};

const restoredTruncation: MigrationStep = {
  sql: NOTHING,
  applied(database) {
    restoreSessionColumns(database, "truncated_through", sessionTruncation);
    database.exec(STAMP_TRUNCATED_SESSION);
  },
};

const sessionScopes: MigrationStep = {
  sql: `
CREATE TABLE app_session_scopes (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  scope TEXT NOT NULL
) STRICT;`,
};

const profileOperations: MigrationStep = {
  sql: `
CREATE TABLE app_profile_resources (
  resource TEXT PRIMARY KEY,
  epoch INTEGER NOT NULL CHECK (epoch >= 0),
  lease TEXT
) STRICT;
CREATE TABLE app_profile_operations (
  id TEXT PRIMARY KEY,
  owner TEXT NOT NULL,
  resource TEXT NOT NULL REFERENCES app_profile_resources(resource),
  configuration TEXT NOT NULL,
  revision TEXT NOT NULL,
  epoch INTEGER NOT NULL CHECK (epoch > 0),
  receipt_json TEXT NOT NULL CHECK (json_valid(receipt_json)),
  intent_hold INTEGER NOT NULL CHECK (intent_hold IN (0, 1)),
  mutation_live INTEGER NOT NULL CHECK (mutation_live IN (0, 1)),
  UNIQUE (resource, epoch)
) STRICT;
CREATE INDEX app_profile_owner ON app_profile_operations (owner, resource, epoch DESC);`,
};

const phoneNoticesAndLearning: MigrationStep = {
  sql: `
CREATE TABLE app_phone_notices (
  notice_id TEXT PRIMARY KEY,
  organization_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  source TEXT NOT NULL,
  deadline INTEGER NOT NULL,
  next_at INTEGER NOT NULL,
  retired INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX app_phone_notices_pending ON app_phone_notices (organization_id, user_id, next_at, notice_id)
  WHERE retired = 0;
CREATE TABLE app_learning_reviews (
  helper_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  claim_id TEXT NOT NULL UNIQUE,
  review_json TEXT NOT NULL,
  learned_count INTEGER
) STRICT;`,
};

const latestPersonTurn: MigrationStep = {
  sql: `
ALTER TABLE sessions ADD COLUMN latest_person_turn INTEGER NOT NULL DEFAULT 0
  CHECK (latest_person_turn BETWEEN 0 AND turns);`,
};

const requestedFolder: MigrationStep = { sql: "ALTER TABLE sessions ADD COLUMN requested_cwd TEXT;" };

const projectPasswordCleanup: MigrationStep = {
  sql: `
CREATE TABLE app_project_password_cleanup (
  project_id TEXT NOT NULL,
  reference TEXT NOT NULL,
  PRIMARY KEY (project_id, reference)
) STRICT;`,
};

const harnessMembership: MigrationStep = {
  sql: `
CREATE TABLE app_harness_membership (
  owner TEXT PRIMARY KEY,
  added_json TEXT NOT NULL CHECK (json_valid(added_json))
) STRICT;
CREATE TABLE app_harness_model_resets (harness TEXT PRIMARY KEY) STRICT;
CREATE TABLE app_harness_chat_resets (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE
) STRICT;`,
};

const restoredFast: MigrationStep = {
  sql: STAMP_FAST_SESSION,
  applied: (database) => restoreSessionColumns(database, "fast", sessionFast),
};

const limitResumption: MigrationStep = {
  sql: `
CREATE TABLE limit_resume_outbox (
  source_session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  work_seq INTEGER NOT NULL CHECK (work_seq > 0),
  limit_seq INTEGER NOT NULL CHECK (limit_seq > work_seq),
  target_session_id TEXT NOT NULL,
  submission_key TEXT NOT NULL,
  locale TEXT NOT NULL CHECK (locale IN ('en', 'nb-NO', 'pt-BR')),
  PRIMARY KEY (source_session_id, work_seq),
  UNIQUE (target_session_id, submission_key)
) STRICT, WITHOUT ROWID;
CREATE TABLE limit_resume_waits (
  source_session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  work_seq INTEGER NOT NULL CHECK (work_seq > 0),
  limit_seq INTEGER NOT NULL CHECK (limit_seq > work_seq),
  reset_at INTEGER NOT NULL CHECK (reset_at > 0),
  PRIMARY KEY (source_session_id, work_seq, limit_seq)
) STRICT, WITHOUT ROWID;`,
};

const memoryReceipts: MigrationStep = {
  sql: `
CREATE TABLE memory_request_receipts (
  group_id TEXT NOT NULL REFERENCES groups(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL,
  request_id TEXT NOT NULL,
  plan_json TEXT NOT NULL CHECK (json_valid(plan_json)),
  PRIMARY KEY (group_id, session_id, request_id)
) STRICT, WITHOUT ROWID;
CREATE TABLE memory_project_ownership (
  project_id TEXT NOT NULL,
  owner TEXT NOT NULL CHECK (json_valid(owner)),
  PRIMARY KEY (project_id, owner)
) STRICT, WITHOUT ROWID;`,
};

const lifecycleIntents: MigrationStep = {
  sql: `
CREATE TABLE app_lifecycle (
  key TEXT PRIMARY KEY NOT NULL,
  intent TEXT NOT NULL CHECK (json_valid(intent))
) STRICT;
CREATE TABLE app_lifecycle_helpers (
  session_id TEXT PRIMARY KEY NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  project_id TEXT,
  coworker_id TEXT NOT NULL
) STRICT;
CREATE INDEX app_lifecycle_helpers_project ON app_lifecycle_helpers (project_id);
CREATE INDEX app_lifecycle_helpers_coworker ON app_lifecycle_helpers (coworker_id);`,
};

const threadHandoff: MigrationStep = {
  sql: `
CREATE TABLE thread_handoff_progress (
  group_id TEXT PRIMARY KEY NOT NULL REFERENCES groups(id) ON DELETE CASCADE,
  through_seq INTEGER NOT NULL CHECK (through_seq > 0)
) STRICT;
CREATE TABLE thread_handoff_refusals (
  message_id TEXT NOT NULL REFERENCES messages(id) ON DELETE CASCADE,
  coworker_id TEXT NOT NULL,
  PRIMARY KEY (message_id, coworker_id)
) STRICT;
CREATE TABLE thread_handoff_deferrals (
  message_id TEXT NOT NULL REFERENCES messages(id) ON DELETE CASCADE,
  coworker_id TEXT NOT NULL,
  code TEXT NOT NULL CHECK (code IN ('session_limit_reached', 'spawn_rate_limited', 'login_required', 'retry')),
  attempts INTEGER NOT NULL CHECK (attempts > 0),
  retry_at INTEGER NOT NULL,
  PRIMARY KEY (message_id, coworker_id)
) STRICT;
CREATE TRIGGER chat_client_context_removed AFTER UPDATE OF value_json ON app_records
WHEN NEW.collection = 'chats' AND ${RECORD_LOST_OWNER}
BEGIN
  DELETE FROM app_records WHERE collection = '_chat_client_context' AND id = NEW.id;
END;`,
};

const projectSecretOperations: MigrationStep = {
  sql: `
CREATE TABLE project_secret_operations (
  id TEXT PRIMARY KEY,
  operation_json TEXT NOT NULL
) STRICT;`,
};

const localAccount: MigrationStep = {
  sql: `
CREATE TABLE app_local_account (
  singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
  version INTEGER NOT NULL CHECK (version >= 0),
  account_json TEXT NOT NULL CHECK (json_valid(account_json))
) STRICT;
INSERT INTO app_local_account (singleton, version, account_json) VALUES (1, 0, 'null');`,
};

const withoutMemoryOwnership: MigrationStep = { sql: "DROP TABLE IF EXISTS memory_project_ownership;" };

const continuationRetry: MigrationStep = {
  sql: "ALTER TABLE session_continuations ADD COLUMN retry_start_json TEXT;",
};

/** An install keeps its archive until its outcome takes the archive's place. */
const marketplaceInstalls: MigrationStep = {
  sql: `
CREATE TABLE marketplace_installs (
  key TEXT PRIMARY KEY,
  operation_id TEXT NOT NULL,
  caller TEXT NOT NULL CHECK (caller IN ('local', 'relay')),
  plan_json TEXT NOT NULL CHECK (json_valid(plan_json)),
  archive BLOB CHECK (length(archive) <= 4194304),
  attempt INTEGER NOT NULL DEFAULT 0 CHECK (attempt >= 0),
  state TEXT NOT NULL CHECK (state IN ('pending', 'settled')),
  outcome_json TEXT CHECK (json_valid(outcome_json)),
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CHECK ((state = 'pending') = (archive IS NOT NULL) AND (state = 'pending') = (outcome_json IS NULL))
) STRICT;`,
};

const sharedDocumentsHistory: MigrationStep = { sql: NOTHING, applied: migrateSharedDocumentsHistory };

export const APP_MIGRATIONS: readonly MigrationStep[] = [
  appBaseline,
  withoutGitFeatures,
  sessionModes,
  restoredEffortAndContext,
  changeSequence,
  restoredTruncation,
  sessionScopes,
  displayHistory,
  profileOperations,
  attachmentUploads,
  attachmentBindings,
  phoneNoticesAndLearning,
  latestPersonTurn,
  requestedFolder,
  projectPasswordCleanup,
  attachmentDraftSelections,
  harnessMembership,
  restoredFast,
  limitResumption,
  memoryReceipts,
  lifecycleIntents,
  threadHandoff,
  projectSecretOperations,
  localAccount,
  withoutMemoryOwnership,
  continuationRetry,
  marketplaceInstalls,
  sharedDocumentsHistory,
];
