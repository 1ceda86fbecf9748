import type { MigrationStep } from "./core";

/** Marks the attachments that a JSON list names, so that they outlive their upload. */
const referenceAttachments = (list: string) => `
  UPDATE attachments SET referenced = 1
    WHERE id IN (SELECT json_extract(value, '$.attachment_id') FROM json_each(${list}));`;

// A session that compacts for one continuation can neither be another's target nor its own.
const distinctRoles = (event: "INSERT" | "UPDATE") => `
CREATE TRIGGER continuation_distinct_roles_${event.toLowerCase()} BEFORE ${event} ON session_continuations
WHEN NEW.compact_session_id = NEW.target_session_id
  OR EXISTS (SELECT 1 FROM session_continuations WHERE target_session_id = NEW.compact_session_id)
  OR EXISTS (SELECT 1 FROM session_continuations WHERE compact_session_id = NEW.target_session_id)
BEGIN
  SELECT RAISE(ABORT, 'continuation phase session already owned');
END;`;

export const SESSION_CONTEXT_CREATED = `
CREATE TRIGGER session_context_created AFTER INSERT ON sessions
BEGIN
  INSERT INTO session_event_sequences VALUES (NEW.id, 0);
  INSERT INTO session_context_coverage VALUES (NEW.id, NULL, NULL, 1);
  INSERT INTO session_history_refs
    VALUES (NEW.id, json_object('harness', NEW.harness_id, 'conversation_id', NEW.native_handle));
END;`;

export const SESSION_CONTEXT_NATIVE = `
CREATE TRIGGER session_context_native AFTER UPDATE OF native_handle ON sessions
WHEN NEW.native_handle IS NOT NULL
BEGIN
  UPDATE session_history_refs
    SET native_json = json_object('harness', NEW.harness_id, 'conversation_id', NEW.native_handle)
    WHERE session_id = NEW.id AND json_extract(native_json, '$.conversation_id') IS NULL;
END;`;

/** The application's tables, as they first stood beside the Runtime's own. */
export const appBaseline: MigrationStep = {
  sql: `
CREATE TABLE app_record_version_marks (
  collection TEXT PRIMARY KEY,
  version INTEGER NOT NULL CHECK (version > 0)
) STRICT, WITHOUT ROWID;
CREATE TABLE app_records (
  collection TEXT NOT NULL,
  id TEXT NOT NULL,
  version INTEGER NOT NULL,
  value_json TEXT,
  updated_at INTEGER NOT NULL,
  created_at INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (collection, id)
) STRICT, WITHOUT ROWID;
CREATE TABLE attachments (
  id TEXT PRIMARY KEY,
  sha256 TEXT NOT NULL UNIQUE,
  kind TEXT NOT NULL CHECK (kind IN ('image', 'document')),
  media_type TEXT NOT NULL,
  bytes INTEGER NOT NULL,
  width INTEGER,
  height INTEGER,
  name TEXT,
  created_at INTEGER NOT NULL,
  uploaded_at INTEGER NOT NULL,
  referenced INTEGER NOT NULL DEFAULT 0 CHECK (referenced IN (0, 1))
);
CREATE TABLE bundle_journal (
  operation_id TEXT PRIMARY KEY,
  request_sha256 TEXT NOT NULL,
  receipt_id TEXT NOT NULL REFERENCES bundle_receipts(operation_id),
  evidence_json TEXT CHECK (json_valid(evidence_json))
) STRICT;
CREATE TABLE bundle_receipts (
  operation_id TEXT PRIMARY KEY,
  destination TEXT NOT NULL,
  sha256 TEXT NOT NULL,
  state TEXT NOT NULL
    CHECK (state IN ('staging', 'committing', 'committed', 'rolled_back', 'repair_required')),
  result_json TEXT NOT NULL CHECK (json_valid(result_json))
) STRICT;
CREATE TABLE continuation_sends (
  source_session_id TEXT NOT NULL,
  request_id TEXT NOT NULL,
  ordinal INTEGER NOT NULL CHECK (ordinal >= 0),
  kind TEXT NOT NULL CHECK (kind IN ('send', 'message')),
  origin_session_id TEXT,
  origin_message_id TEXT,
  text TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('queued', 'dispatching', 'sent', 'uncertain')),
  target_user_seq INTEGER,
  context_json TEXT,
  send_key TEXT,
  attachments_json TEXT,
  sender_session_id TEXT,
  PRIMARY KEY (source_session_id, request_id, ordinal),
  FOREIGN KEY (source_session_id, request_id)
    REFERENCES session_continuations(source_session_id, request_id) ON DELETE CASCADE
) STRICT;
ALTER TABLE outbox ADD COLUMN context_json TEXT;
ALTER TABLE outbox ADD COLUMN attachments_json TEXT;
ALTER TABLE outbox ADD COLUMN sender_session_id TEXT;
CREATE TABLE project_settings (
  folder TEXT PRIMARY KEY,
  keep_online TEXT NOT NULL CHECK (keep_online IN ('on', 'off', 'paused')),
  keep_online_reason TEXT
) STRICT;
CREATE TABLE session_context_chunks (
  session_id TEXT NOT NULL,
  seq INTEGER NOT NULL,
  ordinal INTEGER NOT NULL CHECK (ordinal >= 0),
  data BLOB NOT NULL CHECK (length(data) <= 262144),
  PRIMARY KEY (session_id, seq, ordinal),
  FOREIGN KEY (session_id, seq) REFERENCES session_context_events(session_id, seq) ON DELETE CASCADE
) STRICT;
CREATE TABLE session_context_coverage (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  first_seq INTEGER,
  last_seq INTEGER,
  complete_from_start INTEGER NOT NULL CHECK (complete_from_start IN (0, 1))
) STRICT;
CREATE TABLE session_context_events (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL CHECK (seq > 0),
  at INTEGER NOT NULL,
  type TEXT NOT NULL,
  payload_bytes INTEGER NOT NULL CHECK (payload_bytes >= 0),
  payload_sha256 TEXT NOT NULL,
  PRIMARY KEY (session_id, seq)
) STRICT;
CREATE TABLE session_context_links (
  target_session_id TEXT PRIMARY KEY
    REFERENCES sessions(id) ON DELETE NO ACTION DEFERRABLE INITIALLY DEFERRED,
  source_session_id TEXT NOT NULL UNIQUE
    REFERENCES sessions(id) ON DELETE NO ACTION DEFERRABLE INITIALLY DEFERRED,
  through_seq INTEGER NOT NULL CHECK (through_seq >= 0),
  opener_seq INTEGER NOT NULL CHECK (opener_seq > 0),
  handoff TEXT NOT NULL,
  history_refs_json TEXT NOT NULL,
  CHECK (target_session_id <> source_session_id)
) STRICT;
CREATE TABLE session_continuations (
  source_session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  request_id TEXT NOT NULL,
  version INTEGER NOT NULL CHECK (version > 0),
  request_hash TEXT NOT NULL,
  reason TEXT NOT NULL CHECK (reason IN ('manual', 'quota')),
  trigger_seq INTEGER,
  phase TEXT NOT NULL CHECK (
    phase IN ('waiting', 'preparing', 'compacting', 'continuing', 'complete', 'failed', 'cancelled',
      'abandoning', 'abandoned')
  ),
  cancel_requested INTEGER NOT NULL CHECK (cancel_requested IN (0, 1)),
  repair_used INTEGER NOT NULL CHECK (repair_used IN (0, 1)),
  selected_harness TEXT,
  selected_model TEXT,
  compact_session_id TEXT REFERENCES sessions(id) DEFERRABLE INITIALLY DEFERRED,
  target_session_id TEXT REFERENCES sessions(id) DEFERRABLE INITIALLY DEFERRED,
  handoff TEXT,
  failure_json TEXT,
  prepared_json TEXT,
  prepare_hash TEXT,
  snapshot_json TEXT,
  capacity_json TEXT,
  accepted_cutoff_json TEXT NOT NULL,
  model_work_ms INTEGER NOT NULL CHECK (model_work_ms >= 0),
  startup_deadline_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (source_session_id, request_id)
) STRICT;
CREATE TABLE session_history_refs (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  native_json TEXT NOT NULL
) STRICT;
CREATE TABLE session_rewinds (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id),
  turn INTEGER NOT NULL CHECK (turn > 0),
  turns INTEGER NOT NULL CHECK (turns > 0),
  native_handle TEXT,
  head TEXT,
  commit_id TEXT,
  paths_json TEXT NOT NULL
) STRICT;
ALTER TABLE session_turns ADD COLUMN point TEXT;
ALTER TABLE session_turns ADD COLUMN rewound INTEGER NOT NULL DEFAULT 0 CHECK (rewound IN (0, 1));
ALTER TABLE sessions ADD COLUMN side_of TEXT;
ALTER TABLE sessions ADD COLUMN writable_dirs TEXT NOT NULL DEFAULT '[]';
ALTER TABLE sessions ADD COLUMN ask_paths TEXT NOT NULL DEFAULT '[]';
ALTER TABLE sessions ADD COLUMN helper INTEGER NOT NULL DEFAULT 0 CHECK (helper IN (0, 1));
CREATE INDEX attachments_uploaded ON attachments (uploaded_at);
CREATE UNIQUE INDEX bundle_committed ON bundle_receipts (destination, sha256) WHERE state = 'committed';
CREATE UNIQUE INDEX continuation_compactor ON session_continuations (compact_session_id)
  WHERE compact_session_id IS NOT NULL;
CREATE UNIQUE INDEX continuation_complete ON session_continuations (source_session_id) WHERE phase = 'complete';
CREATE UNIQUE INDEX continuation_quota ON session_continuations (source_session_id, trigger_seq)
  WHERE reason = 'quota' AND NOT (phase = 'abandoned' AND selected_harness IS NULL);
CREATE UNIQUE INDEX continuation_target ON session_continuations (target_session_id)
  WHERE target_session_id IS NOT NULL;
CREATE UNIQUE INDEX continuation_unresolved ON session_continuations (source_session_id)
  WHERE phase IN ('waiting', 'preparing', 'compacting', 'continuing', 'abandoning')
    OR (phase = 'failed' AND json_extract(failure_json, '$.uncertain_send') = 1);
CREATE TRIGGER attachment_continuation_reference AFTER INSERT ON session_continuations
BEGIN${referenceAttachments("NEW.accepted_cutoff_json, '$.start.attachments'")}
END;
CREATE TRIGGER attachment_event_reference AFTER INSERT ON events WHEN NEW.type = 'user_message'
BEGIN${referenceAttachments("NEW.payload_json, '$.attachments'")}
END;
CREATE TRIGGER attachment_outbox_reference AFTER INSERT ON outbox
BEGIN${referenceAttachments("NEW.attachments_json")}
END;${distinctRoles("INSERT")}${distinctRoles("UPDATE")}${SESSION_CONTEXT_CREATED}
CREATE TRIGGER session_context_link_immutable BEFORE UPDATE ON session_context_links
BEGIN
  SELECT RAISE(ABORT, 'completed context boundary is immutable');
END;${SESSION_CONTEXT_NATIVE}
CREATE INDEX continuation_active ON session_continuations (source_session_id)
  WHERE phase IN ('waiting', 'preparing', 'compacting', 'continuing', 'abandoning');`,
};
