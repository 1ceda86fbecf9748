/** Remembers the last value, and gives it again for as long as every key stays the same. */
export function memoizeLast<Value>(): (keys: readonly unknown[], compute: () => Value) => Value {
  let last: { readonly keys: readonly unknown[]; readonly value: Value } | undefined;
  return (keys, compute) => {
    if (last?.keys.length !== keys.length || !keys.every((key, index) => Object.is(key, last?.keys[index])))
      last = { keys, value: compute() };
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
