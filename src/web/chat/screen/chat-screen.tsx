import { memo, useCallback, useEffect, useMemo, useState } from "react";
import { folderLabel } from "../../coworkers/folders";
import type { WindowPlatform } from "../../device/platform";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { useRelayWaitSeconds } from "../../runtime/relay-waits";
import { chatDraftKey } from "../../stores/drafts";
import { useSessionDecisions } from "../../stores/send-queue";
import { composerState, stopKind, workingLabel } from "../../stores/session-status";
import { useNoSavedEvents } from "../../sync/copied-sessions";
import { useCompactHeader } from "../../ui/page-chrome";
import { useReadOnly } from "../../ui/read-only";
import { DraftComposer } from "../composer/draft-composer";
import type { FocusRequest } from "../composer/input";
import { useComposerSend } from "../composer/send";
import { useUnconfirmedDraftRetry } from "../composer/unconfirmed-draft";
import { useDraftActions } from "../composer/use-draft";
import { useChatDelivery } from "../delivery/chat-delivery";
import { usePermissionAnswers } from "../delivery/permission-reply";
import { cancelQueuedSend, steeringLabels } from "../delivery/send-now";
import { useChatNotice } from "../notices/chat-notice";
import { useCommandRetry } from "../notices/command-retry";
import type { WorkInProgress } from "../notices/working-indicator";
import { useLiveText } from "../transcript/live-text";
import { transcriptFocus } from "../transcript/model/focus";
import { useTranscript } from "../transcript/use-transcript";
import { chatBanners } from "./banners";
import { useFirstMessage } from "./first-message";
import { historyBanner } from "./history-state";
import { ChatLayout, type WorkingLine } from "./layout";
import { HistoryMissingNote, NoteBox } from "./notes";
import { useChatScreenData } from "./screen-data";
import { StopButton } from "./stop-button";
import { ChatThreadBody } from "./thread-body";
import { chatSessionIds } from "./view-source";
import { useChatViewState } from "./view-state";

interface ChatScreenProps {
  /** The chat's id, which is its first session's. */
  readonly sessionId: string;
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
  /** The event to which a link led, and its session. */
  readonly at?: number | undefined;
  readonly atSessionId?: string | undefined;
  readonly searchQuery?: string | undefined;
}

/** One chat with a coworker. */
export const ChatScreen = memo(function ChatScreen(props: ChatScreenProps) {
  const { sessionId: chatId, platform, narrow, at, atSessionId = chatId, searchQuery } = props;
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  const data = useChatScreenData(chatId);
  const { chat, activeId, queue, capacity, history } = data;
  const view = useChatViewState({ chatId, activeId, chat }, data.source, {
    historyReady: history.ready,
    staged: false,
    at,
  });
  const { source, dones, turnFinished } = view;
  const { agent, archived, status, outgoing } = source;

  const draft = useDraftActions(chatDraftKey(chatId));
  const caretAtEnd = (): FocusRequest => ({ caret: draft.read().text.length });
  // On a phone the keyboard would cover what the person came to read.
  const isPhone = useCompactHeader();
  const [focusRequest, setFocusRequest] = useState(() => (isPhone || at !== undefined ? null : caretAtEnd()));
  const resumeWriting = useStableCallback(() => {
    if (!isPhone) setFocusRequest(caretAtEnd());
  });
  const commands = useCommandRetry();
  const answers = usePermissionAnswers(activeId, commands.run, resumeWriting);

  const isRunning = status?.state === "running";
  const asks = status?.pending_permission ?? null;
  const question = status?.pending_question ?? null;
  const questionId = question?.request_id;
  // The answer took the button that had the focus with it.
  useEffect(() => {
    if (questionId === undefined) return;
    return () => {
      if (document.activeElement === document.body) resumeWriting();
    };
  }, [questionId, resumeWriting]);
  const waitsForPerson = (asks !== null && asks.request_id !== answers.answering) || question !== null;
  const delivery = useChatDelivery(source, { chatId, activeId, chat, queue }, waitsForPerson, commands);

  const streamed = useLiveText(activeId, isRunning);
  const decisions = useSessionDecisions(activeId);
  const model = useTranscript({
    sessionId: activeId,
    harness: source.harness,
    project: source.project || folderLabel(status?.cwd ?? ""),
    events: source.events,
    ...(source.segments && { segments: source.segments }),
    ...(history.older && { olderHistory: history.older }),
    outgoing,
    decisions,
    streamed,
    ...(status && {
      pending: status.pending ?? [],
      openRequestId: asks?.request_id ?? null,
      pendingQuestion: question,
      cwd: status.cwd,
    }),
    ...useFirstMessage(chat),
  });

  // What the coworker does

  const { starting } = delivery;
  const isActive = starting || capacity.full || (isRunning && !turnFinished);
  const isUpdating = history.loading || (!isReadOnly && !history.ready && history.failed === null);
  const label = isUpdating
    ? text("chat.history.loading")
    : workingLabel(text, agent, delivery.startCue, false, null, streamed !== null);

  const stop = useStableCallback(() => {
    setFocusRequest(caretAtEnd());
    commands.clear();
    delivery.resumer.stop();
  });
  const work = useMemo((): WorkInProgress | null => {
    if (isUpdating) return { label, starting: false, action: null };
    if (!isActive || isReadOnly || archived) return null;
    const action = <StopButton agent={agent} onStop={stop} />;
    return { label: waitsForPerson ? null : label, starting, action };
  }, [isUpdating, isActive, isReadOnly, archived, waitsForPerson, starting, label, agent, stop]);
  const working: WorkingLine | undefined =
    work && work.label !== null
      ? { label: work.label, jumpTitle: text("chat.jumpToLatest"), action: work.action }
      : undefined;

  // What the person sends

  const [sent, setSent] = useState(0);
  const sending = { chatId, flight: commands, carrier: delivery.resumer, draft, dones };
  const send = useComposerSend({ ...sending, beforeSend: () => setSent((count) => count + 1) });
  const resend = useUnconfirmedDraftRetry(sending, history.ready, source.events);
  const { pendingLabel, sendTitle, workingHint } = steeringLabels(
    turnFinished ? null : status,
    agent,
    text,
    outgoing,
  );
  // The draft still holds what was delivered until the command ends.
  const onItsWay = outgoing.findLast(({ pending }) => pending ?? commands.inFlight);
  const isFull = composerState(archived, capacity.full, isRunning) === "full";
  const isDisabled = isReadOnly || isFull;
  const isEmpty = model.turns.length === 0 && model.queued.length === 0;
  const placeholder = isReadOnly
    ? text("web.copy.placeholder")
    : text(isFull ? "chat.composer.queueFull" : "chat.composer.placeholder", { agent });
  const composer = useMemo(
    () => ({
      label: text("chat.composer.label", { agent }),
      placeholder,
      onChange: draft.set,
      onBlur: draft.flush,
      onSend: send,
      sendLabel: text("chat.composer.send"),
      sendTitle,
      workingHint,
      pendingLabel,
      keyHint: history.ready && isEmpty,
      sendDisabled: !history.ready || delivery.firstDeliveryPending || commands.inFlight,
      disabled: isDisabled,
      focusRequest,
    }),
    [
      text,
      agent,
      placeholder,
      draft,
      send,
      sendTitle,
      workingHint,
      pendingLabel,
      history.ready,
      isEmpty,
      delivery.firstDeliveryPending,
      commands.inFlight,
      isDisabled,
      focusRequest,
    ],
  );

  const waitSeconds = useRelayWaitSeconds();
  const { banner, notice } = chatBanners(text, {
    chatId,
    agent,
    folder: status?.cwd,
    notice: useChatNotice({
      chatId,
      harness: source.harness,
      agent,
      events: view.activeEvents,
      status,
      failure: delivery.failure,
      archived,
      running: isRunning || starting,
      dones,
    }),
    block: delivery.banner,
    queued: capacity.count,
    recovered: queue.recovered,
    failure: delivery.failure,
    commands,
    waitSeconds,
    onRetry: delivery.retryFirstMessage ?? resend,
    history: historyBanner(text, chatId, history),
  });

  const isMissing = useNoSavedEvents(chatSessionIds(chat, chatId)) && isReadOnly;
  const onCancelMessage = useCallback(
    (key: string, sessionId?: string) => cancelQueuedSend(chatId, key, sessionId),
    [chatId],
  );
  return (
    <ChatLayout
      platform={platform}
      narrow={narrow}
      title={source.title}
      banner={banner}
      notice={notice && delivery.resumer.notice(notice, text("common.tryAgain"))}
      working={working}
      sent={sent}
      composer={
        archived ? null : (
          <DraftComposer
            composer={composer}
            draftId={chatDraftKey(chatId)}
            sending={onItsWay ? (onItsWay.options?.personText ?? onItsWay.text) : null}
          />
        )
      }
    >
      {isMissing ? (
        <NoteBox title={text("web.copy.missing.title")} body={text("web.copy.missing.body")} />
      ) : (
        <>
          {history.missing && <HistoryMissingNote />}
          <ChatThreadBody
            model={model}
            agent={agent}
            running={isRunning || status?.state === "stalled"}
            ended={status ? stopKind(status.state) : null}
            locked={!history.ready || archived}
            answers={answers}
            work={work}
            onCancelMessage={onCancelMessage}
            focus={transcriptFocus(source, model.turns, at, atSessionId, searchQuery)}
          />
        </>
      )}
    </ChatLayout>
  );
});
