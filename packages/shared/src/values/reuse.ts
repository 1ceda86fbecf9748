import { isPlainObject } from "./equality";

/**
 * The next value, in which every part that says what it said before is the same object as before; so whoever draws the
 * parts draws only what changed. Items of a list are told by their `id`, where they have one. What holds nothing of
 * before is the next value itself: whoever keeps that has what they will be compared with.
 */
export function reuseUnchanged<T>(previous: unknown, next: T): T {
  if (Object.is(previous, next)) return next;
  if (Array.isArray(previous) && Array.isArray(next)) return reuseList(previous, next) as T;
  if (!isPlainObject(previous) || !isPlainObject(next)) return next;
  const entries = Object.entries(next).map(([key, value]) => [key, reuseUnchanged(previous[key], value)]);
  const isSame =
    entries.length === Object.keys(previous).length &&
    entries.every(
      ([key, value]) => Object.hasOwn(previous, key as string) && previous[key as string] === value,
    );
  if (isSame) return previous as T;
  const isNew = entries.every(([key, value]) => next[key as string] === value);
  return isNew ? next : (Object.fromEntries(entries) as T);
}

function reuseList(previous: readonly unknown[], next: readonly unknown[]): readonly unknown[] {
  let byId: ReadonlyMap<unknown, unknown> | null = null;
  const earlier = (item: unknown, index: number) => {
    const there = previous[index];
    const id = idOf(item);
    // Most items stay where they are.
    if (id === undefined || idOf(there) === id) return there;
    byId ??= new Map(previous.map((known) => [idOf(known), known]));
    return byId.get(id);
  };
  let isSame = previous.length === next.length;
  let isNew = true;
  const items = next.map((item, index) => {
    const there = previous[index];
    if (item === there) return item;
    const reused = reuseUnchanged(earlier(item, index), item);
    if (reused !== there) isSame = false;
    if (reused !== item) isNew = false;
    return reused;
  });
  if (isSame) return previous;
  return isNew ? next : items;
}

const idOf = (item: unknown): unknown =>
  typeof item === "object" && item !== null && "id" in item ? item.id : undefined;
