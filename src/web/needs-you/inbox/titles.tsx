/*
 * Finds the words that stand for an inbox row and for a group of rows. `rowTitle` chooses by the
 * type of the row's subject and hands requests and removals on to `approvalTitle`. A to-do and a
 * plain question show their own title, while the others get a text from the catalog or the
 * permission's headline.
 */
import type { ReactNode } from "react";
import { PermissionHeadline } from "../../chat/transcript/permission/headline";
import type { I18n } from "../../i18n/use-i18n";
import type { NeedsYouApproval } from "../approvals-of-chats";
import type { InboxGroup, InboxRow } from "./groups";

/** What is asked, in a line. */
export function approvalTitle(approval: NeedsYouApproval, text: I18n["text"]): ReactNode {
  // Past this point the approval is no removal.
  if (approval.type === "removal")
    return text("needsYou.removeLimit", { agent: approval.agent, text: approval.removalText });
  // A folder confirmation gets the headline even when it has a question title.
  if (approval.questionTitle !== null && !approval.folderConfirmation) return approval.questionTitle;
  return <PermissionHeadline permission={approval} agent={approval.agent} text={text} />;
}

export function rowTitle({ subject }: InboxRow, { text }: I18n): ReactNode {
  // A to-do's title is shown without the agent's name.
  const { agent } = subject;
  switch (subject.type) {
    case "request":
    case "removal":
      return approvalTitle(subject, text);
    case "todo":
      return subject.task.title;
    case "proposal":
      return text("chat.proposal.title", { agent, count: subject.group.proposals.length });
    case "limits":
      return text("needsYou.limits.title", { agent });
    case "note":
      return text("project.memory.suggests", { agent });
    case "unfinished":
      return text("needsYou.unfinished.title", { agent, begun: subject.begun ? "yes" : "no" });
    case "late":
      return text("needsYou.late.title", { task: subject.task });
  }
}

/** Who asks, and where; for limits it is the project. */
export const groupHeading = ({ agent, chat, project }: InboxGroup): string =>
  agent === null ? project : [agent, chat].filter((name) => name !== "").join(" › ");
