import { z } from "zod";
import { MCP_CLIENT_CODES } from "../runtime/calling/connection-errors";

// What a report says about a failed call of the Runtime.

/** Why the Runtime refused to copy the source file of an attachment. */
export const AttachmentCauseCodeSchema = z.enum([
  "bytes_changed",
  "identity_mismatch",
  "not_regular",
  "outside_attachment_root",
  "not_private",
  "reparse_point",
  "unreadable",
]);

/** The step at which the copy of an unreadable attachment failed. */
export const AttachmentCopyFailureSchema = z.strictObject({
  operation: z.enum([
    "pin_source",
    "pin_target",
    "open_source",
    "stat_source",
    "create_target",
    "pin_created_target",
    "stat_target",
    "read_source",
    "write_target",
    "chmod_target",
    "close_source",
    "close_target",
  ]),
  errno: z.string().regex(/^(?:[A-Z][A-Z0-9_]{0,63}|unknown)$/),
});

/** The cause of a transport failure. */
export const TransportCauseCodeSchema = z.enum([
  "ECONNRESET",
  "ECONNREFUSED",
  "ECONNABORTED",
  "EPIPE",
  "ETIMEDOUT",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "UND_ERR_SOCKET",
  "UND_ERR_CLOSED",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  "other",
]);

/** What failed when `records_get` ended in `internal_error`. */
export const RecordReadErrorSchema = z.strictObject({
  error_class: z.enum([
    "SdkError",
    "ProtocolError",
    "SdkHttpError",
    "Error",
    "TypeError",
    "DOMException",
    "ZodError",
    "other",
  ]),
  sdk_code: z.enum(MCP_CLIENT_CODES).optional(),
  rpc_code: z.int32().optional(),
});

export const PRESENCE_HEALTH_MAX_MS = 3_600_000;
const PresenceDurationSchema = z.int().min(0).max(PRESENCE_HEALTH_MAX_MS);

/** How the attempts to tell the Runtime of the desktop's presence failed. */
export const PresenceHealthSchema = z.strictObject({
  first_attempt: z.enum(["timeout", "transport"]),
  retried: z.boolean(),
  first_elapsed_ms: PresenceDurationSchema,
  second_elapsed_ms: PresenceDurationSchema.optional(),
  deadline_late_ms: PresenceDurationSchema,
  retry_wait_late_ms: PresenceDurationSchema.optional(),
});
