import { z } from "zod";
import { RegistryIdSchema, VariableNameSchema } from "./registry";

// Secrets go from the clipboard to the Runtime through the main process; the page only names them.

/** Names that the Runtime keeps for itself. */
const RESERVED_NAMES: ReadonlySet<string> = new Set([
  "MIVO_SESSION_TOKEN",
  "MIVO_WORKER",
  "MIVO_DAEMON_BACKGROUND",
  "MIVO_DAEMON_TOKEN_STDIN",
  "MIVO_DESKTOP_VAULT_PIPE",
  "MIVO_LOG",
  "MIVO_SECRETS_BACKEND",
]);

export const ProjectSecretNameSchema = VariableNameSchema.refine(
  (name) => !RESERVED_NAMES.has(name.toUpperCase()),
);

/** A typed name as coworkers' commands get it. */
export const normaliseSecretName = (typed: string): string => typed.toUpperCase().replaceAll(/[\s-]/g, "_");

/** A secret with which coworkers sign in somewhere. */
const use = z.literal("sign_in").optional();

export const ProjectSecretsRequestSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("list"), projectId: z.string().min(1) }),
  z.strictObject({
    action: z.enum(["add", "replace", "remove"]),
    projectId: z.string().min(1),
    name: ProjectSecretNameSchema,
    use,
  }),
]);
export type ProjectSecretsRequest = z.infer<typeof ProjectSecretsRequestSchema>;

const SecretNamesSchema = z.object({
  ok: z.literal(true),
  names: z.array(ProjectSecretNameSchema),
  signInNames: z.array(ProjectSecretNameSchema).optional(),
  signInUnavailable: z.literal(true).optional(),
});
const SecretsFailureSchema = z.object({
  ok: z.literal(false),
  error: z.enum(["invalid", "refused", "failed", "empty", "unavailable", "keychain"]),
});

export const ProjectSecretsReplySchema = z.discriminatedUnion("ok", [
  SecretNamesSchema,
  SecretsFailureSchema,
]);
export type ProjectSecretsReply = z.infer<typeof ProjectSecretsReplySchema>;

const ProtocolProjectId = z.string().regex(/^[^\p{Cc}\p{Cs}]{1,256}$/u);

/** Names a value that is about to be stored, until it is committed. */
export const SecretIntakeSchema = z.string().regex(/^(?:pw|intake)_[0-9a-f]{52}$/);

/** What the main process asks of the Runtime for a project's secrets. */
export const ProjectSecretsProtocolSchema = z.discriminatedUnion("action", [
  z.strictObject({ action: z.literal("list"), project_id: ProtocolProjectId }),
  z.strictObject({
    action: z.literal("prepare"),
    project_id: ProtocolProjectId,
    operation: z.enum(["add", "replace"]),
    name: ProjectSecretNameSchema,
    use,
  }),
  z.strictObject({ action: z.literal("commit"), project_id: ProtocolProjectId, intake: SecretIntakeSchema }),
  z.strictObject({
    action: z.literal("remove"),
    project_id: ProtocolProjectId,
    name: ProjectSecretNameSchema,
    use,
  }),
]);
export type ProjectSecretsProtocol = z.infer<typeof ProjectSecretsProtocolSchema>;

/** The Runtime's answer to "list", "commit" and "remove". */
export const ProjectSecretsResultSchema = z.strictObject({
  result: z.discriminatedUnion("ok", [SecretNamesSchema.strict(), SecretsFailureSchema.strict()]),
});

/** The Runtime's answer to "prepare". */
export const SecretIntakeResultSchema = z.strictObject({
  result: z.discriminatedUnion("ok", [
    z.strictObject({ ok: z.literal(true), intake: SecretIntakeSchema }),
    SecretsFailureSchema.strict(),
  ]),
});

const account_version = z.int().positive();
const definition = z.record(z.string(), z.unknown());

export const ConnectorClipboardRequestSchema = z.discriminatedUnion("kind", [
  /** Keeps what the clipboard holds now, for a save soon after. */
  z.strictObject({ kind: z.literal("capture"), account_version, mode: z.enum(["key", "address"]) }),
  z.strictObject({ kind: z.literal("discard") }),
  z.strictObject({
    kind: z.literal("save"),
    /** Asks for the stored entry in place of a plain yes. */
    receipt: z.literal(true).optional(),
    source: z.enum(["clipboard", "captured"]),
    target: z.discriminatedUnion("mode", [
      z.strictObject({ mode: z.literal("key"), name: VariableNameSchema }),
      z.strictObject({
        mode: z.literal("address"),
        transport: z.enum(["http", "sse"]).optional(),
        headers: z.record(z.string(), z.string()).optional(),
      }),
    ]),
    connector: z.discriminatedUnion("kind", [
      z.strictObject({ kind: z.literal("add"), account_version, definition }),
      z.strictObject({
        kind: z.literal("add_registry"),
        account_version,
        registry_id: RegistryIdSchema,
        name: z.string().min(1).max(120),
      }),
      z.strictObject({
        kind: z.literal("edit"),
        account_version,
        id: z.uuid(),
        if_version: z.int().positive(),
        definition,
      }),
    ]),
  }),
]);
export type ConnectorClipboardRequest = z.infer<typeof ConnectorClipboardRequestSchema>;

/** The entry that a save stored. */
export const StoredConnectorSchema = z.object({ id: z.uuid() });

export const ConnectorClipboardReplySchema = z.union([z.boolean(), StoredConnectorSchema]);
export type ConnectorClipboardReply = z.infer<typeof ConnectorClipboardReplySchema>;
