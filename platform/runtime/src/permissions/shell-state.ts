import { eitherOf, type Held } from "./variables";

/** In which folders a shell may be, and what its variables may hold then. Without a folder it never comes to that. */
export interface State {
  readonly folders: readonly string[];
  readonly held: Held;
}
export const NEVER: State = { folders: [], held: new Map() };

/** How it is where a command has succeeded, and where it has failed. */
export interface After {
  readonly done: State;
  readonly failed: State;
}

export function both(...states: readonly State[]): State {
  const [first = NEVER, ...others] = states.filter(({ folders }) => folders.length > 0);
  return others.reduce(
    (one, other) => ({
      folders: [...new Set([...one.folders, ...other.folders])],
      held: eitherOf(one.held, other.held),
    }),
    first,
  );
}
export const after = (state: State): After => ({ done: state, failed: state });
export const anyway = ({ done, failed }: After): State => both(done, failed);
/** Of two states of which the other holds all that is in the first. */
export const isSame = (one: State, other: State): boolean =>
  one.folders.length === other.folders.length &&
  [...other.held].every(([name, texts]) => texts.length === one.held.get(name)?.length);
