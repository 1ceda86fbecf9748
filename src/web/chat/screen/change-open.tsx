import type { Chat } from "@mivo/shared/records/chat";
import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { type RuntimeErrorData, runnerFolderRefusal } from "@mivo/shared/runtime/protocol/errors";
import { useEffect, useLayoutEffect, useState } from "react";
import { featureOff } from "../../device/bridge";
import { quotaNotice } from "../../engines/apps/quota-notice";
import { rateLimitFromError } from "../../engines/apps/rate-limits";
import { engineIneligibility } from "../../engines/eligibility";
import { useI18n } from "../../i18n/use-i18n";
import { continueInStartedChat, currentRoute } from "../../router/router";
import { useHarnesses } from "../../stores/harnesses";
import { findChat, useChatValue, useCoworkers, useSettings } from "../../stores/records";
import { NamedAvatar } from "../../ui/avatar";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";
import { BannerSlot } from "../notices/banner-slot";
import { commandErrorBanner } from "../notices/command-error";
import { chooseFolderAgainAction, nativeFoldersUnavailable } from "../notices/folder-again";
import { WorkingIndicator } from "../notices/working-indicator";
import { TrainingChat } from "./change-chat";
import { changeChatKey, changeChatOnce, forgetChangeChat, useChangeChat } from "./change-chats";
import { ChangeContextCard } from "./change-context";
import { ChatLayout, type ScreenFrame } from "./layout";

const isChangeChat = ({ training, archived }: Chat) => training === "change" && !archived;

interface ChangeChatProps extends ScreenFrame {
  readonly coworkerId: string;
  readonly change: ChangeContext;
}

/** Where the person has a coworker change something about itself; the chat for that is started if need be. */
export function ChangeChatScreen({ coworkerId, change, platform, narrow }: ChangeChatProps) {
  const { text, locale } = useI18n();
  const key = changeChatKey(coworkerId, change);
  const chat = useChangeChat(key);
  const coworker = useCoworkers().find(({ id }) => id === coworkerId)?.value;
  const [failure, setFailure] = useState<RuntimeErrorData | null>(null);
  const [attempt, setAttempt] = useState(0);
  const [chosenApp, setChosenApp] = useState<string>();
  const isMissing = coworker === undefined || featureOff("coworkerFolders");
  const isOpen = chat !== undefined;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a chat of an earlier visit can be over.
  useLayoutEffect(() => {
    const earlier = chat && findChat(chat.sessionId)?.value;
    if (chat && (!earlier || earlier.archived)) forgetChangeChat(key);
  }, [key]);
  // From then on the chat has an address of its own, which outlives the page.
  const startedId = useChatValue(chat?.sessionId ?? "", isChangeChat) ? chat?.sessionId : undefined;
  useEffect(() => {
    // Who goes elsewhere still has this screen before them for a moment.
    if (startedId !== undefined && currentRoute().name === "change") continueInStartedChat(startedId);
  }, [startedId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the change, and each attempt is a new one.
  useEffect(() => {
    if (isOpen || isMissing) return;
    let isCurrent = true;
    setFailure(null);
    void changeChatOnce({ key, coworkerId, locale, change, harness: chosenApp }).then((opened) => {
      if (isCurrent && !opened.ok) setFailure(opened.error);
    });
    return () => {
      isCurrent = false;
    };
  }, [key, attempt, chosenApp, isOpen, isMissing]);

  if (isMissing) return null;
  const frame = { platform, narrow };
  if (chat)
    return <TrainingChat key={chat.sessionId} {...frame} chatId={chat.sessionId} change={chat.change} />;
  return (
    <ChatLayout
      {...frame}
      title={text("change.kind")}
      participants={<NamedAvatar name={coworker.name} />}
      sent={0}
    >
      <TrainingStart
        agent={coworker.name}
        failure={failure}
        change={change}
        pinnedApp={chosenApp ?? coworker.engine}
        onChooseApp={(app) => {
          setChosenApp(app);
          setAttempt((before) => before + 1);
        }}
        onRetry={() => setAttempt((before) => before + 1)}
      />
    </ChatLayout>
  );
}

interface TrainingStartProps {
  readonly agent: string;
  readonly failure: RuntimeErrorData | null;
  readonly change: ChangeContext;
  /** The AI app that is to do it; null where Mivo chooses. */
  readonly pinnedApp: string | null;
  readonly onChooseApp: (app: string) => void;
  readonly onRetry: () => void;
}

/** Until the chat is there: the coworker is about to write, or why it cannot. */
function TrainingStart({ agent, failure, change, pinnedApp, onChooseApp, onRetry }: TrainingStartProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const { harnesses } = useHarnesses();
  const { engines } = useSettings();
  if (!failure) return <WorkingIndicator label={text("training.typing", { agent })} starting action={null} />;
  const limit = rateLimitFromError(failure, harnesses, "chatStart", pinnedApp);
  const apps = harnesses.map(({ id }) => id);
  const alternatives =
    pinnedApp === null
      ? []
      : apps.filter((app) => app !== pinnedApp && !engineIneligibility(app, harnesses, engines ?? apps));
  const banner = limit
    ? quotaNotice(i18n, { agent, limit, short: true, alternatives, onChooseApp, onRetry })
    : startBanner(failure, agent, text, onRetry);
  return (
    <>
      <ChangeContextCard change={change} />
      <BannerSlot banner={banner} />
    </>
  );
}

function startBanner(
  failure: RuntimeErrorData,
  agent: string,
  text: ReturnType<typeof useI18n>["text"],
  onRetry: () => void,
): BannerSpec {
  const banner = commandErrorBanner(text, failure, { agent, phase: "start" });
  const isFolder = failure.code === "cwd_not_allowed" && !runnerFolderRefusal(failure);
  const canRetry = banner.retryable !== false && !(isFolder && nativeFoldersUnavailable());
  const retry: BannerAction = {
    label: text("common.tryAgain"),
    track: "common.tryAgain",
    variant: "secondary",
    onClick: onRetry,
  };
  return {
    ...banner,
    ...(canRetry && { action: banner.action ?? retry }),
    ...(isFolder && banner.extra && { extra: chooseFolderAgainAction(text, onRetry) }),
  };
}
