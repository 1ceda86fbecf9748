import { z } from "zod";
import { ClientViewCapabilitySchema } from "../../records/product-fields";
import { allDistinct } from "../../values/distinct";
import { utf8Length } from "../../values/utf8";
import { CapabilitySchema, StoredSessionModeSchema } from "./enums";
import { SessionIdSchema } from "./ids";

export const HarnessIdSchema = z.string().regex(/^[a-z][a-z0-9_-]*$/);

/** Names one continuation, so that the Runtime recognises a repeated start. */
export const ContinuationRequestIdSchema = z.string().regex(/^[\u0020-\u007E]{1,128}$/);

export const ModelSchema = z
  .string()
  .min(1)
  .refine((model) => utf8Length(model) <= 256, "model exceeds 256 UTF-8 bytes");

/** Whether a path is absolute, on any system, and free of control characters. */
export function validPath(path: string): boolean {
  return /^(?:\/|[A-Za-z]:[/\\]|\\\\)/.test(path) && !/[\u0000-\u001F\u007F]/.test(path);
}

const PathSchema = z.string().refine((path) => validPath(path) && utf8Length(path) <= 4096);

const MAX_REQUEST_BYTES = 16_384;

export const isRequestSize = (request: object): boolean =>
  utf8Length(JSON.stringify(request)) <= MAX_REQUEST_BYTES;

/** The fields by which every request about a continuation names it. */
export const ContinuationKeyShape = {
  /** The owner scope of the signed-in account. */
  app_scope: z
    .string()
    .regex(/^[^\p{Cc}\p{Cs}]{1,256}$/u)
    .optional(),
  contract_version: z.literal(1),
  session_id: SessionIdSchema,
  request_id: ContinuationRequestIdSchema,
};

const StartFieldsSchema = z.strictObject({
  ...ContinuationKeyShape,
  action: z.literal("start"),
  /** The person chose, the AI app reached its limit, or the AI app is no longer there. */
  reason: z.enum(["manual", "quota", "removed"]),
  /** The event that reached the limit. */
  trigger_seq: z.int().min(1).nullable(),
  candidate_harnesses: z.array(HarnessIdSchema).min(1).max(32).refine(allDistinct),
  harness: HarnessIdSchema.nullable(),
  model: ModelSchema.nullable(),
  fast: z.boolean().optional(),
  requires: z.array(CapabilitySchema).refine(allDistinct),
  mode: StoredSessionModeSchema,
  browser: z.boolean(),
  destination_folder: PathSchema.optional(),
  runtime_owned: z.literal(true).optional(),
  client_view: ClientViewCapabilitySchema.optional(),
});
type StartFields = z.infer<typeof StartFieldsSchema>;

/** The request that moves a chat's work from its session to a new one on another AI app or model. */
export const ContinuationStartSchema = StartFieldsSchema.refine((start) =>
  start.reason === "manual" ? isOwnChoice(start) : isLeftToRuntime(start),
).refine(isRequestSize);
export type ContinuationStart = z.infer<typeof ContinuationStartSchema>;

function isOwnChoice({ trigger_seq, candidate_harnesses, harness, model, fast }: StartFields): boolean {
  return (
    trigger_seq === null &&
    harness !== null &&
    candidate_harnesses.includes(harness) &&
    (fast === undefined || model !== null)
  );
}

function isLeftToRuntime({ reason, trigger_seq, harness, model, fast }: StartFields): boolean {
  return (
    harness === null &&
    model === null &&
    fast === undefined &&
    (trigger_seq !== null) === (reason === "quota")
  );
}
