import type { ReactNode } from "react";
import { PermissionHeadline } from "../../chat/transcript/permission/headline";
import type { I18n } from "../../i18n/use-i18n";
import type { NeedsYouApproval } from "../approvals-of-chats";
import type { InboxGroup, InboxRow } from "./groups";

/** What is asked, in a line. */
export function approvalTitle(approval: NeedsYouApproval, text: I18n["text"]): ReactNode {
  if (approval.type === "removal")
    return text("needsYou.removeLimit", { agent: approval.agent, text: approval.removalText });
  if (approval.questionTitle !== null && !approval.folderConfirmation) return approval.questionTitle;
  return <PermissionHeadline permission={approval} agent={approval.agent} text={text} />;
}

export function rowTitle({ subject }: InboxRow, { text }: I18n): ReactNode {
  switch (subject.type) {
    case "approval":
      return approvalTitle(subject.approval, text);
    case "todo":
      return subject.todo.task.title;
    case "proposal": {
      const count = subject.proposal.group.proposals.length;
      return text("chat.proposal.title", { agent: subject.agent, count });
    }
  }
}

/** Who asks, and where; for limits it is the project. */
export const groupHeading = ({ agent, chat, project }: InboxGroup): string =>
  agent === null ? project : [agent, chat].filter((name) => name !== "").join(" › ");
