import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { changeHash } from "../router/hashes";
import { navigate } from "../router/router";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";

interface AskToChangeButtonProps {
  readonly coworkerId: string;
  /** What the person is looking at. */
  readonly context?: ChangeContext;
}

/** Opens a chat in which the coworker changes what is written of its work. */
export function AskToChangeButton({ coworkerId, context }: AskToChangeButtonProps) {
  const { text } = useI18n();
  if (featureOff("coworkerFolders")) return null;
  return (
    <Button
      variant="secondary"
      track="common.askToChange"
      onClick={() => navigate(changeHash(coworkerId, context))}
    >
      <Icon name="message" />
      {text("common.askToChange")}
    </Button>
  );
}
