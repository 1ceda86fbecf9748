import type { ReactNode } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "./button";
import { AlertLine, HeadedDialog } from "./dialog";
import { DownloadProgress, type DownloadStatus } from "./download-progress";

interface Action {
  /** Names the button, and tells how often it is used. */
  readonly message: MessageKey;
  readonly onClick: () => void;
  readonly disabled?: boolean;
  readonly busy?: boolean;
}

interface DownloadDialogProps {
  readonly title: string;
  /** What the download takes; the buttons may name it. */
  readonly size: string;
  readonly onClose: () => void;
  /** On the left; without it there is the other one alone. */
  readonly secondary: Action | null;
  readonly primary: Action;
  /** Why it failed. */
  readonly failure?: string | undefined;
  readonly children?: ReactNode;
}

/** Asks about a large download, or tells how it goes. It works without a connection to the Runtime, too. */
export function DownloadDialog(props: DownloadDialogProps) {
  const { title, size, onClose, secondary, primary, failure, children } = props;
  const { text } = useI18n();
  const button = (variant: "primary" | "secondary", { message, ...action }: Action) => (
    <Button variant={variant} track={message} availableReadOnly {...action}>
      {text(message, { size })}
    </Button>
  );
  return (
    <HeadedDialog
      title={title}
      onClose={onClose}
      actions={
        <>
          {secondary && button("secondary", secondary)}
          {button("primary", primary)}
        </>
      }
    >
      {failure !== undefined && <AlertLine>{failure}</AlertLine>}
      {children}
    </HeadedDialog>
  );
}

interface DownloadStateProps {
  readonly label: string;
  readonly status: DownloadStatus;
  /** How far it is, in words. */
  readonly line: string;
  readonly hint: string;
}

export function DownloadState({ label, status, line, hint }: DownloadStateProps) {
  return (
    <>
      <DownloadProgress label={label} status={status} />
      <p aria-live="polite" className="text-secondary">
        {line}
      </p>
      <p className="text-pretty text-secondary text-small">{hint}</p>
    </>
  );
}
