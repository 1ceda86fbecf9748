/*
 * Draws the whole-page screens that stand in for the app while it starts or cannot be reached. All
 * but the splash are laid out by ScreenMessage, and the failures of the app's data and of the
 * Runtime share ConnectionErrorScreen with its buttons. Trying again is left to the caller through
 * `onRetry`. The one state kept here is the progress that useCredentialProgress asks of the
 * bridge.
 */
import type { ConnectionProgress } from "@mivo/shared/bridge/contract";
import { runtimeRequests } from "@mivo/shared/bridge/requests/runtime";
import { reportHandledError } from "@mivo/shared/report/handled";
import { outOfResourcesKind } from "@mivo/shared/runtime/protocol/errors";
import { Fragment, type ReactNode, useEffect, useState } from "react";
import { runAccountOperation } from "../account/operations";
import { askBridge, bridgeOf } from "../device/bridge";
import { openNewWindow } from "../device/new-window";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { DOWNLOAD_PAGE_URLS } from "../router/homepage";
import type { WebConnectionProblem } from "../runtime/computer-presence";
import type { RecordsError } from "../stores/records";
import { trackUsage } from "../telemetry/usage";
import { Button } from "../ui/button";
import { CopyButton } from "../ui/copy-button";
import { Icon } from "../ui/icon";
import type { IconName } from "../ui/icons";
import { MascotIllustration, MascotMark } from "../ui/mascot/pictures";
import { noticeParts } from "../ui/notice-parts";
import { SCREEN_BODY_CLASS, SCREEN_TITLE_CLASS } from "../ui/page-classes";
import { CenteredBelowTitleBar } from "../window/chrome";

/** Draws what stands between two "**" in bold. */
export const boldSegments = (text: string): ReactNode =>
  text.split("**").map((segment, index) => {
    // Splitting makes plain and bold pieces take turns: "a **b** c" gives "a ", "b" and " c", of
    // which index 1 is bold. A text that begins with the marks gets an empty first piece, so the
    // count still holds.
    const isBold = index % 2 === 1;
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text never change places.
    return <Fragment key={index}>{isBold ? <strong>{segment}</strong> : segment}</Fragment>;
  });

/**
 * The pause between an answer and the next question, so a slow answer stretches the round.
 */
const CREDENTIAL_POLL_MS = 250;

/** Whether the start of the Runtime waits for the person to open the keychain. */
export function useCredentialProgress(enabled = true): boolean {
  const [progress, setProgress] = useState<ConnectionProgress>("starting");
  useEffect(() => {
    const bridge = bridgeOf();
    // Without a bridge, or with one that cannot tell its progress, nothing is asked and the hook
    // stays false.
    if (!enabled || !bridge?.connectionProgress) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Clearing the timer cannot call back a question that is already under way. This flag makes
    // its late answer count for nothing, so that it neither sets the state nor starts another
    // round.
    let isStopped = false;
    const poll = async () => {
      try {
        const next = await askBridge(bridge, runtimeRequests.connectionProgress);
        if (isStopped) return;
        setProgress(next);
        // Set only once the answer is there, so that two questions are never under way together.
        timer = setTimeout(poll, CREDENTIAL_POLL_MS);
      } catch (error) {
        reportHandledError(error, { site: "shell.credential-progress" });
        // No timer is set after an error, so the asking ends until the effect runs anew. Going
        // back to "starting" keeps the hint about the keychain from standing there for good.
        if (!isStopped) setProgress("starting");
      }
    };
    void poll();
    return () => {
      isStopped = true;
      clearTimeout(timer);
      // Otherwise the next start would begin with the last answer of this one.
      setProgress("starting");
    };
  }, [enabled]);
  // `enabled` is asked again because the state is reset only after the drawing in which it turned
  // false.
  return enabled && progress === "waiting_for_credentials";
}

/** Before anything is known. */
export function SplashScreen({ instructions }: { readonly instructions?: ReactNode }) {
  return (
    <main
      data-testid="splash"
      aria-busy="true"
      className="mivo-drag flex h-full flex-col items-center justify-center gap-space-20 bg-canvas p-space-24"
    >
      <span className="mivo-breathing">
        <MascotMark size="xl" />
      </span>
      {instructions && <p className={`text-center ${SCREEN_BODY_CLASS}`}>{instructions}</p>}
    </main>
  );
}

interface MessageProps {
  readonly picture: ReactNode;
  readonly title: ReactNode;
  readonly body?: ReactNode;
  /**
   * Also makes the title and body a status region, so that assistive technology can announce a
   * change in them, such as the keychain hint that replaces the body of StartingScreen.
   */
  readonly busy?: boolean;
  /** Buttons, or what else there is to do. */
  readonly children?: ReactNode;
}

/** A screen that says one thing. */
export function ScreenMessage({ picture, title, body, busy, children }: MessageProps) {
  return (
    <main aria-busy={busy} className="flex max-w-bubble flex-col items-center gap-space-20 text-center">
      {picture}
      <div className="flex flex-col items-center gap-space-8" role={busy ? "status" : undefined}>
        <h1 className={`flex items-center gap-space-8 ${SCREEN_TITLE_CLASS}`}>{title}</h1>
        {body && <p className={SCREEN_BODY_CLASS}>{body}</p>}
      </div>
      {children}
    </main>
  );
}

const Actions = ({ children }: { readonly children: ReactNode }) => (
  <div className="flex flex-wrap items-center justify-center gap-space-8">{children}</div>
);

interface DiscProps {
  readonly icon: IconName;
  readonly danger?: boolean;
}

export const IconDisc = ({ icon, danger = false }: DiscProps) => (
  <span
    className={`flex size-empty-icon items-center justify-center rounded-full ${danger ? "bg-danger-soft text-danger" : "bg-accent-soft text-accent-text"}`}
  >
    <Icon name={icon} size={24} />
  </span>
);

export function StartingScreen({ reconnecting = false }: { readonly reconnecting?: boolean }) {
  const { text } = useI18n();
  // Asks for as long as this screen is mounted. The hint about the keychain takes the place of
  // either body, also when reconnecting, while the title stays.
  const needsKeychain = useCredentialProgress();
  const body = text(reconnecting ? "setup.reconnecting.body" : "setup.starting.body");
  return (
    <ScreenMessage
      busy
      picture={<MascotIllustration pose="stretch" size="md" />}
      title={
        <>
          <Icon name="loader" className="animate-spin text-accent-text" />
          {text(reconnecting ? "setup.reconnecting.title" : "setup.starting.title")}
        </>
      }
      body={needsKeychain ? boldSegments(text("setup.starting.credentials")) : body}
    />
  );
}

interface Retry {
  readonly onRetry: () => void;
}

interface ConnectionErrorProps extends Retry {
  readonly titleKey: MessageKey;
  readonly body: ReactNode;
  /**
   * Goes into the report, and to the copy button unless `copied` is given.
   */
  readonly code: string;
  readonly picture: ReactNode;
  /** Its first line says more than the words do. */
  readonly showCode?: boolean;
  /** Offers a report on every build: nobody gets past this screen. */
  readonly isSetup?: boolean;
  /**
   * What the copy button takes where it should hold more than `code`, as when
   * RuntimeUnreachableScreen passes a general code but keeps the full one for copying.
   */
  readonly copied?: string;
}

export function ConnectionErrorScreen(props: ConnectionErrorProps) {
  // `copied` can fall back on `code` only because `code` is taken out before it in the same
  // pattern.
  const { titleKey, body, code, picture, showCode = false, isSetup = false, copied = code, onRetry } = props;
  const { text } = useI18n();
  // May come without the button, and then no report is offered. `isSetup` is just handed on to it.
  const { ReportThisButton } = noticeParts();
  // One text for the heading and the report. The code shown below is trimmed before it is cut, so
  // that a leading line break does not leave an empty line: "\nfailed\nat x" shows "failed".
  const title = text(titleKey);
  return (
    <ScreenMessage picture={picture} title={title} body={body}>
      {showCode && (
        <p className="max-w-full select-text truncate rounded-md bg-surface px-space-14 py-space-10 font-mono text-mono text-secondary">
          {code.trim().split("\n", 1)}
        </p>
      )}
      <Actions>
        <Button variant="primary" track="common.tryAgain" availableReadOnly onClick={onRetry}>
          {text("common.tryAgain")}
        </Button>
        <CopyButton label="common.copyErrorDetails" content={copied} />
        {ReportThisButton && (
          <ReportThisButton report={{ title, code, key: titleKey }} setup={isSetup} availableReadOnly />
        )}
      </Actions>
    </ScreenMessage>
  );
}

/**
 * The body names the short code in any case. The details, where there are some, go to the copy
 * button and the report instead of it.
 */
export function AppDataScreen({ error, onRetry }: Retry & { readonly error: RecordsError }) {
  const { text } = useI18n();
  return (
    <ConnectionErrorScreen
      picture={<MascotIllustration pose="errorMark" size="md" />}
      titleKey="errors.appData.title"
      body={text("errors.appData.body", { cause: error.code })}
      code={error.details ?? error.code}
      isSetup
      onRetry={onRetry}
    />
  );
}

/** Why the Runtime could not be started or reached. */
export function RuntimeUnreachableScreen({ code, onRetry }: Retry & { readonly code: string }) {
  const { text } = useI18n();
  // The two known causes are tried before the general screen, since each has words of its own that
  // tell more than the code would.
  if (code === "credential_store_denied")
    return (
      <ConnectionErrorScreen
        picture={<IconDisc icon="triangle-alert" danger />}
        titleKey="setup.credentialsDenied.title"
        body={boldSegments(text("setup.credentialsDenied.body"))}
        code={code}
        onRetry={onRetry}
      />
    );
  const picture = <MascotIllustration pose="errorScreen" size="md" />;
  const resource = outOfResourcesKind(code);
  // The message keys are built from the kind that was found. The report gets the same code for
  // every kind, while the copy button keeps the one that came in.
  if (resource)
    return (
      <ConnectionErrorScreen
        picture={picture}
        titleKey={`errors.outOfResources.${resource}.title`}
        body={text(`errors.outOfResources.${resource}.body`)}
        code="out_of_resources"
        copied={code}
        onRetry={onRetry}
      />
    );
  // For any other code the words are general, so its first line is shown as well.
  return (
    <ConnectionErrorScreen
      picture={picture}
      titleKey="errors.runtime.startFailed.title"
      body={text("errors.runtime.startFailed.body")}
      code={code}
      showCode
      onRetry={onRetry}
    />
  );
}

/**
 * The update button only opens the download page for the person's locale; getting past this screen
 * is up to `onRetry`.
 */
export function RuntimeOutdatedScreen({ onRetry }: Retry) {
  const { text, locale } = useI18n();
  return (
    <ScreenMessage
      picture={<IconDisc icon="arrow-up" />}
      title={text("errors.runtimeOutdated.title")}
      body={text("errors.runtimeOutdated.body")}
    >
      <Actions>
        <Button
          variant="primary"
          track="errors.runtimeOutdated.update"
          availableReadOnly
          onClick={() => openNewWindow(DOWNLOAD_PAGE_URLS[locale])}
        >
          {text("errors.runtimeOutdated.update")}
        </Button>
        <Button variant="secondary" track="common.tryAgain" availableReadOnly onClick={onRetry}>
          {text("common.tryAgain")}
        </Button>
      </Actions>
    </ScreenMessage>
  );
}

/** For a page in a browser whose person's computer is not reached. */
export function WebConnectScreen({ problem, onRetry }: Retry & { readonly problem: WebConnectionProblem }) {
  const { text, locale, formatWhen } = useI18n();
  // Decides the whole screen. With a time, the computer counts as offline, and the person sees
  // when it was last there and can try again. Without one, they are offered the download, a check
  // and the way out of the account.
  const { lastSeen } = problem;
  const titleKey = lastSeen ? "web.offline.title" : "web.connect.title";
  // Tied to the title, so a redraw is not counted again, but a change from "connect" to "offline"
  // on the mounted screen is.
  useEffect(() => trackUsage("screen", titleKey), [titleKey]);
  return (
    <CenteredBelowTitleBar>
      <ScreenMessage
        picture={<MascotIllustration pose={lastSeen ? "offlineTangle" : "offlinePlug"} size="lgAuto" />}
        title={text(titleKey)}
        body={text(lastSeen ? "web.offline.body" : "web.connect.body")}
      >
        {lastSeen && (
          <p className="text-secondary text-small">
            {text("web.offline.lastSeen", { when: formatWhen(new Date(lastSeen), new Date()) })}
          </p>
        )}
        {lastSeen ? (
          <Button variant="primary" track="common.tryAgain" availableReadOnly onClick={onRetry}>
            {text("common.tryAgain")}
          </Button>
        ) : (
          <Actions>
            <Button
              variant="primary"
              track="desktopOnly.download"
              availableReadOnly
              onClick={() => openNewWindow(DOWNLOAD_PAGE_URLS[locale])}
            >
              {text("desktopOnly.download")}
            </Button>
            <Button variant="secondary" track="web.connect.check" availableReadOnly onClick={onRetry}>
              {text("web.connect.check")}
            </Button>
            <Button
              variant="ghost"
              track="common.signOut"
              availableReadOnly
              onClick={() => void runAccountOperation({ op: "signOut" })}
            >
              {text("common.signOut")}
            </Button>
          </Actions>
        )}
      </ScreenMessage>
    </CenteredBelowTitleBar>
  );
}
