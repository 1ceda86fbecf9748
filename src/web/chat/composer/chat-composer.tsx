import { type ReactNode, Suspense, useEffect, useMemo } from "react";
import { useOutlasts } from "../../hooks/outlasts";
import { useI18n } from "../../i18n/use-i18n";
import { useLimitCompileState } from "../../limits/chat-gates";
import { useBrainstormEnabled } from "../../stores/account";
import { onDraftEdit } from "../../stores/drafts";
import { composerState } from "../../stores/session-status";
import { lazyComponent } from "../../ui/lazy-component";
import { useReadOnly } from "../../ui/read-only";
import { keepCoworkerAwake } from "../delivery/awake";
import { steeringLabels } from "../delivery/steering";
import { limitsPlaceholder } from "../notices/first-message-limits";
import { useMoveNote } from "../notices/move-note";
import { useOpenChat } from "../open/open-chat";
import { useChatCall } from "./call/chat-call";
import { DraftComposer } from "./draft-composer";
import type { FocusRequest } from "./input";
import { ChatModeControl } from "./mode-picker";
import { useRecipients } from "./recipients";
import { useComposerSend } from "./send";

const BrainstormCall = lazyComponent(async () => (await import("./call/call")).BrainstormCall);

/** Nearly every message has arrived by then. */
const SLOW_SENDING_MS = 5000;

interface ChatComposerProps {
  /**
   * Tells who answers; it must stay the same element. Null where the person only writes: whoever changes a coworker has
   * no AI app or mode to choose.
   */
  readonly aside: ReactNode;
}

const MODE_CONTROL = <ChatModeControl />;

/** Where the person writes to the open chat's coworker. */
export function ChatComposer({ aside }: ChatComposerProps) {
  const { text } = useI18n();
  const open = useOpenChat();
  const { chatId, chat, source, model, history, capacity, commands, draft, writing, running } = open;
  const { agent, archived, status, outgoing } = source;
  const isReadOnly = useReadOnly();
  const isPlain = aside === null;
  const recipients = useRecipients(open);
  const send = useComposerSend(open);
  const awaitedId = recipients[0]?.chatId ?? chatId;
  useEffect(() => onDraftEdit(draft.id, () => keepCoworkerAwake(awaitedId)), [awaitedId, draft.id]);
  const isForAgent = recipients.some((one) => one.chatId === chatId);
  const isAgentFree = open.turnFinished || open.waitsForPerson;
  const { sendTitle, workingHint } = steeringLabels(
    text,
    recipients.filter((one) => one.chatId !== chatId || !isAgentFree),
  );
  const waitingNote = useMoveNote();
  // In a thread the message itself says so.
  const isOnItsWay = chat?.thread_id === null && outgoing.some(({ pending }) => pending);
  const isSlow = useOutlasts(isOnItsWay, SLOW_SENDING_MS);
  const sending = text(isSlow ? "chat.composer.stillSending" : "chat.composer.sending");
  const pendingLabel = isOnItsWay ? (waitingNote ?? sending) : undefined;
  const isFull = composerState(archived, capacity.full, running) === "full";
  // In a thread the person can still write to others.
  const isDisabled = isReadOnly || (isFull && chat?.thread_id === null);
  const isEmpty = model.turns.length === 0 && model.queued.length === 0;
  const compile = useLimitCompileState(chat?.coworker_id ?? null, chat?.project_id ?? null);
  const placeholder = isReadOnly
    ? text("web.copy.placeholder")
    : text(
        limitsPlaceholder(compile, chat) ??
          (isFull ? "chat.composer.queueFull" : isPlain ? "change.composer" : "chat.composer.placeholder"),
        { agent },
      );
  const { wanted } = writing;
  // Nobody answers a call before the first message, which may wait for an AI app's quota.
  const isFirstHeld = status?.state === "done" && chat?.first_delivery_state === "quota";
  const call = useChatCall(open);
  const onCall = isDisabled || isFirstHeld || isPlain ? null : call.start;
  const isHeld = commands.inFlight;
  const voiceStart = useMemo(() => onCall && { agent, onStart: onCall, isHeld }, [agent, onCall, isHeld]);
  const focusRequest = useMemo(
    (): FocusRequest | null => wanted && { caret: draft.read().text.length, writes: wanted.writes },
    [wanted, draft],
  );
  const sendDisabled = !history.ready || (isFull && isForAgent) || commands.inFlight;
  const keyHint = history.ready && isEmpty;
  const composer = useMemo(
    () => ({
      label: text(isPlain ? "training.composer.label" : "chat.composer.label", { agent }),
      placeholder,
      onChange: draft.set,
      onBlur: draft.flush,
      onSend: send,
      sendLabel: text("chat.composer.send"),
      sendTitle,
      workingHint,
      pendingLabel,
      keyHint,
      sendDisabled,
      disabled: isDisabled,
      focusRequest,
      ...(!isPlain && { mode: MODE_CONTROL, aside }),
      ...(voiceStart && { voiceStart }),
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
      keyHint,
      sendDisabled,
      isDisabled,
      focusRequest,
      isPlain,
      aside,
      voiceStart,
    ],
  );
  const hasVoice = useBrainstormEnabled();
  const coworkerId = chat?.coworker_id;
  const called = useMemo(
    () => (hasVoice && coworkerId && !archived && !isPlain ? { id: chatId, agent, coworkerId } : undefined),
    [hasVoice, coworkerId, archived, isPlain, chatId, agent],
  );
  const message = (
    <DraftComposer
      called={called}
      composer={composer}
      draft={draft}
      thread={chat?.thread_id ? { threadId: chat.thread_id, coworkerId: chat.coworker_id } : null}
    />
  );
  if (!call.begun) return message;
  return (
    <Suspense fallback={message}>
      <BrainstormCall call={call.begun} message={composer} onEnd={call.end} again={call.again} />
    </Suspense>
  );
}
