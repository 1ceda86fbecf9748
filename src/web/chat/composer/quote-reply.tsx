import { useStableCallback } from "../../hooks/stable-callback";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import {
  type Draft,
  draftAttachmentsFromUploads,
  isSameAttachment,
  joinDrafts,
  textBehind,
} from "../../stores/draft";
import type { Message } from "../../stores/message";
import { findCoworker } from "../../stores/records";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { takeBackOwed } from "../delivery/thread/owed";
import type { OpenChat } from "../open/open-chat";
import type { TurnUserMessage } from "../transcript/model/model";
import { namedIn } from "./mentions";

/** The text with the selected lines quoted behind it, and room to answer them. */
export function quoteIntoMessage(current: string, selected: string): string {
  const lines = selected.split(/\r\n|\r|\n/);
  const isFilled = (line: string) => /\S/.test(line);
  const first = lines.findIndex(isFilled);
  if (first === -1) return current;
  const quoted = lines.slice(first, lines.findLastIndex(isFilled) + 1).map((line) => `> ${line}`);
  return [...(current === "" ? [] : [current, ""]), ...quoted, "", ""].join("\n");
}

/** The words with the name of the coworker for whom they are, where they do not have it already. */
function naming(
  coworkerId: string | undefined,
  { text }: Pick<Draft, "text">,
): Pick<Draft, "text" | "mentions"> {
  const coworker = findCoworker(coworkerId);
  if (!coworker) return { text, mentions: [] };
  const name = `@${coworker.value.name}`;
  const mentions = [{ id: coworker.id, offset: 0, length: name.length }];
  const isNamed = namedIn({ text, mentions }).includes(coworker.id);
  return { text: isNamed ? text : `${name} ${text}`, mentions };
}

type EditedMessage = Pick<TurnUserMessage, "seq" | "text" | "attachments" | "personText">;

/** Where a message stands, and in a thread whose it is. */
interface EditedPlace {
  readonly origin?: { readonly sessionId: string };
  readonly recipient?: { readonly chatId: string; readonly coworkerId: string };
}

/** What brings words from the open chat's transcript into its composer. */
export function useQuoteReply({ chatId, activeId, chat, draft, writing }: OpenChat) {
  const { text } = useI18n();
  const quote = useStableCallback((selected: string) => {
    draft.set(quoteIntoMessage(draft.read().text, selected));
    writing.begin();
  });
  const edit = useStableCallback((message: EditedMessage, { origin, recipient }: EditedPlace) => {
    const { seq, attachments = [], personText } = message;
    const source = seq
      ? { chat_id: recipient?.chatId ?? chatId, session_id: origin?.sessionId ?? activeId, seq }
      : undefined;
    const names = { image: text("chat.attachments.image"), document: text("chat.attachments.document") };
    const stopped = draftAttachmentsFromUploads(message.text, attachments, names, source, personText);
    const coworkerId = recipient?.coworkerId ?? (chat?.thread_id ? chat.coworker_id : undefined);
    // It goes to the same teammate again.
    const isForOther = coworkerId !== chat?.coworker_id;
    const { text: words, mentions } = isForOther ? naming(coworkerId, stopped) : { ...stopped, mentions: [] };
    const current = draft.read();
    const isThere =
      textBehind(current.text, words) !== null &&
      stopped.attachments.every((file) => current.attachments.some((one) => isSameAttachment(one, file)));
    if (!isThere) {
      // What the person has written since then stays, behind it.
      const whole = joinDrafts({ ...current, ...stopped, text: words, mentions }, current);
      draft.setMessage(whole.text, whole.mentions);
      draft.setAttachments(whole.attachments);
    }
    writing.begin();
  });
  const address = useStableCallback((coworkerId: string) => {
    const current = draft.read();
    const { text: words, mentions } = naming(coworkerId, current);
    draft.setMessage(words, [...mentions, ...current.mentions]);
  });
  const takeBack = useStableCallback((message: Message) => {
    void takeBackOwed(chatId, message, true);
    writing.begin();
  });
  return { quote, edit, address, takeBack };
}

/** Stands under a message that the person can change and send again. */
export const editMessageButton = (text: I18n["text"], onClick: () => void) => (
  <Button variant="ghost" size="sm" track="chat.editMessage.action" onClick={onClick}>
    <Icon name="pencil" size={14} />
    {text("chat.editMessage.action")}
  </Button>
);
