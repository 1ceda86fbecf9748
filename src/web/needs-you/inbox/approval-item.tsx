/*
 * Draws one waiting approval and reports the person's choice through onAnswer; it sends nothing
 * itself. A request with a native part becomes a question card, any other request a prompt card
 * with its details, and the removal of a limit a prompt card with only a note. While busy is true,
 * the controls for answering are disabled.
 */
import { insteadLabels, PermissionDetails } from "../../chat/transcript/permission/card";
import { ApproveDenyButtons, InsteadReply, PromptCard } from "../../chat/transcript/permission/prompt";
import { QuestionCard } from "../../chat/transcript/questions/card";
import type { I18n } from "../../i18n/use-i18n";
import type { PermissionDecision } from "../../stores/send-queue";
import { LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { ShieldNote } from "../../ui/shield-note";
import type { NeedsYouApproval } from "../approvals-of-chats";
import { sessionChatHash } from "../session-chat";
import { ItemMeta } from "./item-meta";
import { approvalTitle } from "./titles";

interface ApprovalItemProps {
  readonly item: NeedsYouApproval;
  readonly i18n: I18n;
  readonly moment: Date;
  readonly busy: boolean;
  readonly onAnswer: (decision: PermissionDecision, instead?: string) => void;
}

/** What a coworker asks, with all that the person needs to answer it. */
export function ApprovalItem({ item, i18n, moment, busy, onAnswer }: ApprovalItemProps) {
  const { text } = i18n;
  const { agent, project, sessionId, waiting, scheduled } = item;
  const isRemoval = item.type === "removal";
  // Only requests can come from a helper, and then the asker is worded from the agent's name. The
  // meta line still names the agent itself.
  const asker = !isRemoval && item.helper ? text("chat.helper.asker", { agent }) : agent;
  // For a removal this is false, which React renders as nothing.
  const chatLink = !isRemoval && (
    <NavLink href={sessionChatHash(sessionId)} track="needsYou.openChat" className={LINK_BUTTON_CLASSES}>
      {text("needsYou.openChat")}
    </NavLink>
  );
  // Has to come before the prompt card: a native question is answered in its own card, which is
  // not given onAnswer, so Approve and Deny must not appear beside it.
  if (!isRemoval && item.native)
    return (
      <div className="flex flex-col items-start gap-space-10 *:first:w-full">
        <QuestionCard native={item.native} agent={asker} text={text} disabled={busy} waiting={waiting} />
        {chatLink}
      </div>
    );
  // answerApproval passes no words on for a removal, so a reply typed there would be lost.
  const canSayInstead = !isRemoval && item.folderConfirmation === undefined;
  // The words go along with a deny, so what was asked for is not allowed by them.
  const onInstead = (words: string) => onAnswer("deny", words);
  return (
    <PromptCard
      label={text("chat.permission.groupLabel")}
      meta={
        <ItemMeta agent={agent} i18n={i18n} moment={moment} at={item.at}>
          {text("needsYou.item.meta", { agent, project, chat: isRemoval ? item.removalText : item.chat })}
          {scheduled && (
            <span className="ml-space-8 inline-flex items-center gap-space-4 align-top">
              <Icon name="clock" size={12} />
              {text("needsYou.item.scheduledRun")}
            </span>
          )}
        </ItemMeta>
      }
    >
      {isRemoval ? (
        <ShieldNote>{approvalTitle(item, text)}</ShieldNote>
      ) : (
        <>
          <PermissionDetails item={{ ...item, agent: asker }} text={text} />
          {item.questions && <QuestionCard questions={item.questions} closed={false} text={text} />}
        </>
      )}
      <ApproveDenyButtons
        approveLabel={text("common.approve")}
        denyLabel={text("common.deny")}
        disabled={busy}
        waiting={waiting > 0 ? text("chat.permission.waiting", { count: waiting }) : undefined}
        onApprove={() => onAnswer("allow")}
        onDeny={() => onAnswer("deny")}
      >
        {canSayInstead && (
          <InsteadReply action={insteadLabels(text, agent, item, onInstead)} disabled={busy} />
        )}
        {chatLink}
      </ApproveDenyButtons>
    </PromptCard>
  );
}
