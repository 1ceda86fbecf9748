import { useI18n } from "../../i18n/use-i18n";
import { isMac } from "../../ui/platform";
import type { EnterKeyMode } from "./send-key";

interface ComposerHintProps {
  readonly hintId: string;
  readonly enterMode: EnterKeyMode;
  /** What becomes of a message that is sent now. */
  readonly workingHint?: string | undefined;
  /** Otherwise the keys are only read aloud. */
  readonly keyHint: boolean;
}

/** The line under a message box. */
export function ComposerHint({ hintId, enterMode, workingHint, keyHint }: ComposerHintProps) {
  const { text } = useI18n();
  const keys = text(`composer.hint.${enterMode}`, { modifier: isMac() ? "Cmd" : "Ctrl" });
  const keyText = workingHint ? `${keys} · ` : keys;
  return (
    <p
      id={hintId}
      title={workingHint}
      className={
        keyHint || workingHint ? "min-w-0 truncate px-space-14 text-caption text-secondary" : "sr-only"
      }
    >
      <span className={keyHint ? undefined : "sr-only"}>{keyText}</span>
      {workingHint}
    </p>
  );
}
