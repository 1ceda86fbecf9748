import { memo, type ReactNode } from "react";
import { initialOf } from "../../ui/page-classes";
import { LinkCardsContext } from "../markdown/body";
import { MessageMarkdown } from "../markdown/text";
import { BESIDE_AVATAR_CLASS } from "./bubble-classes";
import { MessageBubble } from "./bubbles";
import { HelperSessionCard } from "./helpers-card";
import type { ItemContext } from "./item-list";
import { useCardsOf } from "./message-cards";
import { useHelpersOfTurn, useOpenParts } from "./parts";
import { PermissionGroup } from "./permission/card";
import { QuotableMessage } from "./quote/quotable-message";
import { TypingIndicator } from "./status-lines";
import { type AddressedMessage, inTime, type ParticipantReply, type StoppedPlace } from "./thread-team/lists";
import { PromptBubble } from "./turn-body";
import { UserMessage } from "./user-message";

interface TurnNeighboursProps {
  /** Which of the chat's turns it is. */
  readonly index: number;
  readonly isLast: boolean;
  readonly harness: string;
  readonly items: ItemContext;
  /** Stands under the last message to a teammate, where the person stopped the answer. */
  readonly editAction?: ((message: AddressedMessage, place: StoppedPlace) => ReactNode) | undefined;
  /** The turn itself. */
  readonly children: ReactNode;
}

/** A turn with what others did around it: the coworker's helpers, and in a thread the other teammates. */
export function TurnNeighbours(props: TurnNeighboursProps) {
  const { index, isLast, harness, items, editAction, children } = props;
  const helpers = useHelpersOfTurn(index, isLast);
  const { helpers: withCards, team, queue } = useOpenParts();
  const { addressed, replies, working } = team;
  // A helper's own helper has no card here.
  const asking = isLast ? queue?.helper : null;
  const isAskedInCard = withCards.some(({ sessionId }) => sessionId === asking?.sessionId);
  const talk = [...addressed, ...replies].sort(inTime);
  const before = talk.filter(({ beforeTurn }) => beforeTurn === index);
  const after = isLast ? talk.filter(({ beforeTurn }) => beforeTurn > index) : [];
  const lastAddressed = after.findLast((entry) => !("name" in entry));
  return (
    <>
      {before.map((entry) => (
        <ThreadEntry key={entry.key} entry={entry} items={items} />
      ))}
      {children}
      {helpers.map((helper) => (
        <div key={helper.sessionId} className={BESIDE_AVATAR_CLASS}>
          <HelperSessionCard helper={helper} parentHarness={harness} items={items} />
        </div>
      ))}
      {asking && !isAskedInCard && (
        <div className={BESIDE_AVATAR_CLASS}>
          <PermissionGroup {...items} permission={asking.permission} target={asking.sessionId} />
        </div>
      )}
      {after.map((entry) => (
        <ThreadEntry
          key={entry.key}
          entry={entry}
          items={items}
          editAction={entry === lastAddressed ? editAction : undefined}
        />
      ))}
      {isLast &&
        working.map(({ key, name }) => (
          <MessageBubble key={key} author="coworker" name={name} initial={initialOf(name)} text="">
            <TypingIndicator label={items.text("chat.working", { agent: name })} />
          </MessageBubble>
        ))}
    </>
  );
}

interface ThreadEntryProps extends Pick<TurnNeighboursProps, "items" | "editAction"> {
  readonly entry: AddressedMessage | ParticipantReply;
}

/** What the person wrote to a teammate, or a teammate to the person. */
const ThreadEntry = memo(function ThreadEntry({ entry, items, editAction }: ThreadEntryProps) {
  const { text } = items;
  if ("name" in entry) return <Reply reply={entry} items={items} />;
  const { stopped } = entry;
  if (entry.isResume) return <PromptBubble title={text("chat.limitResume.sentBy")} prompt={entry.text} />;
  return <UserMessage message={entry} text={text} editAction={stopped && editAction?.(entry, stopped)} />;
});

interface ReplyProps {
  readonly reply: ParticipantReply;
  readonly items: ItemContext;
}

function Reply({ reply, items: { text, locked, onQuote } }: ReplyProps) {
  const { name, initial, completed, sessionId, seq, stoppedByPerson } = reply;
  const cards = useCardsOf(completed ? sessionId : null, seq);
  return (
    <LinkCardsContext value={cards}>
      <MessageBubble author="coworker" name={name} initial={initial} text="">
        {reply.text !== "" && (
          <QuotableMessage
            name={name}
            label={text("chat.quoteReply.action")}
            onQuote={completed && !locked ? onQuote : undefined}
          >
            <MessageMarkdown text={reply.text} />
          </QuotableMessage>
        )}
        {stoppedByPerson && <p className="text-caption text-secondary">{text("chat.stoppedReply")}</p>}
      </MessageBubble>
    </LinkCardsContext>
  );
}
