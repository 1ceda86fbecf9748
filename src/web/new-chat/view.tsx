import { type ReactNode, Suspense, useEffect, useMemo, useState } from "react";
import { DraftComposer } from "../chat/composer/draft-composer";
import type { FocusRequest } from "../chat/composer/input";
import type { Row } from "../chat/delivery/start/planner";
import { useRefusedStarts } from "../chat/delivery/start/refused";
import { firstNotice } from "../chat/notices/order";
import {
  ChatPanelPlace,
  PanelProvider,
  type TaskRunner,
  useChatTasks,
  useIsPanelBeside,
} from "../chat/panel/chat-panel";
import { ChatLayout, type ScreenFrame } from "../chat/screen/layout";
import { StopButton } from "../chat/screen/stop-button";
import { UserBubble } from "../chat/transcript/user-bubble";
import type { StartFailure } from "../coworkers/start-result";
import { aiAppName } from "../engines/apps/names";
import { doubtUsageLimit, useEngineWatch } from "../engines/apps/watch";
import { useStableCallback } from "../hooks/stable-callback";
import { useI18n } from "../i18n/use-i18n";
import { useLimitCompileState } from "../limits/chat-gates";
import { newChatHash } from "../router/hashes";
import { navigate } from "../router/router";
import { useRuntimeClient } from "../stores/current-runtime";
import { currentDraft } from "../stores/drafts";
import type { Message } from "../stores/message";
import type { TaskItem } from "../tasks/coworker-tasks";
import { runNowPrompt } from "../tasks/run-prompt";
import { ScheduleLoginWatcher } from "../tasks/start-at-login";
import { TaskQuickStarts } from "../tasks/views/task-rows";
import { Avatar } from "../ui/avatar";
import { Banner } from "../ui/banner";
import { lazyComponent, usePreload } from "../ui/lazy-component";
import { useCompactHeader } from "../ui/page-chrome";
import { initialOf, SCREEN_TITLE_CLASS } from "../ui/page-classes";
import { useReadOnly } from "../ui/read-only";
import { useErrorToast } from "../ui/toasts";
import { useVoiceModel } from "../voice/model-controls";
import { BelowTitleBar } from "../window/chrome";
import { engineNote, type NewChatEngine } from "./engine-choice";
import { NewChatEngineControl } from "./engine-control";
import { chatStartFailureCopy, startFailureBanner } from "./failure-copy";
import { notReadyBanner } from "./not-ready";
import type { NewChatStarting, Start } from "./start";
import { StartingStatus } from "./starting-status";

/** Few messages are refused. */
const RefusedMessages = lazyComponent(async () => (await import("./refused-messages")).RefusedMessages);
const PANEL = <ChatPanelPlace />;
/** The Runtime knew better than the page which AI apps are ready. */
const ENGINE_REFUSALS: ReadonlySet<string> = new Set(["login_required", "no_harness_available"]);

export function UnavailableChat() {
  const { text } = useI18n();
  const key = "newChat.unavailable.title";
  const title = text(key);
  return (
    <BelowTitleBar>
      <div className="p-space-24">
        <Banner
          tone="error"
          icon="triangle-alert"
          title={title}
          detail={text("newChat.unavailable.body")}
          report={{ title, code: "newChat.unavailable", key }}
        />
      </div>
    </BelowTitleBar>
  );
}

interface NewChatViewProps extends ScreenFrame {
  readonly coworker: Row<"coworkers">;
  readonly choice: NewChatEngine;
  readonly chat: NewChatStarting;
  /** The project that the chat will be in. */
  readonly project?: Row<"projects">;
  /** Stands below the heading until the message has set out. */
  readonly children?: ReactNode;
}

/** Where a person writes the first message of a chat, and sees it set out. */
export function NewChatView({ coworker, choice, chat, project, children, ...frame }: NewChatViewProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const isReadOnly = useReadOnly();
  const isPhone = useCompactHeader();
  const isConnected = useRuntimeClient() !== null;
  const agent = coworker.value.name;
  const waitsForLimits = useLimitCompileState(coworker.id, project?.id ?? null) === "waiting";
  const { engine, engines } = choice;
  const { draft, start, state } = chat;
  const isStarting = state.phase === "starting";
  const failure = state.phase === "writing" && !waitsForLimits ? state.failure : null;
  useStartFailureToasts(failure, start.again);
  const refused = useRefusedStarts(draft.id);
  const isRefused = [failure, ...refused.map((one) => one.failure)].some(
    (one) => one?.kind === "runtime" && ENGINE_REFUSALS.has(one.error.code),
  );
  useEngineWatch(engines.reason !== null || isRefused ? engine : null, isRefused);
  useEffect(() => {
    if (engines.reason === null) start.unblock();
  }, [engines.reason, start]);

  const caretAtEnd = (): FocusRequest => ({ caret: draft.read().text.length });
  // On a phone the keyboard would cover the screen before the person has seen it.
  const [focusRequest, setFocusRequest] = useState(() => (isPhone ? null : caretAtEnd()));
  const stop = useStableCallback(() => {
    start.stop();
    setFocusRequest(caretAtEnd());
  });

  const edit = useStableCallback((message: Message) => {
    const coworkerId = currentDraft(message.draftId ?? "").destination?.coworker_id;
    start.takeBack(message);
    if (project && coworkerId !== undefined && coworkerId !== coworker.id)
      navigate(newChatHash(project.id, coworkerId));
    setFocusRequest(caretAtEnd());
  });
  usePreload(RefusedMessages, isStarting || refused.length > 0);

  const [openRequest, setOpenRequest] = useState(0);
  const onOpenPicker = () => setOpenRequest(openRequest + 1);
  const isHeld = state.phase === "held";
  const isNotReady = waitsForLimits || (engines.reason !== null && !engines.limit);
  const placeholder = (): string => {
    if (isReadOnly) return text("web.copy.placeholder");
    if (waitsForLimits) return text("limits.compile.composerWaiting");
    return engines.login
      ? text("chat.composer.loggedOut", { engine: aiAppName(engine) })
      : text("chat.composer.placeholder", { agent });
  };
  const isBusy = isStarting || isHeld || isNotReady || engines.limit !== null;
  const hasVoice = useVoiceModel()?.available === true && !isReadOnly && !isPhone;
  const composer = {
    label: text("chat.composer.label", { agent }),
    placeholder: placeholder(),
    onChange: draft.set,
    onBlur: draft.flush,
    onSend: start.send,
    sendLabel: text("chat.composer.send"),
    disabled: isNotReady && !isStarting,
    sendDisabled: isStarting || engines.limit !== null,
    focusRequest,
    aside: (
      <NewChatEngineControl
        choice={choice}
        agent={agent}
        note={engineNote(text, coworker.value, choice.usualModelName)}
        openRequest={openRequest}
        failure={failure}
        onChosen={start.clearFailure}
      />
    ),
    ...(isHeld && { pendingLabel: text("newChat.held") }),
    ...(hasVoice &&
      (isStarting || !isBusy) && {
        voiceStart: { agent, onStart: () => void start.startBrainstorm(), isHeld: isStarting },
      }),
  };
  const notReady = notReadyBanner(i18n, engines, {
    agent,
    engine,
    isReadOnly,
    onOpenPicker,
    onCheckQuota: () => {
      for (const used of engines.limit?.engines ?? []) void doubtUsageLimit(used);
    },
  });
  const failed =
    failure &&
    startFailureBanner(i18n, failure, {
      agent,
      engine: engine || null,
      onRetry: start.again,
      onNewFolder: start.againInNewFolder,
      onOpenPicker,
      alternatives: isReadOnly ? [] : engines.alternatives,
      isConnected,
      project,
    });
  const notice = firstNotice({
    [engines.limit ? "usageLimit" : "refused"]: notReady,
    failure: failed,
    limits: waitsForLimits ? { tone: "neutral", icon: "clock", title: text("limits.compile.loading") } : null,
  });

  const run = useStableCallback(
    ({ id, name }: TaskItem) => void start.startWith({ taskId: id, prompt: runNowPrompt(text, name) }),
  );
  const runner = useMemo(() => ({ run, disabled: isBusy }), [run, isBusy]);
  const projectId = project?.id ?? null;
  return (
    <PanelProvider
      scope={`new ${coworker.id} ${projectId}`}
      coworkerId={coworker.id}
      projectId={projectId}
      hasDetails={false}
      runner={runner}
    >
      <ChatLayout
        {...frame}
        title={text(project ? "project.channel.newThread" : "newChat.title")}
        notice={isStarting ? null : (notice?.banner ?? null)}
        sent={isStarting ? 1 : 0}
        draftId={draft.id}
        panel={PANEL}
        composer={
          <DraftComposer
            composer={composer}
            draft={draft}
            thread={project && { threadId: null, coworkerId: coworker.id }}
          />
        }
      >
        {isStarting ? (
          <>
            <StartedMessage {...state.start} />
            <StartingStatus
              engine={engines.startEngine}
              waitsForLimits={waitsForLimits}
              onRestart={start.restart}
              action={isReadOnly ? null : <StopButton agent={agent} onStop={stop} />}
            />
          </>
        ) : (
          <>
            {refused.length > 0 && (
              <Suspense>
                <RefusedMessages refused={refused} start={start} project={project} onEdit={edit} />
              </Suspense>
            )}
            <Welcome agent={agent} project={project}>
              {children}
              <QuickStarts {...runner} agent={agent} />
            </Welcome>
          </>
        )}
      </ChatLayout>
      {/* The coworker may have made a schedule before the new chat shows. */}
      <ScheduleLoginWatcher coworkerId={coworker.id} />
    </PanelProvider>
  );
}

/** A call starts without words of the person's. */
const StartedMessage = ({ text, files }: Start) =>
  (text !== "" || files.length > 0) && <UserBubble text={text} files={files} />;

interface WelcomeProps extends Pick<NewChatViewProps, "project"> {
  readonly agent: string;
  readonly children: ReactNode;
}

/** Says whom the person writes to, and where. */
function Welcome({ agent, project, children }: WelcomeProps) {
  const { text } = useI18n();
  return (
    <div className="m-auto flex flex-col items-center gap-space-16 text-center">
      <Avatar initial={initialOf(agent)} size="header" />
      <h1 className={SCREEN_TITLE_CLASS}>
        {project
          ? text("newChat.threadHeading", { project: project.value.name })
          : text("newChat.heading", { agent })}
      </h1>
      {project && <Introduction>{text("newChat.threadBody", { agent })}</Introduction>}
      {children}
    </div>
  );
}

const Introduction = ({ children }: { readonly children: ReactNode }) => (
  <p className="max-w-measure-narrow text-pretty text-secondary">{children}</p>
);

/** The coworker's tasks, unless they stand beside the chat. */
function QuickStarts({ run, disabled, agent }: TaskRunner & { readonly agent: string }) {
  const { text } = useI18n();
  const tasks = useChatTasks();
  if (useIsPanelBeside() || tasks.length === 0) return null;
  return (
    <>
      <Introduction>{text("newChat.body", { agent })}</Introduction>
      <TaskQuickStarts items={tasks} disabled={disabled} onRun={run} />
    </>
  );
}

/** Tells of a failure that has no place on the screen, until the person tries again or leaves. */
function useStartFailureToasts(failure: StartFailure | null, retry: () => void) {
  const copy = failure && chatStartFailureCopy(failure);
  useErrorToast(failure, copy?.title, {
    ...(copy && { detail: { key: copy.detail } }),
    retry,
    ...(copy?.code !== undefined && { report: { code: copy.code } }),
  });
}
