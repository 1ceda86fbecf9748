/**
 * Tells whether no string occurs twice; an empty list gives true.
 */
export function allDistinct(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}
