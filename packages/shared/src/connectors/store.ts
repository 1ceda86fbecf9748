import { z } from "zod";
import { EngineIdSchema } from "../records/product-fields";
import { DigestSchema } from "../values/digest";
import { readableList } from "../values/readable-list";
import { RegistryIdSchema, RegistryPackageSelectionSchema, VariableNameSchema } from "./registry";
import { RegistrySetupStatusSchema } from "./setup";

// What the application asks of the Runtime's connectors (`runtime_admin` with the action "connector_store"), and
// what it answers. Requests are strict, answers are read tolerantly. A secret goes in with `keys` or as an address
// and never comes out again.

const ConnectorIdSchema = z.uuid();
const VersionSchema = z.int().positive();
const TextsByNameSchema = z.record(z.string(), z.string());

const webTransport = {
  url: z.string(),
  /** The address is kept as a secret; `url` then shows only its site. */
  private_address: z.literal(true).optional(),
  headers: TextsByNameSchema.optional(),
};

/** How a connector is reached. A value may name a saved key, as in "Bearer ${API_KEY}". */
export const ConnectorTransportSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("stdio"),
    command: z.string(),
    args: z.array(z.string()).optional(),
    env: TextsByNameSchema.optional(),
  }),
  z.object({ type: z.literal("http"), ...webTransport }),
  z.object({ type: z.literal("sse"), ...webTransport }),
]);
export type ConnectorTransport = z.infer<typeof ConnectorTransportSchema>;

export const ConnectorDefinitionSchema = z.object({
  name: z.string(),
  description: z.string().optional(),
  /** Whether the server wants a sign-in; absent while nobody knows. */
  sign_in: z.boolean().optional(),
  /** The entry of the catalog that it was added from. */
  registry_id: RegistryIdSchema.optional(),
  registry_package: RegistryPackageSelectionSchema.optional(),
  transport: ConnectorTransportSchema,
});
export type ConnectorDefinition = z.infer<typeof ConnectorDefinitionSchema>;

export const ConnectorEntrySchema = z.object({
  id: ConnectorIdSchema,
  version: VersionSchema,
  definition: ConnectorDefinitionSchema,
});
export type ConnectorEntry = z.infer<typeof ConnectorEntrySchema>;

export const ConnectorEntryReplySchema = z.object({ entry: ConnectorEntrySchema });

export const ConnectorPageSchema = z.object({
  entries: z.array(ConnectorEntrySchema),
  /** Where the next page begins; null on the last one. */
  next_after: ConnectorIdSchema.nullable(),
});
export type ConnectorPage = z.infer<typeof ConnectorPageSchema>;

export const ConnectorBuiltInSchema = z.object({
  id: ConnectorIdSchema,
  key: z.enum(["cua-driver", "claude-in-chrome"]),
  built_in: z.literal(true),
  off_by_default: z.literal(true).optional(),
});
export type ConnectorBuiltIn = z.infer<typeof ConnectorBuiltInSchema>;

export const ConnectorListSchema = ConnectorPageSchema.extend({
  built_ins: readableList(ConnectorBuiltInSchema).default([]),
});

export const ConnectorKeysSchema = z.object({
  /** Rises when another account is selected; every write names it. */
  account_version: VersionSchema,
  /** Whether each key that the connector needs is saved. */
  keys: z.record(z.string(), z.boolean()).optional(),
  /** False: the private address is not saved any more. */
  address_set: z.boolean().optional(),
  /** The AI app whose organization refuses the connector. */
  policy_refusal: EngineIdSchema.optional(),
});
export type ConnectorKeys = z.infer<typeof ConnectorKeysSchema>;

export const ConnectorDeliverySchema = z.object({
  state: z.enum(["active", "next_chat", "next_message", "off"]),
  reason: z.string().optional(),
});
export type ConnectorDelivery = z.infer<typeof ConnectorDeliverySchema>;

export const ConnectorDeletedSchema = z.object({ deleted: z.literal(true) });

/** Where connectors are switched on or off. */
const ConnectorScopeSchema = z.strictObject({
  kind: z.enum(["coworker", "project", "chat"]),
  id: z.string().min(1).max(256),
});
export type ConnectorScope = z.infer<typeof ConnectorScopeSchema>;

/** One text for a scope, to find it by. */
export const connectorScopeKey = ({ kind, id }: ConnectorScope): string => `${kind}:${id}`;

export const ConnectorToggleSchema = z.object({
  version: z.int().nonnegative(),
  enabled: z.array(ConnectorIdSchema).optional(),
  off: z.array(ConnectorIdSchema).optional(),
});
export type ConnectorToggle = z.infer<typeof ConnectorToggleSchema>;

/** Whether a place turns the connector off. A place that says nothing turns none off. */
export function isConnectorOff(toggle: ConnectorToggle | null | undefined, id: string): boolean {
  if (!toggle?.enabled) return false;
  return toggle.off ? toggle.off.includes(id) : !toggle.enabled.includes(id);
}

const FoundConnectorSchema = z.object({
  id: DigestSchema,
  sources: z.array(z.object({ app: EngineIdSchema, project: z.string().optional() })).nonempty(),
  definition: ConnectorDefinitionSchema,
  /** Keys that were written into the command; they are left out and have to be added again. */
  flagged_keys: z.array(z.string()),
  sign_in: z.boolean(),
  sign_in_unknown: z.literal(true).optional(),
  /** Settings of the AI app's entry that are not taken over. */
  ignored: z.array(z.enum(["cwd", "timeout", "default"])).optional(),
});
export type FoundConnector = z.infer<typeof FoundConnectorSchema>;

export const FoundConnectorsSchema = z.object({ found: z.array(FoundConnectorSchema) });

export const ConnectorImportResultSchema = z.object({
  results: z.array(
    z.object({ id: DigestSchema, status: z.enum(["imported", "exists", "missing", "failed"]) }),
  ),
});
export type ConnectorImportResult = z.infer<typeof ConnectorImportResultSchema>;

/** The state of a local package's preparation; null for a connector that needs none. */
const ConnectorSetupReplySchema = z.object({ setup: RegistrySetupStatusSchema.nullable() });

const account_version = VersionSchema;
const id = ConnectorIdSchema;
const if_version = VersionSchema;
/** Values by the names under which a definition refers to them. */
const keys = z.record(VariableNameSchema, z.string().min(1)).optional();

/** The most found connectors that one request brings in. */
export const FOUND_IMPORT_BATCH = 256;

/** The most chats that one request asks about. */
export const CONNECTOR_CHATS_BATCH = 500;

export const ConnectorStoreRequestSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("list"), after: id.optional() }),
  z.strictObject({ kind: z.literal("get"), id }),
  z.strictObject({ kind: z.literal("status"), id: id.optional() }),
  z.strictObject({ kind: z.literal("found") }),
  z.strictObject({
    kind: z.literal("import"),
    account_version,
    ids: z.array(DigestSchema).max(FOUND_IMPORT_BATCH),
    confirm: z.array(DigestSchema),
  }),
  z.strictObject({
    kind: z.literal("add"),
    account_version,
    definition: ConnectorDefinitionSchema,
    keys,
  }),
  z.strictObject({
    kind: z.literal("add_registry"),
    account_version,
    registry_id: RegistryIdSchema,
    name: z.string().min(1).max(120),
    keys,
  }),
  z.strictObject({
    kind: z.literal("edit"),
    account_version,
    id,
    if_version,
    definition: ConnectorDefinitionSchema,
    keys,
  }),
  z.strictObject({ kind: z.literal("remove"), account_version, id, if_version }),
  z.strictObject({ kind: z.literal("list_scope"), scope: ConnectorScopeSchema }),
  z.strictObject({ kind: z.literal("list_scopes") }),
  z.strictObject({
    kind: z.literal("set_scope"),
    account_version,
    connector_id: id,
    scope: ConnectorScopeSchema,
    if_version: z.int().nonnegative(),
    enabled: z.boolean(),
  }),
  z.strictObject({ kind: z.literal("delivery_status"), chat_id: z.string().min(1), connector_id: id }),
  z.strictObject({
    kind: z.literal("list_deliveries"),
    chat_ids: z.array(z.string().min(1)).max(CONNECTOR_CHATS_BATCH),
    connector_id: id,
  }),
  z.strictObject({ kind: z.literal("setup_status"), id }),
  z.strictObject({ kind: z.literal("retry_setup"), account_version, id }),
]);
export type ConnectorStoreRequest = z.infer<typeof ConnectorStoreRequestSchema>;

/** What each kind of request is answered with. */
export const CONNECTOR_STORE_REPLIES = {
  list: ConnectorListSchema,
  get: ConnectorEntryReplySchema,
  status: ConnectorKeysSchema,
  found: FoundConnectorsSchema,
  import: ConnectorImportResultSchema,
  add: ConnectorEntryReplySchema,
  add_registry: ConnectorEntryReplySchema,
  edit: ConnectorEntryReplySchema,
  remove: ConnectorDeletedSchema,
  list_scope: ConnectorToggleSchema,
  /** By `connectorScopeKey` the places of which something was said, however many there are; `others` holds for the rest. */
  list_scopes: z.object({
    told: z.record(z.string(), ConnectorToggleSchema),
    others: ConnectorToggleSchema,
  }),
  set_scope: ConnectorToggleSchema,
  delivery_status: ConnectorDeliverySchema,
  /** In the order of the request. */
  list_deliveries: z.object({ deliveries: z.array(ConnectorDeliverySchema) }),
  setup_status: ConnectorSetupReplySchema,
  retry_setup: ConnectorSetupReplySchema,
} as const satisfies Record<ConnectorStoreRequest["kind"], z.ZodType>;
type StoreReplies = typeof CONNECTOR_STORE_REPLIES;
export type ConnectorStoreReply<Kind extends keyof StoreReplies> = z.infer<StoreReplies[Kind]>;

// Signing in to a connector's service (`runtime_admin` with the action "connector_sign_in")

export const ConnectorSignInStateSchema = z.discriminatedUnion("state", [
  /** The person is signing in, at the address that a start gives. */
  z.strictObject({ state: z.literal("pending"), authorization_url: z.url().optional() }),
  z.strictObject({ state: z.literal("signed_in") }),
  z.strictObject({ state: z.literal("signed_out") }),
  z.strictObject({ state: z.literal("expired") }),
]);
export type ConnectorSignInState = z.infer<typeof ConnectorSignInStateSchema>;

/** The scheme of the links that lead back to the application, by its release channel. */
export const ConnectorReturnSchemeSchema = z.enum(["mivo", "mivo-alpha", "mivo-beta"]);

export const ConnectorSignInRequestSchema = z.strictObject({
  id,
  account_version,
  kind: z.enum(["start", "status", "cancel", "sign_out"]),
  /** Goes with a start: the browser then leads back to the application by itself. */
  app: ConnectorReturnSchemeSchema.optional(),
});
export type ConnectorSignInRequest = z.infer<typeof ConnectorSignInRequestSchema>;
