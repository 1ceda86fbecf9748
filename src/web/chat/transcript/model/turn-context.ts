import type { SessionPlace } from "./file-roles";
import type { PermissionRecord, TranscriptInput, TranscriptItem } from "./model";
import { createKeeper, createRemember } from "./remember";
import type { RequestResolution } from "./turns";

/** What the turns of one session have in common. */
export interface TurnContext {
  readonly input: TranscriptInput;
  readonly place: SessionPlace | null;
  readonly resolutions: ReadonlyMap<string, RequestResolution>;
  /** What the keys of all items begin with. */
  readonly keyPrefix: string;
  readonly memory: TurnMemory;
}

type TurnMemory = ReturnType<typeof createTurnMemory>;

export const createTurnMemory = () => ({
  // How these are told, by their events: nobody finds the words for one twice.
  calls: createRemember(),
  requests: createRemember(),
  questions: createRemember(),
  // What says the same stays the same object.
  items: createKeeper<TranscriptItem>(),
  permissions: createKeeper<PermissionRecord>(),
});
