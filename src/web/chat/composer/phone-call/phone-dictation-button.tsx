import { useId } from "react";
import { COMPOSER_BUTTON } from "../../../dictation/mic-controls";
import { useI18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import type { PhoneCall } from "./use-phone-call";

interface PhoneDictationButtonProps {
  readonly phone: PhoneCall;
  readonly disabled: boolean;
}

/** Lets the person speak into the draft; where that cannot be done now, it says why. */
export function PhoneDictationButton({
  phone: { controls, reason: reasonFor },
  disabled,
}: PhoneDictationButtonProps) {
  const { text } = useI18n();
  const reasonId = useId();
  const reason = reasonFor("dictation");
  const label = text("dictation.mic.label");
  return (
    <span data-phone-voice-button className="flex shrink-0">
      <BaseButton
        track="dictation.mic.label"
        label={label}
        title={label}
        disabled={reason === null && disabled}
        availableReadOnly={reason !== null}
        {...(reason && { describedBy: reasonId })}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => controls.start("dictation")}
        className={`${COMPOSER_BUTTON.shape} ${reason ? "text-disabled" : COMPOSER_BUTTON.quiet}`}
      >
        <Icon name="mic" size={18} />
      </BaseButton>
      {reason && (
        <span id={reasonId} className="sr-only">
          {text(`voice.phone.unavailable.${reason}`)}
        </span>
      )}
    </span>
  );
}
