import { z } from "zod";

const MAX_PATHS = 8;
const MAX_SEGMENTS = 12;

/**
 * Where a value failed its declared shape, for a report: names that the shape declares, never a key or a value
 * of the data. Undefined for anything but a validation error, and when no place can be named.
 */
export function schemaPaths(error: unknown, schema: z.core.$ZodType): readonly string[] | undefined {
  if (!(error instanceof z.core.$ZodError)) return undefined;
  const paths = new Set(error.issues.flatMap(issuePaths).map((path) => schemaPathOf(schema, path)));
  paths.delete("");
  return paths.size > 0 ? [...paths].slice(0, MAX_PATHS) : undefined;
}

/** A failed union names the failure of every alternative. */
function issuePaths(issue: z.core.$ZodIssue): PropertyKey[][] {
  if (issue.code !== "invalid_union" || issue.errors.length === 0) return [issue.path];
  return issue.errors.flat().flatMap((inner) => issuePaths(inner).map((path) => [...issue.path, ...path]));
}

/** The path of one issue: declared field names, "#" for a place in a list, "*" for everything else. */
export function schemaPathOf(schema: z.core.$ZodType, path: readonly PropertyKey[]): string {
  let shapes = alternativesOf(schema);
  const segments = path.slice(0, MAX_SEGMENTS).map((key) => {
    const [segment, next] = step(shapes, key);
    shapes = next.flatMap(alternativesOf);
    return segment;
  });
  return segments.join(".");
}

type Definition = z.core.$ZodTypes["_zod"]["def"];

function step(shapes: readonly Definition[], key: PropertyKey): [segment: string, next: z.core.$ZodType[]] {
  if (typeof key === "number") return ["#", elementOf(shapes, key)];
  const fields = shapes.flatMap((shape) =>
    shape.type === "object" && Object.hasOwn(shape.shape, key) ? [shape.shape[String(key)]] : [],
  );
  const declared = fields.filter((field) => field !== undefined);
  if (declared.length > 0) return [isPlainName(String(key)) ? String(key) : "*", declared];
  return ["*", shapes.flatMap((shape) => (shape.type === "record" ? [shape.valueType] : []))];
}

function elementOf(shapes: readonly Definition[], index: number): z.core.$ZodType[] {
  const list = shapes.find((shape) => shape.type === "array" || shape.type === "tuple");
  const element =
    list?.type === "array" ? list.element : list?.type === "tuple" ? list.items[index] : undefined;
  return element === undefined ? [] : [element];
}

/** The shapes that a value may have, without what makes them optional, nullable, defaulted or read-only. */
function alternativesOf(schema: z.core.$ZodType): Definition[] {
  const shape = (schema as z.core.$ZodTypes)._zod.def;
  switch (shape.type) {
    case "optional":
    case "nullable":
    case "nonoptional":
    case "default":
    case "prefault":
    case "readonly":
      return alternativesOf(shape.innerType);
    case "pipe":
      return alternativesOf(shape.in);
    case "union":
      return shape.options.flatMap(alternativesOf);
    default:
      return [shape];
  }
}

/** A long run of hexadecimal digits may be an id, even where a shape declares it. */
function isPlainName(key: string): boolean {
  return key === "coworkerId" || (/^[a-z][a-z0-9_]{0,39}$/.test(key) && !/^[0-9a-f]{8,}$/.test(key));
}
