import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import type { BannerSpec } from "../../ui/banner-spec";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { UNDER_MESSAGE_CLASS } from "../transcript/bubble-classes";

interface RefusedNoteProps {
  /** Who does not have the message. */
  readonly agent: string;
  /** Null once that is mended. */
  readonly reason: BannerSpec | null;
  readonly onSendAgain?: (() => void) | undefined;
  /** Gives the person the message back. */
  readonly onEdit?: (() => void) | undefined;
  /** What else can be done with it. */
  readonly children?: ReactNode;
}

/** Stands under a message that could not be given to somebody: why, and what can be done about that. */
export function RefusedNote({ agent, reason, onSendAgain, onEdit, children }: RefusedNoteProps) {
  const { text } = useI18n();
  const {
    title,
    detail,
    action,
    extra,
    alternatives = [],
    retryable,
    dialog,
  }: Partial<BannerSpec> = reason ?? {};
  const link = (track: MessageKey, label: string, onClick: () => void) => (
    <BaseButton key={label} track={track} onClick={onClick} className={`mivo-touch ${LINK_BUTTON_CLASSES}`}>
      {label}
    </BaseButton>
  );
  return (
    <div className={`max-w-bubble phone:max-w-[88%] ${UNDER_MESSAGE_CLASS}`}>
      <div role="status" className={`wrap-anywhere text-pretty ${detail ? "basis-full" : ""}`}>
        <p>{[text("chat.thread.notSent", { agent }), title].filter(Boolean).join(" · ")}</p>
        {detail}
      </div>
      {[action, extra, ...alternatives].map(
        (remedy) => remedy && link(remedy.track, remedy.label, remedy.onClick),
      )}
      {retryable !== false &&
        onSendAgain &&
        link("chat.sendAgain.action", text("chat.sendAgain.action"), onSendAgain)}
      {onEdit && link("chat.editMessage.action", text("chat.editMessage.action"), onEdit)}
      {children}
      {dialog}
    </div>
  );
}
