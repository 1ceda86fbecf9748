import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { useEffect } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { LimitProposalCard } from "../../limits/proposals/card";
import { activeSessionOf, findChat } from "../../stores/records";
import { getSessionStatus } from "../../stores/sessions";
import { ScheduleLoginWatcher } from "../../tasks/start-at-login";
import { NamedAvatar } from "../../ui/avatar";
import { useReadOnly } from "../../ui/read-only";
import { AttachmentOfferProvider } from "../attachments/offer";
import { OpenChatProvider, useOpenChat } from "../open/open-chat";
import { STATUS_ROW } from "../transcript/scroll";
import { ChatAnnouncements } from "./announcement";
import { useChatBanners } from "./banners";
import { changeChatKey, forgetChangeChat } from "./change-chats";
import { ChangeContextCard } from "./change-context";
import { OpenTeam } from "./chat-screen";
import { ChatLayout, type ScreenFrame } from "./layout";
import { ChatMessageBox } from "./message-box";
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
  const { chatId, chat, source, draft, writing, running, ...open } = useOpenChat();
  const { agent, archived, status, harness } = source;
  const { banner, notice } = useChatBanners();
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
      composer={<ChatMessageBox aside={null} />}
    >
      <ProgressTimer harness={harness} events={open.activeEvents} active={running && !open.waitsForPerson} />
      <ChangeContextCard change={change} />
      <AttachmentOfferProvider draftId={draftId}>
        <ChatTranscript work={work} />
      </AttachmentOfferProvider>
      {!archived && <LimitProposalCard sessionId={chatId} onDecided={writing.resume} />}
      {isPersonsTurn && (
        <p {...STATUS_ROW} className="text-secondary text-small">
          {text("training.yourTurn", { agent })}
        </p>
      )}
      <ChatAnnouncements />
      {chat && <ScheduleLoginWatcher coworkerId={chat.coworker_id} />}
    </ChatLayout>
  );
}
