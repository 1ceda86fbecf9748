/*
 * Chooses the card for a waiting thing by its `type` and passes on the frame of texts and time
 * where the card takes it. Requests and removals share the approval card, which is busy while
 * useIsAnswered says so and sends its decision through giveAnswer.
 */
import { OnboardingProposals } from "../../chat/screen/proposals/card";
import type { I18n } from "../../i18n/use-i18n";
import type { NeedsYouApproval } from "../approvals-of-chats";
import type { Waiting } from "../waiting";
import { giveAnswer, useIsAnswered } from "./answers";
import { ApprovalItem } from "./approval-item";
import { LateItem } from "./late-item";
import { LimitsItem } from "./limits-item";
import { NoteItem } from "./note-item";
import { TodoItem } from "./todo-item";
import { UnfinishedItem } from "./unfinished-item";

export interface RowFrame {
  readonly i18n: I18n;
  readonly moment: Date;
}

/** All there is to say and to answer of one thing that waits. */
export function RowContent({ subject, ...frame }: RowFrame & { readonly subject: Waiting }) {
  // There is no default, so a new type of waiting thing needs its own case here, or its row opens
  // on nothing.
  switch (subject.type) {
    case "request":
    case "removal":
      return <ApprovalContent approval={subject} {...frame} />;
    case "todo":
      return <TodoItem item={subject} {...frame} />;
    case "proposal":
      return <OnboardingProposals chatId={subject.chatId} group={subject.group} compact />;
    case "limits":
      return <LimitsItem item={subject} {...frame} />;
    case "note":
      return <NoteItem item={subject} {...frame} />;
    case "unfinished":
      return <UnfinishedItem item={subject} {...frame} />;
    case "late":
      return <LateItem item={subject} {...frame} />;
  }
}

/**
 * A component of its own because useIsAnswered is a hook, which must not be called inside just one
 * branch of the switch.
 */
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
