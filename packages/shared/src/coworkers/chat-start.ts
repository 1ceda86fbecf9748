import type { Coworker } from "../records/coworker";
import type { HardLimit } from "../records/hard-limit";
import { limitsAsTold, limitsTextOrNone } from "../records/limits-told";
import type { Thread } from "../records/thread";
import { assembleInstructions, type InstructionFacts, type StartPlace } from "./instructions/assemble";
import { ownPaths } from "./own-files";

// What holds for a coworker's chat as it starts: where it works, what it may write to, and what it is told.

/** What is the coworker's own at the moment of the start. */
export interface OwnFacts {
  readonly coworker: {
    readonly id: string;
    readonly value: Pick<Coworker, "name" | "instructions" | "personal_group_id">;
  };
  /** The texts of `TOLD_FILES`; "" for one that is not there. */
  readonly files: readonly string[];
  readonly folder: string;
  readonly skillFolders: readonly string[];
  /** The limits that bind it where it will work, in telling order. */
  readonly limits: readonly { readonly id: string; readonly value: HardLimit }[];
  /** What files say of those that are in words only. */
  readonly standards: readonly string[];
}

export interface StartFacts extends OwnFacts, Pick<InstructionFacts, "tasks" | "person" | "briefing"> {
  readonly place: StartPlace;
  /** The person talks with it about a change of itself. */
  readonly isChange?: boolean;
}

/** How the coworker's session works, and what it is told. */
export function chatTerms(facts: StartFacts) {
  const { coworker, folder, skillFolders, limits, standards, place, isChange } = facts;
  const projectId = place.kind === "thread" ? place.project.id : place.projectId;
  const limitsText = limitsAsTold(limits, standards, projectId, isChange);
  const groupId = groupOf(place, coworker.value.personal_group_id);
  return {
    cwd: place.kind === "thread" ? place.project.value.folder : place.folder,
    ...(groupId !== undefined && { group_id: groupId }),
    ...ownPaths(folder, limits),
    skill_dirs: skillFolders,
    instructions: assembleInstructions({ ...facts, limits: limitsText }),
    limit_context: limitsTextOrNone(limitsText),
  };
}

/** A new thread gets a group of its own, and so does a coworker with its first chat outside projects. */
function groupOf(place: StartPlace, personalGroup: string | undefined): Thread["group_id"] | undefined {
  if (place.kind === "thread") return place.thread?.group_id;
  return place.projectId === null ? personalGroup : undefined;
}
