import { z } from "zod";

/** The most UTF-8 bytes that the compact JSON text of one record value may take. */
export const MAX_RECORD_BYTES = 256 * 1024;

/** The id of a record, held inside another record's value. */
export const IdSchema = z.string().min(1);

/** One half of a record's owner; null while nobody owns it. */
export const OrgSchema = z.string().min(1).nullable();

/** A text that a person or a coworker wrote, without the white space around it. */
export const TrimmedTextSchema = z.string().trim().min(1);

/** A path from "/", from a drive letter or of a network share. */
export const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\)/;

type JsonObject = Readonly<Record<string, unknown>>;

function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** A value of version 0, which had no owner, in the current envelope. */
export function migrateLegacy({ version: _, ...fields }: JsonObject): JsonObject {
  return { version: 1, organization_id: null, user_id: null, ...fields };
}

function liftLegacy(value: JsonObject): JsonObject {
  const isLegacy = value.version === 0 && !("organization_id" in value) && !("user_id" in value);
  return isLegacy ? migrateLegacy(value) : value;
}

function withoutMembers(value: JsonObject, names: readonly string[]): JsonObject {
  if (!names.some((name) => name in value)) return value;
  return Object.fromEntries(Object.entries(value).filter(([name]) => !names.includes(name)));
}

/**
 * A strict record value: the envelope and the collection's own fields. Values of version 0 are lifted. What only earlier
 * versions stored, the `retired` members, is dropped; no field can have such a name, or its values would go with it.
 */
export function recordSchema<Fields extends z.ZodRawShape, Retired extends string = never>(
  fields: Fields,
  retired: readonly (Retired extends keyof Fields ? never : Retired)[] = [],
) {
  return z.preprocess(
    (value) => (isJsonObject(value) ? liftLegacy(withoutMembers(value, retired)) : value),
    z.strictObject({
      version: z.literal(1),
      organization_id: OrgSchema,
      user_id: OrgSchema,
      ...fields,
    }),
  );
}
