import type { Chat } from "@mivo/shared/records/chat";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { useDraftMentions } from "../../stores/drafts";
import { useChats, useCoworkers, useThreads } from "../../stores/records";
import { useCompactHeader } from "../../ui/page-chrome";
import type { DraftActions } from "../open/draft-actions";
import type { ComposerProps } from "./input";
import { MentionPicker } from "./mention-picker";
import { type Mention, peopleFor, stillNamed } from "./mentions";
import type { CalledChat } from "./phone-call/start";

/** What a message box is called, or says while it is empty: where there is room, also how to mention somebody. */
export const composerLabel = (text: I18n["text"], agent: string, short: boolean): string =>
  text(short ? "chat.composer.label" : "newChat.mentionPlaceholder", { agent });

export interface ThreadPlace {
  /** Null for one that begins with this message. */
  readonly threadId: Chat["thread_id"];
  /** In whose chat the person writes. */
  readonly coworkerId: string;
}

interface ThreadComposerProps extends ThreadPlace {
  readonly draft: DraftActions;
  readonly composer: Omit<ComposerProps, "value">;
  readonly value: string;
  readonly called?: CalledChat | undefined;
}

/** The message box of a thread, in which the person can turn to each coworker. */
export function ThreadComposerSlot(props: ThreadComposerProps) {
  const { threadId, coworkerId, draft, composer, value } = props;
  const { text } = useI18n();
  const isPhone = useCompactHeader();
  const coworkers = useCoworkers();
  const known = useThreads().find(({ id }) => id === threadId);
  const recipient = coworkers.find(({ id }) => id === coworkerId) ?? null;
  const memberIds = useChats().flatMap(({ value: chat }) =>
    threadId !== null && chat.thread_id === threadId ? [chat.coworker_id] : [],
  );
  const chosen = useDraftMentions(draft.id);
  const change = (typed: string, added: readonly Mention[] = []) =>
    draft.setMessage(typed, stillNamed(typed, [...added, ...chosen], peopleFor(draft.read())));
  return (
    <MentionPicker
      {...composer}
      {...(recipient && { label: text("chat.composer.label", { agent: recipient.value.name }) })}
      called={props.called}
      placeholder={
        composer.disabled || !recipient
          ? composer.placeholder
          : composerLabel(text, recipient.value.name, isPhone)
      }
      value={value}
      chosen={chosen}
      memberIds={memberIds}
      recipient={recipient}
      leadId={known ? known.value.lead_coworker_id : coworkerId}
      onChange={change}
    />
  );
}
