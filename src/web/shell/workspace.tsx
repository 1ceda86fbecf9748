import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { reportHandledError } from "@mivo/shared/report/handled";
import { Suspense, useEffect } from "react";
import { followSessionTitles } from "../chat/delivery/titles";
import { useEngineErrorLog } from "../chat/notices/engine-error-log";
import { useLearningReviewTracker } from "../coworkers/learning";
import { useStore } from "../hooks/use-store";
import { loadPart } from "../i18n/load-part";
import { useHasLeaveGuard } from "../router/leave-guards";
import { useWebConnectionProblem } from "../runtime/computer-presence";
import { setSessionRestartHandler } from "../stores/record-tables";
import { useRegionSettingSync } from "../stores/region-record";
import { installLineageRepair } from "../sync/history-replay";
import { useNextRunsRefresh } from "../tasks/next-runs";
import { StartAtLoginPrompt, useLoginItemSync } from "../tasks/start-at-login";
import { lazyComponent } from "../ui/lazy-component";
import { useReadOnly } from "../ui/read-only";
import { RenderFailureBoundary } from "../ui/render-failure-boundary";
import { MainLayout } from "./layout";
import { restartRuntimeSession, retryRuntimeConnection, runtimeRetryCount } from "./runtime-retry";
import { useFirstScreenDrawn } from "./screens";
import { WebConnectScreen } from "./start-screens";
import { recordTables, runtimeSession } from "./workspace-data";

const NeedsYouBackground = lazyComponent(
  async () => (await import("./notices/background")).NeedsYouBackground,
);

const DictationModelDialogs = lazyComponent(
  async () => (await import("../dictation/model-dialogs")).DictationModelDialogs,
);

const VoiceModelDialogs = lazyComponent(
  async () => (await import("../voice/model-dialogs")).VoiceModelDialogs,
);

const CallSetupFailureDialog = lazyComponent(
  async () => (await import("../voice/call-setup/dialogs")).CallSetupFailureDialog,
);

/** All that a person sees and has going on while they are signed in. Another account gets another one. */
export function Workspace({ owner }: { readonly owner: RecordOwner }) {
  const isFirstScreenDrawn = useFirstScreenDrawn();
  return (
    <>
      <WorkspaceScreen />
      <StartAtLoginPrompt />
      <WorkspaceBackground owner={owner} />
      {isFirstScreenDrawn && (
        // Whatever fails there takes no screen down with it.
        <RenderFailureBoundary onFailure={() => {}}>
          <Suspense>
            <NeedsYouBackground />
            <DictationModelDialogs />
            <VoiceModelDialogs />
            <CallSetupFailureDialog />
          </Suspense>
        </RenderFailureBoundary>
      )}
    </>
  );
}

function WorkspaceScreen() {
  const problem = useWebConnectionProblem();
  const hasSomethingToShow = useReadOnly();
  const hasUnsavedWork = useHasLeaveGuard();
  if (problem && !hasSomethingToShow && !hasUnsavedWork)
    return <WebConnectScreen problem={problem} onRetry={retryRuntimeConnection} />;
  return <MainLayout />;
}

/** What runs as long as the workspace is there. The order counts: whoever reads records needs their owner first. */
function WorkspaceBackground({ owner: { user_id, organization_id } }: { readonly owner: RecordOwner }) {
  const retries = useStore(runtimeRetryCount);
  const isFirstScreenDrawn = useFirstScreenDrawn();
  useEffect(() => recordTables.takeOver({ user_id, organization_id }), [user_id, organization_id]);
  useEffect(
    () => runtimeSession.takeOver({ user_id, organization_id }, retries),
    [user_id, organization_id, retries],
  );
  useEngineErrorLog();
  useEffect(() => {
    setSessionRestartHandler(restartRuntimeSession);
    return () => setSessionRestartHandler(() => {});
  }, []);
  useRegionSettingSync();
  useLoginItemSync();
  useNextRunsRefresh();
  useLearningReviewTracker();
  const isReadOnly = useReadOnly();
  useEffect(() => (isFirstScreenDrawn ? followMovingChats() : undefined), [isFirstScreenDrawn]);
  useEffect(
    () => (isFirstScreenDrawn && !isReadOnly ? followSentMessages() : undefined),
    [isFirstScreenDrawn, isReadOnly],
  );
  useEffect(followSessionTitles, []);
  return null;
}

// A chat rarely moves to another AI app, and the first screen must not wait for what sees to that.
installLineageRepair(() =>
  loadPart(async () => (await import("../chat/delivery/continuation/lineage")).repairChatLineage),
);

const followMovingChats = () =>
  followWith(
    async () => (await import("../chat/delivery/continuation/read")).followContinuations,
    "chat.continuation",
  );

const followSentMessages = () =>
  followWith(async () => (await import("../chat/delivery/follow-sent")).followSentMessages, "chat.outgoing");

/** Has something followed whose code is still to be loaded, until the returned function is called. */
function followWith(load: () => Promise<() => () => void>, site: string): () => void {
  let stop = () => {};
  let isOver = false;
  loadPart(load)
    .then((follow) => {
      if (!isOver) stop = follow();
    })
    .catch((error: unknown) => reportHandledError(error, { site }));
  return () => {
    isOver = true;
    stop();
  };
}
