/*
 * Shows the dialogs of the sign-ins and waits that are under way. Shared state read through hooks
 * decides which are open; nothing here keeps an open flag, and cancelling calls login-follow
 * instead of hiding a dialog. For most apps, the output of the sign-in command is turned into a
 * prompt with a help text and, once known, an address and a code, and CONTENTS picks the component
 * that shows it. As output grows, the same dialog moves on from waiting to the next step.
 */
import { ENGINE_IDS } from "@mivo/shared/records/product-fields";
import { type ReactNode, type Ref, useRef } from "react";
import { openNewWindow } from "../../device/new-window";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { HeadedDialog } from "../../ui/dialog";
import { LoadingLine } from "../../ui/loading-line";
import { noticeParts } from "../../ui/notice-parts";
import { antigravityStartingText, START_WAIT_LIMIT_MS, useStartingStage } from "../../ui/waits";
import { ANTIGRAVITY_BROWSER_LIMIT_MS } from "../actions/antigravity-sign-in";
import {
  cancelFollowedLogin,
  cancelFollowedLoginForRestart,
  cancelWorkWait,
  copyDeviceCode,
  engineLoginOperationId,
  useEngineLoginFollowing,
  useEngineLoginOutputs,
  useWorkWaits,
} from "../actions/login-follow";
import { useOpenCodeKeyRequest } from "../actions/opencode-sign-in";
import { engineSignInPrompt, type SignInPrompt } from "../actions/sign-in-output";
import { AI_APP_CATALOG } from "../apps/names";
import { EngineCodeEntry } from "./code-entry";
import { OpenCodeSignIn } from "./opencode";

/** Leads the person through the sign-ins that are open. */
export function EngineSignInDialogs() {
  const outputs = useEngineLoginOutputs();
  // Antigravity's dialog opens because its sign-in is followed and not because there is output, so
  // it can show the start before the command has said anything.
  const isAntigravityOpen = useEngineLoginFollowing("antigravity");
  // Codex gets the plain waiting dialog, and none of its output is read here.
  const isCodexOpen = useEngineLoginFollowing("codex");
  // The waits are drawn by going through ENGINE_IDS, so several of them keep that order whichever
  // began first.
  const workWaits = useWorkWaits();
  const keyRequest = useOpenCodeKeyRequest();
  const { text } = useI18n();
  return (
    <>
      {keyRequest && <OpenCodeSignIn {...keyRequest} />}
      {ENGINE_IDS.filter((engine) => workWaits.has(engine)).map((engine) => (
        <BrowserSignInWaitDialog
          key={engine}
          app={AI_APP_CATALOG[engine].name}
          message={text("engines.details.waitingForWork", { app: AI_APP_CATALOG[engine].name })}
          onCancel={() => cancelWorkWait(engine)}
        />
      ))}
      {(["copilot", "claude", "cursor"] as const).map((engine) => {
        // Only a missing entry hides the dialog; output that is still empty opens it too, which a
        // plain truth test would prevent.
        const output = outputs.get(engine);
        return output !== undefined && <EngineSignInDialog key={engine} engine={engine} output={output} />;
      })}
      {isAntigravityOpen && (
        <EngineSignInDialog engine="antigravity" output={outputs.get("antigravity") ?? ""} />
      )}
      {isCodexOpen && (
        <BrowserSignInWaitDialog
          app={AI_APP_CATALOG.codex.name}
          message={text("engines.signIn.waitingBrowser")}
          onCancel={() => cancelFollowedLogin("codex")}
        />
      )}
    </>
  );
}

/**
 * Follows the keys of CONTENTS, so an app without an entry there, such as Codex, can't be given to
 * EngineSignInDialog.
 */
type DialogEngine = keyof typeof CONTENTS;

/**
 * One shape for the components in CONTENTS, so that the dialog can render whichever it picks. A
 * component leaves out what it has no use for, as Cursor's does with first.
 */
interface SignInContentProps {
  readonly prompt: SignInPrompt;
  /**
   * Made by the dialog and only placed by the content, which puts it among its own buttons.
   */
  readonly cancel: ReactNode;
  /** What has focus first. */
  readonly first: Ref<HTMLButtonElement>;
}

interface EngineSignInDialogProps {
  readonly engine: DialogEngine;
  /** What the app's command has said so far. */
  readonly output: string;
}

export function EngineSignInDialog({ engine, output }: EngineSignInDialogProps) {
  const { text } = useI18n();
  // One ref that moves between buttons: Cancel holds it while the prompt has no code, and in
  // Copilot's dialog the copy button takes it once there is one.
  const first = useRef<HTMLButtonElement>(null);
  // Worked out from the whole output at each render, so no state has to be kept in step with it.
  const prompt = engineSignInPrompt(engine, output);
  // Shared by the Cancel button and the dialog's own closing, so closing the dialog gives up the
  // sign-in and doesn't leave it running unseen.
  const onCancel = () => cancelFollowedLogin(engine);
  // The capital letter matters: JSX takes a lower-case name for an HTML element.
  const Content = CONTENTS[engine];
  return (
    <HeadedDialog
      title={text("engines.signIn.title", { engine: AI_APP_CATALOG[engine].name })}
      initialFocus={first}
      onClose={onCancel}
    >
      <div data-private="true" className="flex flex-col gap-space-16">
        <Content
          prompt={prompt}
          first={first}
          cancel={<CancelButton ref={prompt.code === undefined ? first : undefined} onClick={onCancel} />}
        />
      </div>
    </HeadedDialog>
  );
}

interface CancelButtonProps {
  readonly ref?: Ref<HTMLButtonElement> | undefined;
  readonly onClick: () => void;
}

/**
 * With no ref given, the property is left off the button altogether instead of being passed as
 * undefined.
 */
function CancelButton({ ref, onClick }: CancelButtonProps) {
  const { text } = useI18n();
  return (
    <Button variant="secondary" track="common.cancel" onClick={onClick} {...(ref && { ref })}>
      {text("common.cancel")}
    </Button>
  );
}

const Actions = ({ children }: { readonly children: ReactNode }) => (
  <div className="flex flex-wrap justify-end gap-space-8">{children}</div>
);

/**
 * The prompt carries a message key and not a finished text, so the wording follows the person's
 * language and gets the app's name here.
 */
function Help({
  prompt: { help },
  engine,
}: {
  readonly prompt: SignInPrompt;
  readonly engine: DialogEngine;
}) {
  const { text } = useI18n();
  return <p className="text-pretty text-secondary">{text(help, { engine: AI_APP_CATALOG[engine].name })}</p>;
}

interface OpenPageProps {
  /**
   * While this is undefined the button shows but is disabled. The click handler tests it once
   * more, as the type checker draws nothing from disabled.
   */
  readonly url: string | undefined;
  /**
   * Also the name under which clicks are tracked, so another label changes the tracking as well.
   */
  readonly label: MessageKey;
  readonly variant?: "primary" | "secondary";
}

/** Opens the page on which the person signs in. */
function OpenPage({ url, label, variant = "primary" }: OpenPageProps) {
  const { text } = useI18n();
  return (
    <Button
      variant={variant}
      track={label}
      disabled={url === undefined}
      onClick={() => url !== undefined && openNewWindow(url)}
    >
      {text(label)}
    </Button>
  );
}

/** The person types a code on GitHub's page. */
function CopilotDeviceSignIn({ prompt, cancel, first }: SignInContentProps) {
  const { text } = useI18n();
  // Each can be missing on its own: without a code its box is left out, without an address the
  // button is disabled. The waiting line stays in both cases.
  const { code, url } = prompt;
  return (
    <>
      <Help prompt={prompt} engine="copilot" />
      {code !== undefined && <DeviceCodeBox code={code} copyRef={first} />}
      <LoadingLine role="status">{text("engines.signIn.waitingGitHub")}</LoadingLine>
      <Actions>
        {cancel}
        <OpenPage url={url} label="engines.signIn.openGitHub" />
      </Actions>
    </>
  );
}

interface DeviceCodeBoxProps {
  readonly code: string;
  /**
   * Reaches the copy button, which thereby has focus first if the code is there when the dialog
   * opens.
   */
  readonly copyRef: Ref<HTMLButtonElement>;
}

function DeviceCodeBox({ code, copyRef }: DeviceCodeBoxProps) {
  const { text } = useI18n();
  return (
    <div className="flex flex-wrap items-center justify-between gap-space-12 rounded-lg border border-subtle bg-surface px-space-16 py-space-12">
      <output
        aria-label={text("engines.copilot.code")}
        className="select-text font-mono font-strong text-title tracking-widest"
      >
        {code}
      </output>
      <Button
        variant="secondary"
        track="engines.signIn.copy"
        ref={copyRef}
        onClick={() => void copyDeviceCode(code)}
      >
        {text("engines.signIn.copy")}
      </Button>
    </div>
  );
}

/** The person signs in on Claude's page, which may give them a code. */
function ClaudeBrowserSignIn({ prompt, cancel }: SignInContentProps) {
  // The code field comes up together with the address, since before that there is no page to get a
  // code from. EngineCodeEntry gets no operation id here, which makes it treat the code as
  // Claude's, and it puts Cancel before its own Continue button.
  const { text } = useI18n();
  return (
    <>
      <Help prompt={prompt} engine="claude" />
      {prompt.url === undefined ? (
        <>
          <LoadingLine role="status">{text("engines.signIn.waitingBrowser")}</LoadingLine>
          <Actions>{cancel}</Actions>
        </>
      ) : (
        <>
          <div className="flex">
            <OpenPage url={prompt.url} label="engines.signIn.openClaude" variant="secondary" />
          </div>
          <EngineCodeEntry>{cancel}</EngineCodeEntry>
        </>
      )}
    </>
  );
}

/** The person only has to sign in on Cursor's page. */
function EngineBrowserSignIn({ prompt, cancel }: SignInContentProps) {
  // The help text serves as the waiting line itself, so there is no paragraph above it. The button
  // joins Cancel once the address is known.
  const { text } = useI18n();
  return (
    <>
      <LoadingLine role="status">{text(prompt.help)}</LoadingLine>
      <Actions>
        {cancel}
        {prompt.url !== undefined && <OpenPage url={prompt.url} label="engines.action.logIn" />}
      </Actions>
    </>
  );
}

/** Gemini takes its time to start, and then the person theirs in the browser. */
function AntigravitySignInProgress({ prompt, cancel }: SignInContentProps) {
  // Goes through up to three views: the start, a help text without an address, and the address
  // with the code field. The early returns below follow that order.
  const { text } = useI18n();
  const { help, url } = prompt;
  // The help key doubles as the sign of the first view; while it is this one, an address would not
  // be shown.
  const isStarting = help === "engines.antigravity.starting";
  // Both waits are set up on each render, because hooks can't stand behind the early returns. The
  // flag tells each whether its wait is on: the first during the start, the second once there is
  // an address.
  const start = useStartingStage(START_WAIT_LIMIT_MS, isStarting);
  const browser = useStartingStage(ANTIGRAVITY_BROWSER_LIMIT_MS, url !== undefined, url);
  // The report button may be missing, so it is tested before it is rendered.
  const { ReportThisButton } = noticeParts();
  // Offered in either wait, but only once its stage is slow. It calls the cancelling meant for a
  // restart, where the Cancel button calls the plain one.
  const restart = (
    <Button
      variant="secondary"
      track="common.tryAgain"
      onClick={() => cancelFollowedLoginForRestart("antigravity")}
    >
      {text("common.tryAgain")}
    </Button>
  );
  if (isStarting) {
    // Shown as the waiting line and also sent as the report's title, so a report carries the words
    // the person saw.
    const title = antigravityStartingText(text, start.stage, start.elapsedMs);
    const key = "engines.antigravity.slow";
    return (
      <>
        <LoadingLine role="status">{title}</LoadingLine>
        <Actions>
          {cancel}
          {start.stage === "slow" && restart}
          {start.stage === "slow" && ReportThisButton && (
            <ReportThisButton report={{ title, code: key, key }} />
          )}
        </Actions>
      </>
    );
  }
  // The start is over but no address has come: there is nothing to open and no code to enter yet,
  // so only the help and Cancel are shown.
  if (url === undefined)
    return (
      <>
        <Help prompt={prompt} engine="antigravity" />
        <Actions>{cancel}</Actions>
      </>
    );
  // The operation id makes EngineCodeEntry treat the code as Gemini's and turn down one that was
  // already handed over in this sign-in.
  return (
    <>
      <Help prompt={prompt} engine="antigravity" />
      <div className="flex flex-wrap items-center gap-space-12">
        <OpenPage url={url} label="engines.signIn.openPage" variant="secondary" />
        <LoadingLine role="status">{text("engines.signIn.waitingBrowser")}</LoadingLine>
      </div>
      <EngineCodeEntry operationId={engineLoginOperationId("antigravity")}>
        {cancel}
        {browser.stage === "slow" && restart}
      </EngineCodeEntry>
    </>
  );
}

/**
 * Stands after the components it names. EngineSignInDialog further up reads it only while
 * rendering, when the module has long been loaded; reading it at the top level before this line
 * would throw.
 */
const CONTENTS = {
  copilot: CopilotDeviceSignIn,
  claude: ClaudeBrowserSignIn,
  cursor: EngineBrowserSignIn,
  antigravity: AntigravitySignInProgress,
} as const;

/**
 * Takes finished texts and a handler instead of an app's id, so the same dialog serves both the
 * sign-in of Codex and the wait for work to end.
 */
interface BrowserSignInWaitDialogProps {
  readonly app: string;
  readonly message: string;
  readonly onCancel: () => void;
}

/** Says that the person has something to finish in their browser. */
export function BrowserSignInWaitDialog({ app, message, onCancel }: BrowserSignInWaitDialogProps) {
  const { text } = useI18n();
  // Cancel is the dialog's one action here and gets focus first; it does the same as closing.
  const cancel = useRef<HTMLButtonElement>(null);
  return (
    <HeadedDialog
      title={text("engines.signIn.title", { engine: app })}
      initialFocus={cancel}
      onClose={onCancel}
      actions={<CancelButton ref={cancel} onClick={onCancel} />}
    >
      <LoadingLine role="status">{message}</LoadingLine>
    </HeadedDialog>
  );
}
