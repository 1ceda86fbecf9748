import { z } from "zod";
import { IdSchema, recordSchema } from "./envelope";

/** What a coworker may be kept from doing. */
export const PERMISSION_KINDS = [
  "readFiles",
  "editFiles",
  "deleteFiles",
  "moveFiles",
  "runCommand",
  "openWebsite",
  "sendMessage",
  "installSoftware",
  "useTool",
] as const;
export type PermissionKind = (typeof PERMISSION_KINDS)[number];

/** Refuse the action, or ask the person before it. */
export const LimitModeSchema = z.enum(["enforced", "ask_first"]);
export type LimitMode = z.infer<typeof LimitModeSchema>;

const PatternsSchema = z.array(z.string().min(1)).default([]);

/** What the Runtime enforces of a limit. Without any pattern the limit reaches the coworker in words only. */
export const LimitPolicySchema = z.strictObject({
  kind: z.enum(PERMISSION_KINDS).nullable().default(null),
  tools: PatternsSchema,
  commands: PatternsSchema,
  paths: PatternsSchema,
  read_paths: PatternsSchema,
  hosts: PatternsSchema,
  mcp_tools: PatternsSchema,
});
export type LimitPolicy = z.infer<typeof LimitPolicySchema>;

const compileAttempt = {
  key: z.uuid(),
  /** The revision of the limit that is compiled, and the digest of its source. */
  revision: z.int().positive(),
  source: z.string().regex(/^[0-9a-f]{64}$/i),
  owner: z.string().min(1),
  at: z.int().nonnegative(),
  session_id: z.string().optional(),
};

/** One attempt to turn a limit's text into its policy. */
export const LimitCompileState = z.discriminatedUnion("state", [
  z.object({ ...compileAttempt, state: z.literal("working") }),
  z.object({ ...compileAttempt, state: z.literal("done") }),
  z.object({
    ...compileAttempt,
    state: z.literal("failed"),
    /** The session did not start, gave no usable answer, or its turn failed. */
    code: z.enum(["start", "answer", "turn_error"]),
  }),
]);
export type LimitCompileState = z.infer<typeof LimitCompileState>;

/** A rule about what one coworker, or every coworker in one project, may not do. */
export const HardLimitSchema = recordSchema({
  /** Marks a limit that the lists of limits leave out. */
  kind: z.literal("no_browser").optional(),
  coworker_id: IdSchema.nullable(),
  project_id: IdSchema.nullable(),
  text: z.string().min(1),
  /** Null when the person added the limit. */
  source_coworker_id: IdSchema.nullable().default(null),
  created_at: z.string().min(1).nullable().default(null),
  /** Null until compiled, and again after a change of text or mode. */
  policy: LimitPolicySchema.nullable().default(null),
  compile: LimitCompileState.nullish(),
  /** The coworker that is to compile a stale policy again. */
  compile_rebuild_owner: IdSchema.nullish(),
  /** The file that records the decision, where it is not the usual one. */
  adr_path: z.string().min(1).nullish(),
  /** Absent means enforced. */
  mode: LimitModeSchema.optional(),
  /** A coworker asked for the removal, which the person decides. */
  removal_requested_at: z.string().min(1).nullish(),
}).refine(({ coworker_id, project_id }) => (coworker_id === null) !== (project_id === null));
export type HardLimit = z.infer<typeof HardLimitSchema>;
