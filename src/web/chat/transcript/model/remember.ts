import { sameElements, structurallyEqual } from "@mivo/shared/values/equality";

/** Gives the value made for `key` before, for as long as the parts it is made of stay the same. */
export type Remember = <Value>(key: object, parts: readonly unknown[], make: () => Value) => Value;

/** One for each kind of value. */
export function createRemember(): Remember {
  const known = new WeakMap<object, { readonly parts: readonly unknown[]; readonly value: unknown }>();
  return <Value>(key: object, parts: readonly unknown[], make: () => Value): Value => {
    const earlier = known.get(key);
    if (earlier && sameElements(earlier.parts, parts)) return earlier.value as Value;
    const value = make();
    known.set(key, { parts, value });
    return value;
  };
}

/** The earlier list while the new one holds the very same elements. */
export const keepList = <Element>(
  earlier: readonly Element[] | undefined,
  next: readonly Element[],
): readonly Element[] => (earlier && sameElements(earlier, next) ? earlier : next);

/** The earlier value while the new one holds the same data. */
export const keepEqual = <Value>(earlier: Value | undefined, next: Value): Value =>
  earlier !== undefined && structurallyEqual(earlier, next) ? earlier : next;

/** The same for many values, each by its key. */
export function createKeeper<Value>() {
  const known = new Map<string, Value>();
  return <Kept extends Value>(key: string, next: Kept): Kept => {
    const kept = keepEqual(known.get(key) as Kept | undefined, next);
    known.set(key, kept);
    return kept;
  };
}

/** The same for each field by itself: of what changed, the fields that did not stay the same objects. */
export function keepFields<Value extends object>(earlier: Value | undefined, next: Value): Value {
  if (!earlier) return next;
  const kept = { ...next };
  for (const name of Object.keys(kept) as (keyof Value)[]) kept[name] = keepEqual(earlier[name], kept[name]);
  const isSame =
    Object.keys(earlier).length === Object.keys(kept).length &&
    (Object.keys(kept) as (keyof Value)[]).every((name) => Object.is(kept[name], earlier[name]));
  return isSame ? earlier : kept;
}
