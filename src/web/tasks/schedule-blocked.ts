import type { Coworker } from "@mivo/shared/records/coworker";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { aiAppName } from "../engines/apps/names";
import { engineIneligibility, engineSelection } from "../engines/eligibility";
import type { I18n } from "../i18n/use-i18n";

export type ScheduledCoworker = Pick<Coworker, "name" | "engine">;

interface AiApps {
  readonly harnesses: readonly Harness[];
  /** Null where the person has not chosen; all that are ready count then. */
  readonly selected: readonly string[] | null;
}

/** Why none of the coworker's schedules will run; null where they will. Without `aiApps` nothing can run. */
export function scheduleBlockedText(
  text: I18n["text"],
  { name, engine }: ScheduledCoworker,
  aiApps: AiApps | null,
): string | null {
  if (!aiApps) return text("skills.schedule.runtimeDown");
  const { harnesses, selected: engines } = aiApps;
  const own = engine ?? "";
  const reason = engineIneligibility(own, harnesses, engineSelection({ harnesses, engines }, own));
  if (reason === null) return null;
  // A coworker without an AI app of its own works with any that is ready.
  if (!engine) return text("newChat.noEnabled.body");
  return text("skills.schedule.engineBlocked", {
    agent: name,
    engine: aiAppName(engine),
    // Some reasons are sentences of their own.
    reason: text(reason).replace(/\.$/, ""),
  });
}
