import type { MigrationStep } from "./core";

/** The condition of an update that removes a record or hands it to another owner. */
export const RECORD_LOST_OWNER = `(
  NEW.value_json IS NULL
  OR json_extract(NEW.value_json, '$.user_id') IS NOT json_extract(OLD.value_json, '$.user_id')
  OR json_extract(NEW.value_json, '$.organization_id') IS NOT json_extract(OLD.value_json, '$.organization_id')
)`;

/** Files arrive in chunks. */
export const attachmentUploads: MigrationStep = {
  sql: `
CREATE TABLE attachment_uploads (
  id TEXT PRIMARY KEY,
  runtime TEXT NOT NULL,
  owner TEXT NOT NULL,
  operation_id TEXT NOT NULL,
  request_sha256 TEXT NOT NULL,
  state TEXT NOT NULL
    CHECK (state IN ('receiving', 'processing', 'committed', 'canceled', 'expired', 'failed')),
  reserved INTEGER NOT NULL CHECK (reserved BETWEEN 0 AND 104857600),
  total INTEGER NOT NULL CHECK (total BETWEEN 0 AND 104857600),
  offset INTEGER NOT NULL CHECK (offset BETWEEN 0 AND total),
  created_at INTEGER NOT NULL,
  byte_at INTEGER NOT NULL,
  terminal_at INTEGER,
  fence INTEGER NOT NULL,
  processor_pending INTEGER NOT NULL CHECK (processor_pending IN (0, 1)),
  directory_json TEXT,
  metadata_json TEXT,
  manifest_sha256 TEXT,
  completion_sha256 TEXT,
  source_sha256 TEXT,
  result_json TEXT,
  UNIQUE (runtime, owner, operation_id)
) STRICT;
CREATE INDEX attachment_upload_owner ON attachment_uploads (runtime, owner);
CREATE TABLE attachment_upload_chunks (
  upload_id TEXT NOT NULL REFERENCES attachment_uploads(id) ON DELETE CASCADE,
  chunk_index INTEGER NOT NULL CHECK (chunk_index BETWEEN 0 AND 99),
  length INTEGER NOT NULL CHECK (length BETWEEN 1 AND 1048576),
  sha256 TEXT NOT NULL,
  accepted INTEGER NOT NULL CHECK (accepted IN (0, 1)),
  identity_json TEXT,
  PRIMARY KEY (upload_id, chunk_index)
) STRICT;`,
};

/** An upload that is not committed lives as long as its own row, a committed one as long as the record that has it. */
export const attachmentBindings: MigrationStep = {
  sql: `
CREATE TABLE attachment_bindings (
  upload_id TEXT PRIMARY KEY,
  runtime TEXT NOT NULL,
  owner TEXT NOT NULL,
  reference_key TEXT NOT NULL,
  collection TEXT NOT NULL CHECK (collection IN ('drafts', 'chats')),
  record_id TEXT NOT NULL,
  metadata_json TEXT NOT NULL,
  attachment_id TEXT REFERENCES attachments(id) ON DELETE CASCADE,
  source_sha256 TEXT
) STRICT;
CREATE INDEX attachment_binding_owner ON attachment_bindings (runtime, owner);
CREATE INDEX attachment_binding_reference ON attachment_bindings (collection, record_id);
CREATE TRIGGER attachment_binding_record_removed AFTER UPDATE OF value_json ON app_records
WHEN NEW.collection IN ('drafts', 'chats') AND ${RECORD_LOST_OWNER}
BEGIN
  DELETE FROM attachment_bindings WHERE collection = NEW.collection AND record_id = NEW.id;
END;
CREATE TRIGGER attachment_binding_record_deleted AFTER DELETE ON app_records
WHEN OLD.collection IN ('drafts', 'chats')
BEGIN
  DELETE FROM attachment_bindings WHERE collection = OLD.collection AND record_id = OLD.id;
END;
CREATE TRIGGER attachment_binding_receipt_forgotten AFTER DELETE ON attachment_uploads
BEGIN
  DELETE FROM attachment_bindings WHERE upload_id = OLD.id AND attachment_id IS NULL;
END;`,
};

export const attachmentDraftSelections: MigrationStep = {
  sql: `
ALTER TABLE attachments ADD COLUMN legacy_visible INTEGER NOT NULL DEFAULT 1 CHECK (legacy_visible IN (0, 1));
CREATE TABLE attachment_draft_selections (
  runtime TEXT NOT NULL,
  owner TEXT NOT NULL,
  draft_id TEXT NOT NULL,
  collection TEXT NOT NULL CHECK (collection IN ('drafts', 'chats')),
  record_id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  attachment_id TEXT NOT NULL,
  upload_id TEXT NOT NULL REFERENCES attachment_bindings(upload_id) ON DELETE CASCADE,
  PRIMARY KEY (runtime, owner, draft_id, collection, record_id, created_at, attachment_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX attachment_draft_selections_upload ON attachment_draft_selections (upload_id);`,
};
