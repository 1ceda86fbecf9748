/*
 * Asks the person to confirm settling several rows of one group, sends them together and then
 * shows the outcome of each in the same dialog. All of that hangs on one attempt held in state: it
 * starts with the rows that fit the action, settleTogether turns it into the next attempt, and
 * whether it has outcomes decides the title, the buttons and the lines. Another try therefore
 * continues from the latest attempt instead of starting over.
 */
import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useState } from "react";
import { AskPreviewBox } from "../../chat/wording/ask-preview";
import { PermissionLimitNote } from "../../chat/wording/permission-texts";
import type { I18n } from "../../i18n/use-i18n";
import { ConfirmDialog } from "../../ui/dialog";
import { type BulkAction, type InboxGroup, type InboxRow, rowsFor } from "./groups";
import { type BulkAttempt, canTryAgain, settleTogether } from "./settle-together";
import { groupHeading, rowTitle } from "./titles";

/**
 * The keys are the bulk actions, so a new action needs its texts here before TEXTS[action]
 * compiles. The const assertion keeps each text key a literal type instead of a plain string.
 */
const TEXTS = {
  approve_requests: {
    title: "needsYou.group.approveTitle",
    body: "needsYou.group.approveBody",
    confirm: "needsYou.group.approveConfirm",
  },
  dismiss_todos: {
    title: "needsYou.group.dismissTitle",
    body: "needsYou.group.dismissBody",
    confirm: "needsYou.group.dismissConfirm",
  },
} as const;

export interface BulkTarget {
  /** As it was when the person chose: what comes later is not part of it. */
  readonly group: InboxGroup;
  readonly action: BulkAction;
}

interface BulkDialogProps extends BulkTarget {
  readonly i18n: I18n;
  readonly onClose: () => void;
}

/** Shows what is about to be settled together, and then what became of each. */
export function BulkDialog({ group, action, i18n, onClose }: BulkDialogProps) {
  const { text } = i18n;
  // The function runs on the first render only, so the rows stay as they were on opening even if
  // the group prop changes. A null in outcomes means that there are no results to show yet.
  const [attempt, setAttempt] = useState<BulkAttempt>(() => ({
    threadId: group.id,
    action,
    rows: rowsFor(group, action),
    outcomes: null,
    key: null,
  }));
  const [isBusy, setIsBusy] = useState(false);
  const { rows, outcomes } = attempt;
  const count = rows.length;
  const texts = TEXTS[action];
  // Questions want an answer of their own and are never among the rows to settle. They are named
  // as skipped before the person confirms, and no longer once there are results.
  const questions = outcomes ? [] : group.rows.filter(({ kind }) => kind === "question");

  // Sends the current attempt and keeps what comes back as the basis for the next press. Busy
  // covers the whole wait, so a press during it does not send the same rows again.
  async function settle() {
    if (isBusy) return;
    setIsBusy(true);
    setAttempt(await settleTogether(attempt));
    setIsBusy(false);
  }

  // One button has both roles: it confirms at first and tries again after results. Its label
  // becomes null once canTryAgain finds nothing left to repeat.
  const confirm = outcomes ? "common.tryAgain" : texts.confirm;
  // A row whose id is missing from the outcomes reads as failed: with only req-1 reported as done,
  // the line of req-2 says failed. Before any outcomes, each line gets null and shows no result.
  return (
    <ConfirmDialog
      open
      eyebrow={groupHeading(group)}
      title={outcomes ? text("needsYou.group.results") : text(texts.title, { count })}
      {...(!outcomes && { body: text(texts.body, { chat: group.chat }) })}
      cancelLabel={text(outcomes ? "common.close" : "common.cancel")}
      confirmLabel={outcomes && !canTryAgain(attempt) ? null : text(confirm, { count })}
      cancelTrack={outcomes ? "common.close" : "common.cancel"}
      confirmTrack={confirm}
      busy={isBusy}
      onCancel={onClose}
      onConfirm={() => void settle()}
    >
      <ul className="max-h-[40dvh] divide-y divide-subtle overflow-y-auto rounded-lg border border-subtle text-small">
        {rows.map((row) => (
          <BulkLine key={row.key} row={row} i18n={i18n}>
            {outcomes && row.bulk && text(`needsYou.group.${outcomes.get(row.bulk.item.id) ?? "failed"}`)}
          </BulkLine>
        ))}
      </ul>
      {questions.length > 0 && (
        <div className="flex flex-col gap-space-4 text-secondary text-small">
          <p className="font-semibold">{text("needsYou.group.skipped")}</p>
          <ul className="flex flex-col gap-space-2">
            {questions.map((row) => (
              <li key={row.key} className="wrap-anywhere">
                {rowTitle(row, i18n)}
              </li>
            ))}
          </ul>
        </div>
      )}
    </ConfirmDialog>
  );
}

interface BulkLineProps {
  readonly row: InboxRow;
  readonly i18n: I18n;
  /** What became of it. */
  readonly children: string | null;
}

function BulkLine({ row, i18n, children }: BulkLineProps) {
  const { text } = i18n;
  // To-dos have no ask, so null here leaves out the preview, the counted items and the limit note.
  const approval = row.subject.type === "request" ? row.subject : null;
  // Nobody should say yes to what they cannot see.
  const preview = approval && approval.ask.type !== "count" && approval.ask.preview;
  // A count has no preview, so its items are listed instead, with hidden characters made visible.
  // An empty list gives an empty string, and the line is left out.
  const counted = approval?.ask.type === "count" ? withAllHiddenShown(approval.facts.items).join(", ") : "";
  return (
    <li className="flex flex-col gap-space-4 px-space-12 py-space-8">
      <span className="wrap-anywhere">
        {rowTitle(row, i18n)}
        {approval?.askFirst && ` ${text("needsYou.group.askFirst")}`}
      </span>
      {preview && <AskPreviewBox preview={withAllHiddenShown(preview)} text={text} />}
      {counted !== "" && (
        <span data-private="true" className="wrap-anywhere text-secondary">
          {counted}
        </span>
      )}
      {approval && <PermissionLimitNote asked={approval} agent={approval.agent} text={text} />}
      {children !== null && <span className="text-secondary">{children}</span>}
    </li>
  );
}
