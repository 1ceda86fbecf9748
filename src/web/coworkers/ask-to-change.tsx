import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { changeHash } from "../router/hashes";
import { navigate } from "../router/router";
import { useCoworkers, useFirstRun, useProjects } from "../stores/records";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { pickCoworker } from "./pick";

/** Who is asked for a change: the coworker whose matter it is, or else who leads the project. */
export function useCoworkerToAsk(
  coworkerId: string | undefined,
  projectId?: string | null,
): string | undefined {
  const { first_coworker_id: firstId = null } = useFirstRun();
  const leadId = useProjects().find(({ id }) => id === projectId)?.value.lead_coworker_id;
  const coworkers = useCoworkers();
  const named = [coworkerId, leadId].find((id) => coworkers.some((coworker) => coworker.id === id));
  return named ?? pickCoworker(coworkers, firstId)?.id;
}

interface AskToChangeButtonProps {
  /** Whom the person asks; otherwise who leads the project. */
  readonly coworkerId?: string;
  readonly projectId?: string;
  /** What the person wants changed, as far as that is known. */
  readonly context?: ChangeContext;
  readonly size?: "sm";
}

/** Leads to a chat in which a coworker changes what the person tells it to. */
export function AskToChangeButton({ coworkerId, projectId, context, size }: AskToChangeButtonProps) {
  const { text } = useI18n();
  const asked = useCoworkerToAsk(coworkerId, projectId);
  if (featureOff("coworkerFolders")) return null;
  return (
    <Button
      variant="secondary"
      {...(size && { size })}
      track="common.askToChange"
      disabled={asked === undefined}
      onClick={() => asked !== undefined && navigate(changeHash(asked, context))}
    >
      <Icon name="message" />
      {text("common.askToChange")}
    </Button>
  );
}
