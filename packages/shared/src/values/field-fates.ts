import type { AnySchema } from "./any-schema";

export type FieldFate = "refused" | "kept" | "dropped";

/**
 * For tests of contracts: what becomes of a field that nobody declared, in every object inside a valid
 * sample, by the object's path ("" for the sample itself).
 */
export function fieldFates(schema: AnySchema, sample: object): Record<string, FieldFate> {
  const fates: Record<string, FieldFate> = {};
  const visit = (path: readonly string[], value: unknown) => {
    if (typeof value !== "object" || value === null) return;
    if (!Array.isArray(value)) fates[path.join(".")] = fateAt(schema, sample, path);
    for (const [key, inner] of Object.entries(value)) visit([...path, key], inner);
  };
  schema.parse(sample);
  visit([], sample);
  return fates;
}

function fateAt(schema: AnySchema, sample: object, path: readonly string[]): FieldFate {
  const value = structuredClone(sample);
  const object = objectAt(value, path);
  // A map takes any name, with a value like its others.
  Object.assign(object, { undeclared: Object.values(object)[0] ?? 1 });
  const read = schema.safeParse(value);
  if (!read.success) return "refused";
  return "undeclared" in objectAt(read.data, path) ? "kept" : "dropped";
}

const objectAt = (value: unknown, path: readonly string[]): object =>
  path.reduce((inner, key) => (inner as Record<string, unknown>)[key], value) as object;
