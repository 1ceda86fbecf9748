import { z } from "zod";

type Shape = z.core.$ZodType;
type Definition = z.core.$ZodTypes["_zod"]["def"];

const definitionOf = (shape: Shape): Definition => (shape as z.core.$ZodTypes)._zod.def;
const accepts = (shape: Shape, value: unknown): boolean => z.safeParse(shape, value).success;
export const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

/**
 * A copy of a JSON value with every text scrubbed, names of fields included, except what its declared shape
 * settles: the names of declared fields, closed sets of texts, and fields marked `secretProtocol`, whose
 * values must reach the other side as they are.
 */
export function scrubJson(
  value: unknown,
  declared: Shape | undefined,
  scrub: (text: string) => string,
): unknown {
  const shape = declared && shapeOf(declared, value);
  if (shape === "keep") return value;
  if (typeof value === "string") return scrub(value);
  if (!isObject(value)) return value;
  if (Array.isArray(value)) {
    const element = shape?.type === "array" ? shape.element : undefined;
    return value.map((member) => scrubJson(member, element, scrub));
  }
  const fields = shape?.type === "object" ? shape.shape : {};
  const record = shape?.type === "record" ? shape : undefined;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) =>
      Object.hasOwn(fields, name)
        ? [name, scrubJson(member, fields[name], scrub)]
        : [scrubJson(name, record?.keyType, scrub), scrubJson(member, record?.valueType, scrub)],
    ),
  );
}

/** The innermost shape that describes this value, or "keep" when the value stays as it is. */
function shapeOf(declared: Shape, value: unknown): Definition | "keep" | undefined {
  if (z.globalRegistry.get(declared)?.secretProtocol) return "keep";
  const shape = definitionOf(declared);
  switch (shape.type) {
    case "literal":
    case "enum":
      return accepts(declared, value) ? "keep" : undefined;
    case "optional":
    case "nullable":
    case "nonoptional":
    case "default":
    case "prefault":
    case "catch":
    case "readonly":
      return shapeOf(shape.innerType, value);
    case "lazy":
      return shapeOf(shape.getter(), value);
    case "pipe":
      return shapeOf(shape.in, value);
    case "union": {
      const discriminator = "discriminator" in shape ? String(shape.discriminator) : undefined;
      const option = shape.options.find((option) => isOptionFor(value, option, discriminator));
      return option && shapeOf(option, value);
    }
    default:
      return shape;
  }
}

/** An object that is told apart by one field belongs to its option even when its other fields do not fit. */
function isOptionFor(value: unknown, option: Shape, discriminator: string | undefined): boolean {
  const shape = definitionOf(option);
  const field =
    discriminator !== undefined && shape.type === "object" ? shape.shape[discriminator] : undefined;
  if (!field || discriminator === undefined || !isObject(value)) return accepts(option, value);
  return accepts(field, Reflect.get(value, discriminator));
}
