import { createExternalStore } from "@mivo/shared/stores/external-store";
import { answerPermission } from "../../chat/delivery/permission-reply";
import { continueErrorCopy } from "../../chat/notices/command-error";
import { useStore } from "../../hooks/use-store";
import { answerLimitRemoval } from "../../limits/removal";
import { onAppDataReset } from "../../stores/lifecycle";
import type { PermissionDecision } from "../../stores/send-queue";
import { dismissToastsByKey, showErrorToast } from "../../ui/toasts";
import type { NeedsYouApproval } from "../approvals-of-chats";
import { needsYouBoard } from "../board";
import { approvalKey } from "./groups";

type Answered = { readonly ok: true } | { readonly ok: false; readonly error: { readonly code: string } };

/** Gives the coworker the person's answer. */
export function answerApproval(
  approval: NeedsYouApproval,
  decision: PermissionDecision,
  instead?: string,
): Promise<Answered> {
  const { sessionId, requestId } = approval;
  return approval.type === "removal"
    ? answerLimitRemoval(requestId, approval.removalVersion, decision)
    : answerPermission(sessionId, requestId, decision, instead);
}

/** A limit can be asked about again, or be another one by then, which is another question. */
const markOf = (approval: NeedsYouApproval): string =>
  [approvalKey(approval), approval.at, approval.type === "removal" ? approval.removalText : ""].join(" ");

/** What was answered, until the answer failed. The list follows a moment later, and nobody answers twice. */
const answeredStore = createExternalStore<ReadonlySet<string>>(new Set());
onAppDataReset(() => answeredStore.set(new Set()));

function setAnswered(mark: string, isAnswered: boolean): void {
  const others = [...answeredStore.getSnapshot()].filter((other) => other !== mark);
  answeredStore.set(new Set(isAnswered ? [...others, mark] : others));
}

export const useIsAnswered = (approval: NeedsYouApproval): boolean =>
  useStore(answeredStore).has(markOf(approval));

/** The question as it stands now, if it still waits. */
const findOpen = (mark: string): NeedsYouApproval | undefined =>
  needsYouBoard.getSnapshot().approvals.find((approval) => markOf(approval) === mark);

/** Answers what waits, once; a failure is told, with another try for as long as it still waits. */
export async function giveAnswer(
  approval: NeedsYouApproval,
  decision: PermissionDecision,
  instead?: string,
): Promise<void> {
  const mark = markOf(approval);
  if (answeredStore.getSnapshot().has(mark)) return;
  setAnswered(mark, true);
  const result = await answerApproval(approval, decision, instead);
  if (result.ok) return dismissToastsByKey(mark);
  setAnswered(mark, false);
  const { title, detail, code } = continueErrorCopy(result.error.code, approval.agent);
  const again = () => {
    const open = findOpen(mark);
    if (open) void giveAnswer(open, decision, instead);
  };
  const isClosed = code === "permission_not_found";
  showErrorToast(title, { key: mark, detail, report: { code }, ...(!isClosed && { retry: again }) });
  if (!isClosed) dismissOnceSettled(mark);
}

/** What nobody waits for any more needs no other try. */
function dismissOnceSettled(mark: string): void {
  const stop = needsYouBoard.subscribe(() => {
    if (findOpen(mark)) return;
    stop();
    dismissToastsByKey(mark);
  });
}
