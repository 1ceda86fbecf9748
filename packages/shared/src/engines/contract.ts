import { z } from "zod";
import { ENDPOINTS } from "../bridge/endpoints";
import { EngineIdSchema } from "../records/product-fields";
import { antigravitySignInReply } from "./antigravity-sign-in";

// How the page has an AI app installed, signed in or checked.

/** An absolute path on any system: a slash, a drive or a network share. */
export const COMMAND_PATH_PATTERN = /^(?:\/|[a-z]:[\\/]|\\\\)/i;

/** The command that the Runtime names for an AI app. */
export const EngineLaunchSchema = z.object({
  command_path: z.string().min(1).max(32768).regex(COMMAND_PATH_PATTERN).optional(),
  command_args: z.array(z.string().max(32768)).max(8).optional(),
});
export type EngineLaunch = z.infer<typeof EngineLaunchSchema>;

/** Names one sign-in, so that a code or a cancel reaches the right one. */
const OperationId = z.uuid();

const EngineCommandSchema = z.strictObject({
  id: EngineIdSchema,
  ...EngineLaunchSchema.shape,
  operation_id: OperationId.optional(),
});
export type EngineRequest = z.infer<typeof EngineCommandSchema>;

/** A bare id is read as a request without further fields. */
export const EngineRequestSchema = z.union([
  EngineIdSchema.transform((id): EngineRequest => ({ id })),
  EngineCommandSchema.refine(
    ({ command_path, command_args }) => command_args === undefined || command_path !== undefined,
  ),
]);

/** What the person pastes into a running sign-in: Claude's code, or Antigravity's reply. */
export const EngineLoginCodeSchema = z.union([
  z.strictObject({
    code: z
      .string()
      .min(3)
      .max(4096)
      .regex(/^[^\s#]+#[^\s#]+$/),
  }),
  z.strictObject({
    id: z.literal("antigravity"),
    operation_id: OperationId,
    code: z
      .string()
      .trim()
      .refine((code) => antigravitySignInReply(code) !== null),
  }),
]);
export type EngineLoginCode = z.infer<typeof EngineLoginCodeSchema>;

export const EngineLoginControlSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("cancel"), operation_id: OperationId }),
  /** A line to type into the running sign-in. */
  z.strictObject({
    action: z.literal("input"),
    operation_id: OperationId,
    input: z.string().min(1).max(4096),
  }),
]);
export type EngineLoginControl = z.infer<typeof EngineLoginControlSchema>;

/** The output of a running sign-in so far; of a long one its beginning and end. */
export const EngineLoginEventSchema = z.strictObject({
  id: EngineIdSchema,
  output: z.string().max(16000),
  operation_id: OperationId.optional(),
});
export type EngineLoginEvent = z.infer<typeof EngineLoginEventSchema>;

/** The ways to install an AI app, in the order in which they are tried; last comes what stands between it and Mivo. */
export const InstallStepSchema = z.enum(["winget", "script", "browser", "zip", "adapter"]);
export type InstallStep = z.infer<typeof InstallStepSchema>;

const StepNumber = z.int().min(1).max(3).optional();

/** The install step that now runs, where it stands among the planned ones, and how far it is. */
export const InstallStepEventSchema = z
  .strictObject({
    id: EngineIdSchema,
    step: InstallStepSchema,
    index: StepNumber,
    count: StepNumber,
    /** null when the step's progress cannot be measured. */
    percent: z.int().min(0).max(100).nullable().optional(),
  })
  .refine(({ index, count, percent }) =>
    index === undefined || count === undefined ? index === count && percent === undefined : index <= count,
  );
export type InstallStepEvent = z.infer<typeof InstallStepEventSchema>;

/** Where an install is whose steps are counted. */
export interface InstallProgress {
  readonly step: InstallStep;
  readonly index: number;
  readonly count: number;
  /** Null while nobody knows how much there is to do. */
  readonly percent: number | null;
}

const Detail = z.string().max(4096).optional();

export const EngineResultSchema = z.discriminatedUnion("ok", [
  z.strictObject({
    ok: z.literal(true),
    /** The exit code of the AI app's command; null when no command's code applies. */
    code: z.number().nullable(),
    /** The install step that finished. */
    step: InstallStepSchema.optional(),
    /** What earlier install steps failed with. */
    detail: Detail,
    /** One line per install step tried, for reports. */
    diagnostic: Detail,
    /** The install script could not be downloaded, so the browser was opened instead. */
    downloadFailed: z.literal(true).optional(),
  }),
  z.strictObject({
    ok: z.literal(false),
    error: z.enum([
      "invalid",
      "unsupported",
      "failed",
      /** The app is there, and its adapter could not be had. */
      "no_adapter",
      "expired",
      "invalid_grant",
      "malformed_auth_code",
    ]),
    detail: Detail,
    diagnostic: Detail,
  }),
]);
export type EngineResult = z.infer<typeof EngineResultSchema>;

const CURSOR_LOGIN_PREFIX = `https://${ENDPOINTS.cursorSignInHost}/loginDeepControl?`;

/** The address that a Cursor sign-in reports; nothing else of its output reaches the page. */
export const CursorLoginUrlSchema = z
  .string()
  .max(4096)
  .refine(
    (url) => url.startsWith(CURSOR_LOGIN_PREFIX) && /^\S+$/.test(url.slice(CURSOR_LOGIN_PREFIX.length)),
  );

/** The models of an AI app that the person switched off. */
export const ModelPicksSchema = z.strictObject({
  harness: z.string().min(1),
  disabled_models: z.array(z.string().min(1)),
});
export type ModelPicks = z.infer<typeof ModelPicksSchema>;

const ENGINE_AUTH_FAILURE_PATTERNS = [
  "failed to authenticate",
  "oauth (?:session|token) (?:has )?expired",
  "invalid api key",
  "please run /login",
  "api error: 401",
  "your access token could not be refreshed",
  "your refresh token",
  "unexpected status 401",
];

/** A reply that begins as AI apps begin when they are signed out. */
export const ENGINE_AUTH_FAILURE_REPLY = new RegExp(`^(?:${ENGINE_AUTH_FAILURE_PATTERNS.join("|")})`, "iu");

/** A second Claude Code renews the same sign-in: that is over in a moment. */
export const SIGN_IN_CLASH_TEXT = /another claude code process is refreshing/i;

/** An error message that tells of a missing sign-in. */
export const ENGINE_AUTH_FAILURE_TEXT = new RegExp(
  [
    ...ENGINE_AUTH_FAILURE_PATTERNS,
    "authentication[_ ]error",
    "\\bis not logged in\\b",
    "\\bneeds a login\\b",
    "\\blogin (?:failed|was not accepted)\\b",
  ].join("|"),
  "iu",
);
