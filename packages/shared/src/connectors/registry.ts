import { z } from "zod";
import { connectorAddressTemplate } from "./address";

// The catalog of ready-made connectors. All objects here are strict.

/** The longest search text, in characters. */
export const CONNECTOR_REGISTRY_QUERY_LIMIT = 200;

// From these API levels of the Runtime on, the page browses the catalog, has a hosted address checked for
// a sign-in before it is added, adds an entry by its id, and sees local packages.
export const CONNECTOR_REGISTRY_MIN_API = 126;
export const CONNECTOR_PREPARE_MIN_API = 131;
export const CONNECTOR_REGISTRY_ID_MIN_API = 131;
export const CONNECTOR_LOCAL_REGISTRY_MIN_API = 132;

/** A header value with {key} in place of the person's key, after a scheme word or alone. */
export const REGISTRY_HEADER_TEMPLATE = /^(?:(?:Bearer|Basic|Token|API-?Key)[ \t]+)?\{key\}$/i;

/** A placeholder in an address template. */
export const ADDRESS_TEMPLATE_VARIABLE = /\{([a-z_][a-z0-9_-]*)\}/gi;

export const RegistryIdSchema = z.string().min(1).max(256);

const PackageRegistry = z.enum(["npm", "pypi"]);
const PackageName = z
  .string()
  .max(214)
  .regex(/^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/i);
const PackageVersion = z
  .string()
  .max(128)
  .regex(/^\d[0-9a-z.+!_-]*$/i);

export const RegistryPackageSchema = z.strictObject({
  registry: PackageRegistry,
  package: PackageName,
  version: PackageVersion,
});

export const RegistryPackageSelectionSchema = RegistryPackageSchema.partial({ version: true });
export type RegistryPackageSelection = z.infer<typeof RegistryPackageSelectionSchema>;

/** What programs take for the name of a variable. */
export const VariableNameSchema = z.string().regex(/^[A-Za-z_][A-Za-z0-9_]*$/);

/** A package that the Runtime downloads and runs on this computer. */
export const LocalRegistryTransport = RegistryPackageSelectionSchema.extend({
  type: z.literal("stdio"),
  /** The environment variable that receives the person's key. */
  key: z.strictObject({ name: VariableNameSchema, description: z.string().optional() }).optional(),
});
export type LocalRegistryTransport = z.infer<typeof LocalRegistryTransport>;

/** A header value that anyone may see: what HTTP allows there, without placeholders. */
export const RegistryPublicHeaderValue = z
  .string()
  .max(4096)
  .regex(/^[\t -~\u0080-\u00ff]*$/)
  .refine((value) => !connectorAddressTemplate(value));

/** A server on the web. */
export const HostedTransport = z.strictObject({
  type: z.enum(["http", "sse"]),
  /** null when the address is the person's own. */
  url: z.string().nullable(),
  needs_address: z.boolean(),
  address_instructions: z.string().optional(),
  address_template: z
    .strictObject({
      url: z.string().max(4096),
      variables: z.array(z.strictObject({ name: z.string(), description: z.string().optional() })),
    })
    .optional(),
  headers: z.array(
    z.strictObject({
      name: z.string(),
      secret: z.boolean(),
      required: z.boolean(),
      description: z.string().optional(),
      scheme: z.enum(["Bearer", "Basic", "Token"]).optional(),
      value_template: z.string().regex(REGISTRY_HEADER_TEMPLATE).optional(),
      default_value: RegistryPublicHeaderValue.optional(),
    }),
  ),
});
export type HostedTransport = z.infer<typeof HostedTransport>;

/** A picture as a data address, so that showing it asks no other host. */
const Avatar = z.string().startsWith("data:image/").nullable();

export const RegistryEntrySchema = z.strictObject({
  id: RegistryIdSchema,
  name: z.string(),
  description: z.string(),
  publisher: z.strictObject({ kind: z.enum(["brand", "domain", "github"]), name: z.string() }),
  avatar: Avatar,
  needs_key: z.boolean(),
  transport: z.discriminatedUnion("type", [HostedTransport, LocalRegistryTransport]),
});
export type RegistryEntry = z.infer<typeof RegistryEntrySchema>;

export const RegistryPageSchema = z.strictObject({
  entries: z.array(RegistryEntrySchema),
  next_cursor: z.string().nullable(),
});
export type RegistryPage = z.infer<typeof RegistryPageSchema>;

export const RegistryAvatarSchema = z.strictObject({ avatar: Avatar });

export const ConnectorAuthorizationSchema = z.strictObject({
  authorization: z.enum(["required", "public", "unknown"]),
});
export type ConnectorAuthorization = z.infer<typeof ConnectorAuthorizationSchema>;
