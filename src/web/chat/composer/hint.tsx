import type { ReactNode } from "react";
import { isMac } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import type { PhoneUnavailable } from "../../voice/phone-call/availability";
import { useComposerFold } from "./footer-fold";
import { ComposerFooterMeasure } from "./footer-measure";
import type { EnterKeyMode } from "./send-key";

export type ComposerNotice =
  "dictation.mic.listeningFooter" | "dictation.mic.draftHint" | `voice.phone.unavailable.${PhoneUnavailable}`;

interface ComposerHintProps {
  readonly hintId: string;
  readonly enterMode: EnterKeyMode;
  /** What becomes of a message that is sent now. */
  readonly workingHint?: string | undefined;
  /** Otherwise the keys are only read aloud. */
  readonly keyHint: boolean;
  /** What becomes of the message that was sent last. */
  readonly pendingLabel?: string | undefined;
  /** Stands in place of everything else that the line says. */
  readonly notice?: ComposerNotice | undefined;
  /** How freely the coworker acts, and another text whenever that control takes another width. */
  readonly mode?: ReactNode;
  readonly modeKey?: string;
  /** Who answers. */
  readonly aside?: ReactNode;
}

/** The line under a message box. It is there even when empty, so that nothing above it moves. */
export function ComposerHint(props: ComposerHintProps) {
  const { hintId, enterMode, workingHint = "", keyHint, notice, mode, modeKey = "", aside } = props;
  const { text } = useI18n();
  const pendingLabel = props.pendingLabel ?? (notice && text(notice));
  const keys = text(`composer.hint.${enterMode}`, { modifier: isMac() ? "Cmd" : "Ctrl" });
  const gap = workingHint && " · ";
  const shown = pendingLabel ?? (keyHint ? keys + gap + workingHint : workingHint);
  return (
    <ComposerFooterMeasure measureKey={[Boolean(mode), modeKey, Boolean(aside), shown].join(":")}>
      <FoldingHint shown={shown} wraps={notice !== undefined && !mode && !aside}>
        <span role="status">{pendingLabel}</span>
        <span id={hintId} className={pendingLabel ? "sr-only" : undefined}>
          <span className={keyHint ? undefined : "sr-only"}>{keys + gap}</span>
          {workingHint}
        </span>
      </FoldingHint>
      {mode && (
        <div data-footer-item="mode" className="ml-auto flex shrink-0">
          {mode}
        </div>
      )}
      {aside && <FoldingChip alone={!mode}>{aside}</FoldingChip>}
    </ComposerFooterMeasure>
  );
}

const HINT_LOOKS = { full: "shrink-0", truncated: "min-w-0", hidden: "sr-only" } as const;

interface FoldingHintProps {
  readonly shown: string;
  /** It has the room to itself, and has to be read. */
  readonly wraps: boolean;
  readonly children: ReactNode;
}

function FoldingHint({ shown, wraps, children }: FoldingHintProps) {
  const { hint } = useComposerFold();
  const look = wraps ? "text-pretty" : `truncate ${HINT_LOOKS[shown === "" ? "hidden" : hint]}`;
  return (
    <div
      data-footer-item="hint"
      title={hint === "truncated" && !wraps ? shown : undefined}
      className={`text-secondary ${look}`}
    >
      {children}
    </div>
  );
}

function FoldingChip({ alone, children }: { readonly alone: boolean; readonly children: ReactNode }) {
  const { chip } = useComposerFold();
  const look = `${alone ? "ml-auto" : ""} ${chip === "truncated" ? "min-w-0" : "shrink-0"}`;
  return (
    <div data-footer-item="chip" className={`flex ${look}`}>
      {children}
    </div>
  );
}
