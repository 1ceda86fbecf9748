import { memo, type ReactNode } from "react";
import { initialOf } from "../../ui/page-classes";
import { LinkCardsContext } from "../markdown/body";
import { BESIDE_AVATAR_CLASS, MessageBubble } from "./bubbles";
import { HelperSessionCard } from "./helpers-card";
import type { ItemContext } from "./item-list";
import { useCardsOf } from "./message-cards";
import { useHelpersOfTurn, useOpenParts } from "./parts";
import { PermissionGroup } from "./permission/card";
import { TypingIndicator } from "./status-lines";
import { type AddressedMessage, inTime, type ParticipantReply } from "./thread-team/lists";
import { UserMessage } from "./user-message";

interface TurnNeighboursProps {
  /** Which of the chat's turns it is. */
  readonly index: number;
  readonly isLast: boolean;
  readonly harness: string;
  readonly items: ItemContext;
  /** The turn itself. */
  readonly children: ReactNode;
}

/** A turn with what others did around it: the coworker's helpers, and in a thread the other teammates. */
export function TurnNeighbours({ index, isLast, harness, items, children }: TurnNeighboursProps) {
  const helpers = useHelpersOfTurn(index, isLast);
  const { helpers: withCards, team, queue } = useOpenParts();
  const { addressed, replies, working } = team;
  // A helper's own helper has no card here.
  const asking = isLast ? queue?.helper : null;
  const isAskedInCard = withCards.some(({ sessionId }) => sessionId === asking?.sessionId);
  const talk = [...addressed, ...replies].sort(inTime);
  const before = talk.filter(({ beforeTurn }) => beforeTurn === index);
  const after = isLast ? talk.filter(({ beforeTurn }) => beforeTurn > index) : [];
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
        <ThreadEntry key={entry.key} entry={entry} items={items} />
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

interface ThreadEntryProps {
  readonly entry: AddressedMessage | ParticipantReply;
  readonly items: ItemContext;
}

/** What the person wrote to a teammate, or a teammate to the person. */
const ThreadEntry = memo(function ThreadEntry({ entry, items: { text } }: ThreadEntryProps) {
  return "name" in entry ? <Reply reply={entry} text={text} /> : <UserMessage message={entry} text={text} />;
});

interface ReplyProps {
  readonly reply: ParticipantReply;
  readonly text: ItemContext["text"];
}

function Reply({ reply, text }: ReplyProps) {
  const { name, initial, completed, sessionId, seq, stoppedByPerson } = reply;
  const cards = useCardsOf(completed ? sessionId : null, seq);
  return (
    <LinkCardsContext value={cards}>
      <MessageBubble author="coworker" name={name} initial={initial} text={reply.text}>
        {stoppedByPerson && <p className="text-caption text-secondary">{text("chat.stoppedReply")}</p>}
      </MessageBubble>
    </LinkCardsContext>
  );
}
