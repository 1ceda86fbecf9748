import type { SessionPlace } from "./file-roles";
import type { TranscriptInput } from "./model";
import { createRemember, type Remember } from "./remember";
import type { RequestResolution } from "./turns";

/** What the turns of one session have in common. */
export interface TurnContext {
  readonly input: TranscriptInput;
  readonly place: SessionPlace | null;
  /** Behind these events something else stands than the coworker's text. */
  readonly breaks: ReadonlySet<number>;
  readonly resolutions: ReadonlyMap<string, RequestResolution>;
  readonly memory: TurnMemory;
}

/** Keeps items the same objects while what they tell stays the same. */
type TurnMemory = Readonly<
  Record<
    "readers" | "calls" | "steps" | "asks" | "permissions" | "pending" | "helpers" | "texts" | "items",
    Remember
  >
>;

export const createTurnMemory = (): TurnMemory => ({
  readers: createRemember(),
  calls: createRemember(),
  steps: createRemember(),
  asks: createRemember(),
  permissions: createRemember(),
  pending: createRemember(),
  helpers: createRemember(),
  texts: createRemember(),
  items: createRemember(),
});
