const encoder = new TextEncoder();

/** The length of a text in UTF-8 bytes, as limits on the wire count it. */
export function utf8Length(text: string): number {
  return encoder.encode(text).length;
}

export function allDistinct(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}
