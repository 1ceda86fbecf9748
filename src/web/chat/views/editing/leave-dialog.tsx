import { createPortal } from "react-dom";
import { useI18n } from "../../../i18n/use-i18n";
import { ConfirmDialog } from "../../../ui/dialog";

interface LeaveEditDialogProps {
  /** What waits for the person's word; null while nothing does. */
  readonly leave: (() => void) | null;
  /** Forgets what waits. */
  readonly onEnd: () => void;
  /** The person goes on with the edit. */
  readonly onKeep?: () => void;
}

/** Asks before an unsaved edit is lost. The view that holds it may be out of sight, so the dialog stands elsewhere. */
export function LeaveEditDialog({ leave, onEnd, onKeep }: LeaveEditDialogProps) {
  const { text } = useI18n();
  return createPortal(
    <ConfirmDialog
      open={leave !== null}
      title={text("chat.views.edit.leave.title")}
      body={text("chat.views.edit.leave.body")}
      cancelLabel={text("chat.views.edit.leave.keep")}
      cancelTrack="chat.views.edit.leave.keep"
      confirmLabel={text("chat.views.edit.leave.discard")}
      confirmTrack="chat.views.edit.leave.discard"
      danger
      onCancel={() => {
        onEnd();
        onKeep?.();
      }}
      onConfirm={() => {
        onEnd();
        leave?.();
      }}
    />,
    document.body,
  );
}
