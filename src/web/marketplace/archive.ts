const PIECE = 0x8000;

/** Standard Base64. */
export function base64OfBytes(bytes: Uint8Array): string {
  let binary = "";
  // A call takes only so many arguments.
  for (let start = 0; start < bytes.length; start += PIECE)
    binary += String.fromCharCode(...bytes.subarray(start, start + PIECE));
  return btoa(binary);
}
