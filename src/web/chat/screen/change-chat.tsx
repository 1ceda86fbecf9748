import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { useEffect, useMemo } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { useLimitContext } from "../../limits/context";
import { LimitProposalCard } from "../../limits/proposals/card";
import { activeSessionOf, findChat } from "../../stores/records";
import { getSessionStatus } from "../../stores/sessions";
import { ScheduleLoginWatcher } from "../../tasks/start-at-login";
import { NamedAvatar } from "../../ui/avatar";
import { useReadOnly } from "../../ui/read-only";
import { AttachmentOfferProvider } from "../attachments/offer";
import { DraftComposer } from "../composer/draft-composer";
import { useComposerSend } from "../composer/send";
import { OpenChatProvider, useOpenChat } from "../open/open-chat";
import { STATUS_ROW } from "../transcript/scroll";
import { WaitingAnnouncement } from "./announcement";
import { useChatBanners } from "./banners";
import { changeChatKey, forgetChangeChat } from "./change-chats";
import { ChangeContextCard } from "./change-context";
import { OpenTeam } from "./chat-screen";
import { ChatLayout, type ScreenFrame } from "./layout";
import { ProgressTimer } from "./progress-timer";
import { ChatTranscript } from "./transcript";
import { useWorkingLine } from "./working-line";

interface TrainingChatProps extends ScreenFrame {
  readonly chatId: string;
  readonly change: ChangeContext | undefined;
}

/** A chat in which the person has a coworker change something about itself. */
export function TrainingChat({ chatId, change = {}, ...frame }: TrainingChatProps) {
  useEffect(
    () => () => {
      const chat = findChat(chatId)?.value;
      const status = getSessionStatus(activeSessionOf(chatId));
      // The next visit gets a chat that can still do something.
      if (chat && status && !isOpenSessionState(status.state))
        forgetChangeChat(changeChatKey(chat.coworker_id, change));
    },
    [chatId, change],
  );
  return (
    <OpenChatProvider chatId={chatId} hasEngineMenu={false}>
      <OpenTeam>
        <ChangeChatParts {...frame} change={change} />
      </OpenTeam>
    </OpenChatProvider>
  );
}

function ChangeChatParts({ change, ...frame }: ScreenFrame & { readonly change: ChangeContext }) {
  const { text } = useI18n();
  const { chatId, chat, source, delivery, draft, writing, running, ...open } = useOpenChat();
  const { agent, archived, status, harness } = source;
  const { banner, notice } = useChatBanners();
  useLimitContext(chatId);
  const work = useWorkingLine();
  const draftId = useReadOnly() || archived ? null : draft.id;
  const isPersonsTurn =
    status?.state === "done" && open.dones > 0 && !work && !banner && !notice && !archived;
  return (
    <ChatLayout
      {...frame}
      title={text("change.kind")}
      participants={<NamedAvatar name={agent} />}
      banner={banner}
      notice={notice}
      work={work}
      sent={writing.sent}
      draftId={draftId}
      composer={archived ? null : <ChangeComposer />}
    >
      <ProgressTimer harness={harness} events={open.activeEvents} active={running && !open.waitsForPerson} />
      <ChangeContextCard change={change} />
      <AttachmentOfferProvider draftId={draftId}>
        <ChatTranscript work={work} />
      </AttachmentOfferProvider>
      {!archived && <LimitProposalCard sessionId={chatId} />}
      {isPersonsTurn && (
        <p {...STATUS_ROW} className="text-secondary text-small">
          {text("training.yourTurn", { agent })}
        </p>
      )}
      <WaitingAnnouncement />
      {chat && <ScheduleLoginWatcher coworkerId={chat.coworker_id} />}
    </ChatLayout>
  );
}

/** Only words and files: whoever changes a coworker has no AI app or mode to choose. */
function ChangeComposer() {
  const { text } = useI18n();
  const open = useOpenChat();
  const { source, history, commands, delivery, draft, writing } = open;
  const { agent, outgoing } = source;
  const isReadOnly = useReadOnly();
  const send = useComposerSend(open);
  const onItsWay = outgoing.findLast(({ pending }) => pending);
  const { wanted } = writing;
  const focusRequest = useMemo(() => wanted && { caret: draft.read().text.length }, [wanted, draft]);
  const sendDisabled = !history.ready || delivery.firstDeliveryPending || commands.inFlight;
  const composer = useMemo(
    () => ({
      label: text("training.composer.label", { agent }),
      placeholder: text(isReadOnly ? "web.copy.placeholder" : "change.composer", { agent }),
      onChange: draft.set,
      onBlur: draft.flush,
      onSend: send,
      sendLabel: text("chat.composer.send"),
      sendDisabled,
      focusRequest,
    }),
    [text, agent, isReadOnly, draft, send, sendDisabled, focusRequest],
  );
  return (
    <DraftComposer
      composer={composer}
      draft={draft}
      sending={onItsWay ? (onItsWay.message.personText ?? onItsWay.message.text) : null}
    />
  );
}
