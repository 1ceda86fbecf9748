import { OnboardingProposals } from "../../chat/screen/proposals/card";
import type { I18n } from "../../i18n/use-i18n";
import type { NeedsYouApproval } from "../approvals-of-chats";
import { giveAnswer, useIsAnswered } from "./answers";
import { ApprovalItem } from "./approval-item";
import type { InboxSubject } from "./groups";
import { TodoItem } from "./todo-item";

export interface RowFrame {
  readonly i18n: I18n;
  readonly moment: Date;
}

/** All there is to say and to answer of one thing that waits. */
export function RowContent({ subject, ...frame }: RowFrame & { readonly subject: InboxSubject }) {
  switch (subject.type) {
    case "approval":
      return <ApprovalContent approval={subject.approval} {...frame} />;
    case "todo":
      return <TodoItem item={subject.todo} {...frame} />;
    case "proposal":
      return <OnboardingProposals {...subject.proposal} compact />;
  }
}

function ApprovalContent({ approval, ...frame }: RowFrame & { readonly approval: NeedsYouApproval }) {
  return (
    <ApprovalItem
      item={approval}
      busy={useIsAnswered(approval)}
      onAnswer={(decision, instead) => void giveAnswer(approval, decision, instead)}
      {...frame}
    />
  );
}
