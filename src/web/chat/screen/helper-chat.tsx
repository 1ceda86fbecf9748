import { useMemo } from "react";
import type { WindowPlatform } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import { useSessionDecisions } from "../../stores/send-queue";
import { stopKind } from "../../stores/session-status";
import { usePermissionAnswers } from "../delivery/permission-reply";
import { useCommandRetry } from "../open/command-retry";
import { useLiveText } from "../open/live-text";
import { useTranscript } from "../open/use-transcript";
import { useChatModel } from "../open/view-source";
import { useChatViewState } from "../open/view-state";
import { ChatLayout } from "./layout";
import { ChatThreadBody } from "./thread-body";

interface HelperChatScreenProps {
  readonly sessionId: string;
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
}

const NOTHING_QUEUED = { messages: [], full: false };

/** What a helper of a coworker does. The person can answer what it asks, but not write to it. */
export function HelperChatScreen({ sessionId, platform, narrow }: HelperChatScreenProps) {
  const { text } = useI18n();
  const shown = { chatId: sessionId, activeId: sessionId, chat: null };
  const given = useChatModel(sessionId, NOTHING_QUEUED);
  const { source } = useChatViewState(shown, given, { historyReady: true, staged: false });
  const { status, events, harness } = source;
  const isRunning = status?.state === "running";
  const model = useTranscript({
    sessionId,
    harness,
    events,
    outgoing: NOTHING_QUEUED.messages,
    decisions: useSessionDecisions(sessionId),
    streamed: useLiveText(sessionId, isRunning),
    showCoworkerReplies: true,
    ...(status && {
      openRequestId: status.pending_permission?.request_id ?? null,
      pendingQuestion: status.pending_question ?? null,
      cwd: status.cwd,
    }),
  });
  const commands = useCommandRetry();
  const answers = usePermissionAnswers(sessionId, commands.run);
  const agent = text("chat.helper.someone");
  const isWorking = isRunning && !status.pending_permission && !status.pending_question;
  const work = useMemo(
    () => (isWorking ? { label: text("chat.working", { agent }), starting: false, action: null } : null),
    [isWorking, text, agent],
  );
  return (
    <ChatLayout platform={platform} narrow={narrow} title={agent} sent={0}>
      <ChatThreadBody
        folder={status?.cwd}
        model={model}
        agent={agent}
        running={isRunning || status?.state === "stalled"}
        ended={status ? stopKind(status.state) : null}
        locked={false}
        answers={answers}
        work={work}
      />
    </ChatLayout>
  );
}
