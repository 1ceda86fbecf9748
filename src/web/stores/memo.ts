import { sameElements } from "@mivo/shared/values/equality";

/** Computes anew only for other arguments than last. */
export function memoizeLast<Given extends readonly unknown[], Value>(
  compute: (...given: Given) => Value,
): (...given: Given) => Value {
  let last: { readonly given: Given; readonly value: Value } | undefined;
  return (...given) => {
    if (!last || !sameElements(last.given, given)) last = { given, value: compute(...given) };
    return last.value;
  };
}

/** Computes once per object, and remembers it for as long as the object lives. */
export function memoizeByObject<Key extends object, Value>(
  compute: (key: Key) => Value,
): (key: Key) => Value {
  const values = new WeakMap<Key, { readonly value: Value }>();
  return (key) => {
    let known = values.get(key);
    if (!known) {
      known = { value: compute(key) };
      values.set(key, known);
    }
    return known.value;
  };
}
