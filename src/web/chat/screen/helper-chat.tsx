import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { useMemo } from "react";
import { useHelperRuns } from "../../coworkers/helper-runs";
import { useI18n } from "../../i18n/use-i18n";
import { useChatsView, useCoworkers, useProjects } from "../../stores/records";
import { useSessionDecisions } from "../../stores/send-queue";
import { ownerOfSession, parentOfSession } from "../../stores/session-parents";
import { useSessionList } from "../../stores/sessions";
import { initialOf } from "../../ui/page-classes";
import { usePermissionAnswers } from "../delivery/permission-reply";
import { sessionTranscriptInput } from "../delivery/session-transcript";
import { commandErrorBanner } from "../notices/command-error";
import { relayBusyBanner } from "../notices/relay-busy";
import { useCommandRetry } from "../open/command-retry";
import { useLiveText } from "../open/live-text";
import { useTranscript } from "../open/use-transcript";
import { type ChatViewSource, useChatModel } from "../open/view-source";
import { useChatViewState } from "../open/view-state";
import { MessageBubble } from "../transcript/bubbles";
import { HelperTaskText } from "../transcript/helper-card";
import { firstPersonMessageText } from "../transcript/helpers";
import { TranscriptPartsProvider, useTranscriptParts } from "../transcript/parts";
import { helperChatHeader } from "./helper-header";
import { ChatLayout, type ScreenFrame } from "./layout";
import { ChatThreadBody } from "./thread-body";

interface HelperChatScreenProps extends ScreenFrame {
  readonly sessionId: string;
}

const NOTHING_QUEUED = { messages: [], full: false };

/** What a helper of a coworker does. The person can answer what it asks, but not write to it. */
export function HelperChatScreen({ sessionId, platform, narrow }: HelperChatScreenProps) {
  const { text } = useI18n();
  const shown = { chatId: sessionId, activeId: sessionId, chat: null };
  const given = useChatModel(sessionId, NOTHING_QUEUED);
  const { source } = useChatViewState(shown, given, { historyReady: true, staged: false });
  const { status, events, harness } = source;
  const isRunning = isAtWork(status?.state);
  const task = firstPersonMessageText(events);
  const decisions = useSessionDecisions(sessionId);
  const model = useTranscript({
    ...sessionTranscriptInput({ sessionId, harness, events, decisions, status }),
    // It stands above the conversation as the helper's task.
    ...(task !== null && { firstMessage: task, firstMessageAppOwned: true }),
    streamed: useLiveText(sessionId, isRunning),
    showCoworkerReplies: "all",
  });
  const commands = useCommandRetry();
  const answers = usePermissionAnswers(sessionId, commands.run);
  const { title, agent, place } = useHelperHeader(sessionId, source);
  const { failure } = answers;
  const unsent = failure && commandErrorBanner(text, failure, { agent });
  const parts = useTranscriptParts({
    chatId: sessionId,
    sessionIds: [sessionId],
    events,
    model,
  });
  const isWorking = isRunning && !waitsForPerson(status);
  const isSilent = status?.state === "stalled";
  const work = useMemo(
    () =>
      isWorking
        ? {
            label: text(isSilent ? "chat.notResponding" : "chat.working", { agent }),
            starting: false,
            action: null,
          }
        : null,
    [isWorking, isSilent, text, agent],
  );
  return (
    <ChatLayout
      platform={platform}
      narrow={narrow}
      title={title}
      sent={0}
      notice={relayBusyBanner(text, agent, unsent, failure, commands, null)}
    >
      {/* What Mivo itself has a coworker do is told by the title. */}
      {task !== null && status?.parent_session_id && (
        <MessageBubble author="coworker" name={agent} initial={initialOf(agent)} leadLabel={place} text="">
          <HelperTaskText task={task} text={text} />
        </MessageBubble>
      )}
      <TranscriptPartsProvider parts={parts}>
        <ChatThreadBody
          harness={harness}
          sessionId={sessionId}
          model={model}
          agent={agent}
          running={isRunning}
          locked={false}
          answers={answers}
          work={work}
        />
      </TranscriptPartsProvider>
    </ChatLayout>
  );
}

function useHelperHeader(sessionId: string, { harness, status, events }: ChatViewSource) {
  const { text } = useI18n();
  // They tell who works for whom.
  useSessionList();
  const runs = useHelperRuns();
  const chats = useChatsView();
  const coworkers = useCoworkers().map(({ id, value }) => ({ id, name: value.name }));
  const title = events.findLast(({ type }) => type === "session_title");
  return helperChatHeader({
    sessionId,
    owner: ownerOfSession(sessionId),
    runs,
    chats,
    coworkers,
    harness,
    text,
    projects: useProjects(),
    parentOf: parentOfSession,
    cwd: status?.cwd ?? "",
    sessionTitle: title?.type === "session_title" ? title.payload.title : null,
  });
}
