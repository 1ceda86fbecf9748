import { z } from "zod";
import { JsonValueSchema } from "../values/json";

// What the main process and the Runtime tell each other about coworkers that use the computer. All objects are strict.

/** A browser that a coworker wants to use, or may. */
export const BrowserRefSchema = z.strictObject({ key: z.string().min(1), name: z.string().min(1) });
export type BrowserRef = Readonly<z.infer<typeof BrowserRefSchema>>;

/** Some are remembered without their name. */
export const BrowserEntrySchema = z.union([z.string().min(1), BrowserRefSchema]);
export type BrowserEntry = z.infer<typeof BrowserEntrySchema>;

/** `notice`: the person is yet to be told in a chat what the coworker may do now. */
export const ComputerUsePrepareReplySchema = z.strictObject({ ready: z.boolean(), notice: z.boolean() });
/** The session in whose chat that stands. */
export const ComputerUseSessionReplySchema = z.strictObject({ session_id: z.string().nullable() });
export const ComputerUseAcknowledgeReplySchema = z.strictObject({ acknowledged: z.boolean() });
export const BrowserListReplySchema = z.strictObject({ browsers: z.array(BrowserEntrySchema) });
export const BrowserBeginReplySchema = z.strictObject({
  outcome: z.enum(["prompt", "wait", "allowed", "denied"]),
  ticket: z.uuid().optional(),
});
export const BrowserAllowedReplySchema = z.strictObject({ allowed: z.boolean() });

/** What goes with each action of `app_computer_use`, beside the proof that the main process asks. */
export const COMPUTER_USE_ARGUMENTS = {
  prepare: {},
  retry: {},
  review: {},
  notice: {},
  browsers: {},
  acknowledge: {},
  remember: { session_id: z.string().min(1) },
  remove_browser: { key: z.string().min(1) },
  browser_begin: { browser: BrowserRefSchema, expires_at: z.int().min(0) },
  browser_wait: { ticket: z.uuid() },
  browser_answer: { ticket: z.uuid(), allowed: z.boolean() },
} as const;

/** What the Runtime asks of the main process, which has the screen. */
export const CuaBrokerRequestSchema = z.strictObject({
  method: z.enum([
    "tools/list",
    "tools/call",
    "session/close",
    "session/type-secret",
    "native/prepare",
    "native/reset",
  ] as const),
  /** The conversation that asks. */
  channel: z.uuid().optional(),
  params: JsonValueSchema.optional(),
});

/** How the Runtime has the main process get ready: with the explanation, and with the system's own questions. */
export const NativePrepareParamsSchema = z.strictObject({ explain: z.boolean(), prompt: z.boolean() });
export type NativePrepareParams = Readonly<z.infer<typeof NativePrepareParamsSchema>>;
export const NativePrepareResultSchema = z.strictObject({ ready: z.boolean(), explained: z.boolean() });
export type NativePrepareResult = Readonly<z.infer<typeof NativePrepareResultSchema>>;

/** What became of a password that was to be typed for a coworker. */
export const TypeSecretResultSchema = z.enum([
  "typed",
  "no_focused_input",
  "computer_use_unavailable",
  "not_a_password_field",
]);
export type TypeSecretResult = z.infer<typeof TypeSecretResultSchema>;

export const COMPUTER_USE_UNSUPPORTED_DESKTOP = "computer_use_unsupported_desktop";

/** How each tool answers on a desktop that cannot be controlled. */
export const UnsupportedDesktopResultSchema = z.object({
  isError: z.literal(true),
  content: z.tuple([z.object({ type: z.literal("text"), text: z.string() })]),
  structuredContent: z.object({ code: z.literal(COMPUTER_USE_UNSUPPORTED_DESKTOP) }),
});
