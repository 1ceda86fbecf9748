import { StrictMode, Suspense, startTransition } from "react";
import { createRoot } from "react-dom/client";
import { followAccount } from "../account/loader";
import { watchPower } from "../device/bridge";
import { showPageLife } from "../device/page-life";
import { useIsSigningIn } from "../engines/actions/login-follow";
import { useOpenCodeKeyRequest } from "../engines/actions/opencode-sign-in";
import { reportRenderError } from "../report/crash";
import { ReportHost } from "../report/dialog/host";
import { ReportThisButton } from "../report/links";
import { startPageReporting } from "../report/page-telemetry";
import { currentRoute } from "../router/router";
import { keepDraftsOverReload } from "../stores/kept-drafts";
import { lazyComponent } from "../ui/lazy-component";
import { installNoticeParts } from "../ui/notice-parts";
import { initTheme } from "../ui/theme";
import { ToastStack } from "../ui/toast-stack";
import { followDesktopUpdate } from "../updates/desktop-update";
import { AppUpdatedReload } from "./app-updated";
import { AccountGate, LocalRuntimeGate, mayNeedKeychain } from "./gates";
import { saveDraftsBeforeQuit } from "./last-save";
import { preloadFirstScreen } from "./screens";
import { tellOfUnreadable } from "./unreadable";
import { Workspace } from "./workspace";
import { beginWorkspaceData } from "./workspace-data";

const CapacityPanel = lazyComponent(
  async () => (await import("../chat/notices/capacity-panel")).CapacityPanel,
);

const CapacityPanelSlot = () => (
  <Suspense>
    <CapacityPanel />
  </Suspense>
);

/** Starts all that takes its time before there is something to draw. */
export function startApp(window: Window): void {
  const { document, localStorage } = window;
  startPageReporting(window);
  watchPower(document);
  showPageLife();
  keepDraftsOverReload();
  if (!mayNeedKeychain()) beginWorkspaceData();
  followAccount();
  void preloadFirstScreen(currentRoute());
  initTheme(document, localStorage);
  saveDraftsBeforeQuit();
  tellOfUnreadable();
  void followDesktopUpdate();
}

/** Draws the page into its window. */
export function drawApp({ document }: Window): void {
  installNoticeParts({ ReportThisButton, CapacityPanel: CapacityPanelSlot });
  const root = document.getElementById("root");
  if (!root) throw new Error("The page has no #root element to render the app into");
  const app = createRoot(root, { onCaughtError: reportRenderError, onUncaughtError: reportRenderError });
  // In short steps, so that what the Runtime answers meanwhile is dealt with at once.
  startTransition(() =>
    app.render(
      <StrictMode>
        <AppRoot />
      </StrictMode>,
    ),
  );
}

function AppRoot() {
  return (
    <>
      <LocalRuntimeGate>
        <AccountGate workspace={Workspace} />
      </LocalRuntimeGate>
      <GlobalDialogs />
    </>
  );
}

const EngineSignInDialogs = lazyComponent(
  async () => (await import("../engines/sign-in/dialogs")).EngineSignInDialogs,
);

/** What may come up over any screen. */
function GlobalDialogs() {
  const isSigningIn = useIsSigningIn();
  const asksForKey = useOpenCodeKeyRequest() !== null;
  return (
    <>
      {(isSigningIn || asksForKey) && (
        <Suspense>
          <EngineSignInDialogs />
        </Suspense>
      )}
      <ReportHost />
      <AppUpdatedReload />
      <ToastStack />
    </>
  );
}
