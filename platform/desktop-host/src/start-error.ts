/** A start that cannot go on for a reason that the person can mend: told in one line, without a stack. */
export class StartError extends Error {
  override readonly name = "StartError";
}
