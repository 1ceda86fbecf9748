import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { SignInScreen } from "../account/sign-in";
import { bridgeOf } from "../device/bridge";
import { isConnection, readConnection, reconnectRuntime } from "../device/connection";
import { openNewWindow } from "../device/new-window";
import { isMac } from "../device/platform";
import { useI18n } from "../i18n/use-i18n";
import { openFeedback, openReportDialog } from "../report/dialog-state";
import { openHomepage } from "../router/homepage";
import { useAccount } from "../stores/account";
import { useCriticalReady } from "../telemetry/traces";
import { CenteredBelowTitleBar } from "../window/chrome";
import { runMenuCommand, subscribeMenuCommands } from "../window/menu-commands";
import { accountScreen } from "./app-screen";
import { ReportFooterBar } from "./report-footer-bar";
import { FirstRunFrame } from "./screens";
import { boldSegments, RuntimeUnreachableScreen, SplashScreen, useCredentialProgress } from "./start-screens";
import { unreachableCode } from "./unreachable";
import { StaleBuildBanner, UpdateCard, UpdateRequiredScreen } from "./updates";

interface Gate {
  readonly children: ReactNode;
}

/** On a Mac the Runtime may need the keychain, which the person has to open before all else. */
export const mayNeedKeychain = (): boolean => isMac() && bridgeOf()?.features.localHost === true;

export const LocalRuntimeGate = ({ children }: Gate) =>
  mayNeedKeychain() ? <RuntimeStartGate>{children}</RuntimeStartGate> : children;

export function RuntimeStartGate({ children }: Gate) {
  const { text } = useI18n();
  const [attempt, setAttempt] = useState(0);
  const [outcome, setOutcome] = useState<"pending" | "passed" | { readonly code: string }>("pending");
  const needsKeychain = useCredentialProgress(outcome === "pending");
  useEffect(() => {
    let isCurrent = true;
    const asked = attempt === 0 ? readConnection() : reconnectRuntime();
    void asked.then((result) => {
      if (isCurrent) setOutcome(isConnection(result) ? "passed" : { code: unreachableCode(result) });
    });
    return () => {
      isCurrent = false;
    };
  }, [attempt]);
  if (outcome === "passed") return children;
  if (outcome === "pending")
    return (
      <SplashScreen
        instructions={needsKeychain ? boldSegments(text("setup.starting.credentials")) : undefined}
      />
    );
  const retry = () => {
    setOutcome("pending");
    setAttempt(attempt + 1);
  };
  return (
    <CenteredBelowTitleBar>
      <RuntimeUnreachableScreen code={outcome.code} onRetry={retry} />
    </CenteredBelowTitleBar>
  );
}

interface AccountGateProps {
  readonly workspace: ComponentType<{ readonly owner: RecordOwner }>;
}

export function AccountGate({ workspace: Workspace }: AccountGateProps) {
  const state = useAccount();
  const screen = accountScreen(state);
  useCriticalReady(screen === "updateRequired" || screen === "signedOut");
  const { account } = state;
  if (screen === "splash") return <SplashScreen />;
  return (
    <div className="flex h-full flex-col bg-canvas text-primary">
      <StaleBuildBanner />
      {screen === "updateRequired" && <UpdateRequiredScreen />}
      {screen === "signedOut" && <SignedOutView />}
      {screen === "workspace" && account && (
        <Workspace key={`${account.user_id}/${account.organization_id}`} owner={account} />
      )}
    </div>
  );
}

/** Of the application's menu, what needs no account. */
const SIGNED_OUT_COMMANDS = {
  go() {},
  toggleSidebar() {},
  help: () => openHomepage(openNewWindow),
  sendFeedback: openFeedback,
  reportProblem: openReportDialog,
};

function SignedOutView() {
  useEffect(() => subscribeMenuCommands((command) => runMenuCommand(command, null, SIGNED_OUT_COMMANDS)), []);
  // Whoever is new goes on there.
  useEffect(() => void FirstRunFrame.preload(), []);
  return (
    <>
      <SignInScreen />
      <UpdateCard />
      <ReportFooterBar />
    </>
  );
}
