import { type ReactNode, useId, useRef, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { BaseButton } from "./button";
import { CloseButton } from "./close-button";
import { DIALOG_TITLE_CLASSES, DialogFrame } from "./dialog";
import { Icon } from "./icon";
import { IconTile } from "./icon-tile";
import type { IconName } from "./icons";

const WIDTHS = { default: "default", wide: "lg" } as const;
type SettingsDialogWidth = keyof typeof WIDTHS;

interface SettingsDialogProps {
  readonly title: string;
  readonly width?: SettingsDialogWidth;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Settings that take effect as they are changed, so there is nothing to do at the end but to close them. */
export function SettingsDialog({ title, width = "default", onClose, children }: SettingsDialogProps) {
  const titleId = useId();
  const close = useRef<HTMLButtonElement>(null);
  return (
    <DialogFrame labelledBy={titleId} initialFocus={close} onCancel={onClose} gap="16" width={WIDTHS[width]}>
      <div className="flex items-start justify-between gap-space-16">
        <h2 id={titleId} className={DIALOG_TITLE_CLASSES}>
          {title}
        </h2>
        <CloseButton ref={close} onClick={onClose} className="-my-space-4 -mr-space-8" />
      </div>
      {children}
    </DialogFrame>
  );
}

interface SettingsDialogRowProps {
  /** Names the row and its dialog. */
  readonly message: MessageKey;
  readonly icon: IconName;
  /** What is set now. */
  readonly value?: ReactNode;
  readonly valueClassName?: string;
  readonly width?: SettingsDialogWidth;
  /** The dialog stays open when this answers false. */
  readonly beforeClose?: () => boolean;
  readonly children: ReactNode;
}

/** A row of a settings list that opens a dialog. */
export function SettingsDialogRow(props: SettingsDialogRowProps) {
  const { message, icon, value, valueClassName = "text-secondary text-small", beforeClose } = props;
  const { text } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  const close = () => {
    if (beforeClose?.() !== false) setIsOpen(false);
  };
  return (
    <>
      <BaseButton
        track={message}
        haspopup="dialog"
        availableReadOnly
        onClick={() => setIsOpen(true)}
        className="flex min-h-row w-full items-center gap-space-12 px-space-14 py-space-8 text-left hover:bg-raised focus-visible:-outline-offset-2"
      >
        <IconTile icon={icon} />
        <span className="flex min-w-0 flex-1 flex-wrap items-center justify-between gap-x-space-12">
          <span className="wrap-anywhere min-w-0 font-semibold">{text(message)}</span>
          <span className={`min-w-0 truncate ${valueClassName}`}>{value}</span>
        </span>
        <Icon name="chevron-right" className="text-secondary" />
      </BaseButton>
      {isOpen && (
        <SettingsDialog title={text(message)} onClose={close} {...(props.width && { width: props.width })}>
          {props.children}
        </SettingsDialog>
      )}
    </>
  );
}
