import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useId,
  useLayoutEffect,
  useRef,
} from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "./button";
import { focusElement, trapTabKey } from "./focus";
import { Icon } from "./icon";
import { pressedKey } from "./keys";
import { noteOpenDialog } from "./top-layer";

const WIDTHS = { default: "w-dialog", lg: "w-dialog-lg", wide: "w-dialog-wide" } as const;

interface DialogFrameProps {
  readonly children: ReactNode;
  /** Id of the heading that names the dialog. */
  readonly labelledBy?: string;
  /** The name where no heading gives it. */
  readonly label?: string;
  readonly initialFocus?: RefObject<HTMLElement | null>;
  /** Runs before the dialog notes where focus is, to which it returns in the end. */
  readonly beforeOpen?: () => void;
  /** The person asks for the end of the dialog; it stays until its owner takes it away. */
  readonly onCancel: () => void;
  readonly gap?: "16";
  /** A panel of full height at the right edge in place of a box in the middle. */
  readonly placement?: "right";
  readonly width?: keyof typeof WIDTHS;
}

/** A modal dialog, open for as long as it is mounted. */
export function DialogFrame({
  children,
  labelledBy,
  label,
  initialFocus,
  beforeOpen,
  onCancel,
  gap,
  placement,
  width = "default",
}: DialogFrameProps) {
  const frame = useRef<HTMLDialogElement>(null);
  const prepare = useRef(beforeOpen);
  const first = useRef(initialFocus);

  useLayoutEffect(() => {
    const dialog = frame.current;
    prepare.current?.();
    const before = document.activeElement;
    dialog?.showModal();
    const noteClosed = dialog && noteOpenDialog(dialog);
    focusElement(first.current?.current);
    return () => {
      dialog?.close();
      noteClosed?.();
      if (before instanceof HTMLElement) focusElement(before);
    };
  }, []);

  const cancelByKey = (event: KeyboardEvent<HTMLDialogElement>) => {
    trapTabKey(event);
    if (event.defaultPrevented || event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    // The browser would close the dialog also for a key that only cancels a half-typed character.
    if (pressedKey(event) !== null) onCancel();
  };
  /** Other ways to cancel, such as a phone's back gesture. A file choice inside the dialog sends this event too. */
  const cancelBySystem = (event: SyntheticEvent<HTMLDialogElement>) => {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    event.stopPropagation();
    onCancel();
  };
  /** The browser lets nobody refuse a second cancel in a row, but only the owner ends a dialog. */
  const stayOpen = ({ currentTarget: dialog }: SyntheticEvent<HTMLDialogElement>) => {
    if (dialog.isConnected && !dialog.open) dialog.showModal();
  };

  const place =
    placement === "right"
      ? "mivo-dialog-panel mivo-panel-in w-filter-panel border-l"
      : `rounded-xl border ${WIDTHS[width]}`;
  return (
    <dialog
      ref={frame}
      aria-modal="true"
      aria-labelledby={labelledBy}
      aria-label={label}
      onKeyDown={cancelByKey}
      onCancel={cancelBySystem}
      onClose={stayOpen}
      className={`mivo-dialog flex-col overflow-y-auto overscroll-contain border-strong bg-overlay p-space-24 text-body text-primary shadow-overlay open:flex ${gap === "16" ? "gap-space-16" : "gap-space-12"} ${place}`}
    >
      {children}
    </dialog>
  );
}

export const DIALOG_TITLE_CLASSES = "wrap-anywhere text-balance font-strong text-heading";

/** The row of buttons at the end of a dialog. */
function DialogActions({ children }: { readonly children: ReactNode }) {
  return <div className="mt-space-8 flex flex-wrap justify-end gap-space-8">{children}</div>;
}

/** A line that tells at once what went wrong in a dialog. */
export function AlertLine({ children }: { readonly children: ReactNode }) {
  return (
    <p role="alert" className="flex gap-space-6 text-danger text-small">
      <Icon name="circle-alert" className="mt-space-2" />
      <span className="wrap-anywhere min-w-0">{children}</span>
    </p>
  );
}

interface HeadedDialogProps {
  readonly title: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
  /** The buttons of the last row. */
  readonly actions?: ReactNode;
  /** The heading has focus first where nothing else is named. */
  readonly initialFocus?: RefObject<HTMLElement | null>;
  readonly width?: keyof typeof WIDTHS;
}

export function HeadedDialog({ title, onClose, children, actions, initialFocus, width }: HeadedDialogProps) {
  const titleId = useId();
  const heading = useRef<HTMLHeadingElement>(null);
  return (
    <DialogFrame
      labelledBy={titleId}
      initialFocus={initialFocus ?? heading}
      onCancel={onClose}
      gap="16"
      width={width}
    >
      <h2 id={titleId} ref={heading} tabIndex={-1} className={`outline-none ${DIALOG_TITLE_CLASSES}`}>
        {title}
      </h2>
      {children}
      {actions && <DialogActions>{actions}</DialogActions>}
    </DialogFrame>
  );
}

interface SaveActionsProps {
  readonly isSaving: boolean;
  readonly onCancel: () => void;
  readonly onSave: () => void;
}

/** The buttons of a dialog whose changes count once they are saved. */
export function SaveActions({ isSaving, onCancel, onSave }: SaveActionsProps) {
  const { text } = useI18n();
  return (
    <>
      <Button variant="secondary" track="common.cancel" disabled={isSaving} onClick={onCancel}>
        {text("common.cancel")}
      </Button>
      <Button variant="primary" track="common.save" busy={isSaving} keepFocusWhileBusy onClick={onSave}>
        {text("common.save")}
      </Button>
    </>
  );
}

interface ConfirmDialogProps {
  readonly open: boolean;
  readonly title: string;
  readonly eyebrow?: string;
  readonly body?: string;
  readonly children?: ReactNode;
  readonly cancelLabel: string;
  /** Null where there is nothing to confirm. */
  readonly confirmLabel: string | null;
  readonly cancelTrack: MessageKey;
  readonly confirmTrack: MessageKey;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
  readonly beforeOpen?: () => void;
  /** The confirmed action runs: until it ends the dialog can't be left. */
  readonly busy?: boolean;
  readonly confirmDisabled?: boolean;
  readonly danger?: boolean;
  /** Its buttons stay usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
}

export function ConfirmDialog({ open, ...dialog }: ConfirmDialogProps) {
  return open ? <OpenConfirmDialog {...dialog} /> : null;
}

function OpenConfirmDialog({
  title,
  eyebrow,
  body,
  children,
  cancelLabel,
  confirmLabel,
  cancelTrack,
  confirmTrack,
  onCancel,
  onConfirm,
  beforeOpen,
  busy = false,
  confirmDisabled = false,
  danger = false,
  availableReadOnly = false,
}: Omit<ConfirmDialogProps, "open">) {
  const titleId = useId();
  const cancel = useRef<HTMLButtonElement>(null);

  // The button that had focus may just have been replaced or disabled.
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what replaces and disables buttons.
  useLayoutEffect(() => {
    const { activeElement: active, body } = document;
    if (active === body || active?.matches(":disabled")) focusElement(cancel.current);
  }, [confirmLabel, confirmDisabled, busy]);

  return (
    <DialogFrame
      labelledBy={titleId}
      initialFocus={cancel}
      beforeOpen={beforeOpen}
      onCancel={() => {
        if (!busy) onCancel();
      }}
    >
      {eyebrow && <p className="text-caption text-secondary">{eyebrow}</p>}
      <h2 id={titleId} className={DIALOG_TITLE_CLASSES}>
        {title}
      </h2>
      {body && <p className="text-pretty text-secondary">{body}</p>}
      {children}
      <DialogActions>
        <Button
          variant="secondary"
          track={cancelTrack}
          ref={cancel}
          disabled={busy}
          availableReadOnly={availableReadOnly}
          onClick={onCancel}
        >
          {cancelLabel}
        </Button>
        {confirmLabel !== null && (
          <Button
            variant={danger ? "danger" : "primary"}
            track={confirmTrack}
            busy={busy}
            keepFocusWhileBusy
            disabled={confirmDisabled}
            availableReadOnly={availableReadOnly}
            onClick={onConfirm}
          >
            {confirmLabel}
          </Button>
        )}
      </DialogActions>
    </DialogFrame>
  );
}
