interface Left<State> {
  readonly text: string;
  readonly state: State;
}

/** What a person does in a message box goes on in the one that takes its place in the same moment, with the same words. */
export function createHandover<State>() {
  let left: Left<State> | null = null;
  return {
    leave(text: string, state: State): void {
      const own = { text, state };
      left = own;
      setTimeout(() => {
        if (left === own) left = null;
      });
    },
    take: (text: string): State | null =>
      left !== null && left.text !== "" && text.endsWith(left.text) ? left.state : null,
  };
}
