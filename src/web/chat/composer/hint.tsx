import { isMac } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import type { EnterKeyMode } from "./send-key";

interface ComposerHintProps {
  readonly hintId: string;
  readonly enterMode: EnterKeyMode;
  /** What becomes of a message that is sent now. */
  readonly workingHint?: string | undefined;
  /** Otherwise the keys are only read aloud. */
  readonly keyHint: boolean;
  /** What becomes of the message that was sent last. */
  readonly pendingLabel?: string | undefined;
}

/** The line under a message box. It is there even when empty, so that nothing above it moves. */
export function ComposerHint({ hintId, enterMode, workingHint, keyHint, pendingLabel }: ComposerHintProps) {
  const { text } = useI18n();
  const keys = text(`composer.hint.${enterMode}`, { modifier: isMac() ? "Cmd" : "Ctrl" });
  return (
    <div className="min-h-[1lh] min-w-0 truncate px-space-14 text-caption text-secondary">
      <p role="status" className="inline">
        {pendingLabel}
      </p>
      <span id={hintId} title={workingHint} className={pendingLabel ? "sr-only" : undefined}>
        <span className={keyHint ? undefined : "sr-only"}>{workingHint ? `${keys} · ` : keys}</span>
        {workingHint}
      </span>
    </div>
  );
}
