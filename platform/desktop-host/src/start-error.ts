/** A start that cannot go on for a reason that the person can mend: told in one line, without a stack. */
export class StartError extends Error {
  override readonly name = "StartError";
  /** What whoever sees no error output is told first, in their own language. */
  readonly onScreen: "noBrowser" | "noWindow" | null;

  constructor(message: string, onScreen: StartError["onScreen"] = null) {
    super(message);
    this.onScreen = onScreen;
  }
}
