/** The failure, its cause, that one's cause, and so on. */
export function causeChain(failure: unknown): readonly object[] {
  const chain: object[] = [];
  let next = failure;
  while (typeof next === "object" && next !== null && !chain.includes(next)) {
    chain.push(next);
    next = "cause" in next ? next.cause : undefined;
  }
  return chain;
}
