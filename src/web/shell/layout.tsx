import { joinStops } from "@mivo/shared/stores/join-stops";
import { type ComponentProps, memo, Suspense, useEffect, useRef, useState } from "react";
import { AccountOfflineBar } from "../account/offline-bar";
import { isAlphaBuild } from "../device/bridge";
import { openNewWindow } from "../device/new-window";
import { useOutlasts } from "../hooks/outlasts";
import { useStableCallback } from "../hooks/stable-callback";
import { useMissingRequests } from "../needs-you/request-reader";
import { useOfferedProject } from "../projects/reuse-offers";
import { openFeedback, openReportDialog } from "../report/dialog-state";
import { openHomepage } from "../router/homepage";
import { navigate, subscribeRoute, useRoute } from "../router/router";
import { rereadRecordTables } from "../stores/record-tables";
import { useCriticalReady } from "../telemetry/traces";
import { focusableElements } from "../ui/focus";
import { useKeptFocus } from "../ui/kept-focus";
import { lazyComponent } from "../ui/lazy-component";
import { PageSigns } from "../ui/page-signs";
import { onNarrowWindowChange, useNarrowWindow, useWidePanel } from "../ui/window-size";
import { CenteredBelowTitleBar, TitleBarDragArea, WindowControls } from "../window/chrome";
import { useWindowControls } from "../window/controls";
import { runMenuCommand } from "../window/menu-commands";
import { type AppScreen, appScreen } from "./app-screen";
import { ComputerUseSign } from "./computer-use-sign";
import { AppFrame } from "./frame";
import { usePhoneLayout } from "./phone";
import { ReconnectingSign } from "./reconnecting-sign";
import { ReportFooterBar } from "./report-footer-bar";
import { RouteScreens } from "./route-screens";
import { retryRuntimeConnection } from "./runtime-retry";
import { shellTitleKey, useScreenKeyUsage } from "./screen-keys";
import { FirstRunFrame, preloadOtherScreens, useFirstScreenDrawn, useFirstScreenReady } from "./screens";
import { useShellState } from "./shell-state";
import { newChatTarget } from "./sidebar/destinations";
import { Sidebar, type SidebarProps } from "./sidebar/sidebar";
import {
  AppDataScreen,
  RuntimeOutdatedScreen,
  RuntimeUnreachableScreen,
  SplashScreen,
  StartingScreen,
} from "./start-screens";
import { UpdateCard } from "./updates";

interface SidebarState {
  readonly expanded: boolean;
  /** Open over the page, where there is no room beside it. */
  readonly overlay: boolean;
  readonly toggle: () => void;
}

/** Where the window or a wide panel leaves no room for it, the sidebar opens over the page and closes with the next step. */
function useSidebarState(): SidebarState {
  const hasWidePanel = useWidePanel();
  const lacksRoom = useNarrowWindow() || hasWidePanel;
  const [isWanted, setIsWanted] = useState(true);
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    const close = () => setIsOpen(false);
    return joinStops([onNarrowWindowChange(close), subscribeRoute(close)]);
  }, []);
  if (isOpen && !lacksRoom) setIsOpen(false);
  const toggle = useStableCallback(() => (lacksRoom ? setIsOpen(!isOpen) : setIsWanted(!isWanted)));
  return {
    expanded: lacksRoom ? isOpen : isWanted,
    overlay: lacksRoom && isOpen,
    toggle,
  };
}

/** A start that takes longer is put into words; until then the window stays as it opened. */
const QUIET_START_MS = 1000;

/** All of the window while somebody is signed in. */
export function MainLayout() {
  const route = useRoute();
  const screen = appScreen(useShellState());
  const sidebar = useSidebarState();
  const isDrawn = useFirstScreenDrawn();
  const areRequestsMissing = useMissingRequests();
  // The first look at the app shows all that waits for the person.
  const isReady = useFirstScreenReady() && (isDrawn || !areRequestsMissing);
  const showsApp = isReady && screen.kind === "app";
  const isStarting = !showsApp && (screen.kind === "starting" || screen.kind === "app");
  const isSlow = useOutlasts(isStarting, QUIET_START_MS);
  const notice = useRef<HTMLDivElement>(null);
  useKeptFocus(screen.kind, () => focusableElements(notice.current)[0]);
  useScreenKeyUsage(shellTitleKey(screen, route.name), route);
  useCriticalReady(showsApp || screen.kind === "firstRun");
  const { platform, maximised, hideClose, control } = useWindowControls(
    showsApp && !sidebar.expanded,
    (command) =>
      runMenuCommand(command, newChatTarget(route), {
        go: navigate,
        toggleSidebar: sidebar.toggle,
        help: () => openHomepage(openNewWindow),
        sendFeedback: openFeedback,
        reportProblem: openReportDialog,
      }),
  );
  return (
    <div className="relative flex h-full flex-col overflow-hidden bg-canvas text-primary">
      {showsApp ? (
        <MainPage
          route={route}
          platform={platform}
          expanded={sidebar.expanded}
          overlay={sidebar.overlay}
          onToggle={sidebar.toggle}
        />
      ) : isStarting && !isSlow ? (
        <SplashScreen />
      ) : (
        <>
          <TitleBarDragArea platform={platform} />
          <div ref={notice} className="relative min-h-0 flex-1">
            {screen.kind === "firstRun" ? (
              <FirstRun step={screen.step} platform={platform} />
            ) : screen.kind === "copyBoard" ? (
              <Suspense>
                <CopyBoard board={screen.board} />
              </Suspense>
            ) : (
              <CenteredBelowTitleBar>
                <AppStateSwitch screen={screen} />
              </CenteredBelowTitleBar>
            )}
          </div>
          <UpdateCard />
          <ReportFooterBar language={screen.kind === "firstRun"} />
        </>
      )}
      <WindowControls platform={platform} maximised={maximised} hideClose={hideClose} onControl={control} />
    </div>
  );
}

type FirstRunProps = Omit<ComponentProps<typeof FirstRunFrame>, "starting">;

/** The app that the first steps lead to is loaded while the person takes them. */
function FirstRun(props: FirstRunProps) {
  useEffect(() => void preloadOtherScreens(), []);
  const starting = <StartingScreen />;
  return (
    <Suspense fallback={<CenteredBelowTitleBar>{starting}</CenteredBelowTitleBar>}>
      <FirstRunFrame {...props} starting={starting} />
    </Suspense>
  );
}

const COPY_BOARDS = {
  "copy-permission": lazyComponent(
    async () => (await import("../chat/screen/copy-boards")).PermissionCopyBoard,
  ),
  "copy-expansion": lazyComponent(
    async () => await (await import("../chat/screen/copy-boards")).loadExpansionCopyBoard(),
  ),
};

function CopyBoard({ board }: { readonly board: keyof typeof COPY_BOARDS }) {
  const Board = COPY_BOARDS[board];
  return <Board />;
}

/** What stands in the window while the app cannot. */
function AppStateSwitch({ screen }: { readonly screen: AppScreen }) {
  switch (screen.kind) {
    case "reconnecting":
      return <StartingScreen reconnecting />;
    case "appData":
      return <AppDataScreen error={screen.error} onRetry={rereadRecordTables} />;
    case "unreachable":
      return <RuntimeUnreachableScreen code={screen.code} onRetry={retryRuntimeConnection} />;
    case "outdated":
      return <RuntimeOutdatedScreen onRetry={retryRuntimeConnection} />;
    default:
      return <StartingScreen />;
  }
}

const AlphaChoice = lazyComponent(async () => (await import("../settings/alpha-choice")).AlphaChoice);

const ReuseOfferHost = lazyComponent(async () => (await import("../projects/reuse")).ReuseOfferHost);

function ReuseOffers() {
  return (
    useOfferedProject() && (
      <Suspense>
        <ReuseOfferHost />
      </Suspense>
    )
  );
}

const MainPage = memo((sidebar: SidebarProps) => {
  const { route, platform } = sidebar;
  const phone = usePhoneLayout();
  const isNarrow = useNarrowWindow();
  return (
    <AppFrame phone={phone} route={route} sidebar={<Sidebar {...sidebar} />}>
      <PageSigns>
        <AccountOfflineBar />
        <ReconnectingSign />
        <ComputerUseSign />
      </PageSigns>
      <RouteScreens route={route} platform={platform} narrow={isNarrow} phone={phone} />
      <ReuseOffers />
      {isAlphaBuild() && (
        <Suspense>
          <AlphaChoice />
        </Suspense>
      )}
    </AppFrame>
  );
});
