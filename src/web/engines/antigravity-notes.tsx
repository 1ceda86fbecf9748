import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { LoadingLine } from "../ui/loading-line";
import { MENU_NOTE_CLASSES, MenuNote } from "../ui/menu-items";
import { START_WAIT_LIMIT_MS, useStartingStage } from "../ui/waits";
import { aiAppName } from "./apps/names";
import { MenuRetry } from "./failed-choices";

interface AntigravityStartingNoteProps {
  /** The models are being asked for once more. */
  readonly busy: boolean;
  readonly onRetry: () => void;
}

/** Says in a menu that Gemini is still starting, before which it does not know its models. */
export function AntigravityStartingNote({ busy, onRetry }: AntigravityStartingNoteProps) {
  const { text } = useI18n();
  const [tries, setTries] = useState(0);
  const { stage } = useStartingStage(START_WAIT_LIMIT_MS, true, tries);
  return (
    <>
      <div className={MENU_NOTE_CLASSES}>
        <LoadingLine role="status">
          {stage === "starting"
            ? text("engines.antigravity.starting")
            : text("engines.discovery.slowStart", { app: aiAppName("antigravity") })}
        </LoadingLine>
      </div>
      {stage === "slow" && (
        <MenuRetry
          busy={busy}
          onRetry={() => {
            setTries(tries + 1);
            onRetry();
          }}
        />
      )}
    </>
  );
}

/** Says in a menu that Gemini did not come to tell its models. */
export function AntigravitySlowNote({ onRetry }: Pick<AntigravityStartingNoteProps, "onRetry">) {
  const { text } = useI18n();
  return (
    <>
      <MenuNote>{text("engines.antigravity.slow")}</MenuNote>
      <MenuRetry busy={false} onRetry={onRetry} />
    </>
  );
}
