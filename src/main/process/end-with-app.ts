const left = new Set<() => void>();

process.on("exit", () => {
  for (const end of left) end();
});

/**
 * Ends by force whatever would stay behind when Mivo itself ends. `end` may not fail nor wait. Call what this
 * returns as soon as nothing is left to end.
 */
export function endWithApp(end: () => void): () => void {
  left.add(end);
  return () => void left.delete(end);
}
