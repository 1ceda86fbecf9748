import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";

interface StopButtonProps {
  readonly agent: string;
  readonly onStop: () => void;
  /** It has been pressed. */
  readonly disabled?: boolean;
  /** Nothing beside it says whose work it stops. */
  readonly isNamed?: boolean;
}

export function StopButton({ agent, onStop, disabled, isNamed }: StopButtonProps) {
  const { text } = useI18n();
  return (
    <Button
      variant="secondary"
      size="sm"
      track="chat.progress.stop"
      label={text("chat.composer.stop", { agent })}
      title={text("chat.steering.stop", { agent })}
      disabled={disabled}
      onClick={onStop}
    >
      {isNamed ? text("chat.composer.stop", { agent }) : text("chat.progress.stop")}
    </Button>
  );
}
