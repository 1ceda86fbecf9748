/*
 * Draws the page for a person who is not signed in and reports why a sign-in failed. SignInScreen
 * shows the e-mail code step while the account carries an emailLink, and otherwise Welcome, which
 * follows the sign-in errand from idle through opening to waiting. Both the errand and the account
 * come from shared stores that startSignIn changes, so the components hold no sign-in state
 * themselves. SignInErrorNotice watches the same stores and chooses between a toast and a banner.
 */
import { type Ref, useEffect, useRef } from "react";
import { bridgeOf } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { type AccountState, accountFlowStore, useAccount, useAccountFlow } from "../stores/account";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { focusableElements } from "../ui/focus";
import { useKeptFocus } from "../ui/kept-focus";
import { MascotIllustration } from "../ui/mascot/pictures";
import { dismissToastsByTitle, showErrorToast } from "../ui/toasts";
import { FramedPage } from "../window/chrome";
import { EmailCodeSignIn } from "./email-code";
import { HandoffActions, HandoffAddress, HandoffSpinner, useHandoffPhase } from "./handoff";
import { retryFailedHandoff, SIGN_IN, startSignIn } from "./operations";

/** Where everybody who is not signed in begins. */
export function SignInScreen() {
  const { emailLink } = useAccount();
  const handoff = useHandoffPhase(SIGN_IN.key);
  const main = useRef<HTMLElement>(null);
  // The first argument changes whenever one set of controls gives way to another, as when the
  // continue button is replaced by the waiting actions. The function looks up the first focusable
  // element when it is called, so it finds the controls that are there by then.
  useKeptFocus(emailLink?.phase ?? handoff, () => focusableElements(main.current)[0]);
  return (
    <FramedPage>
      {emailLink ? <EmailCodeSignIn ref={main} link={emailLink} /> : <Welcome ref={main} handoff={handoff} />}
    </FramedPage>
  );
}

interface WelcomeProps {
  readonly ref: Ref<HTMLElement>;
  readonly handoff: ReturnType<typeof useHandoffPhase>;
}

function Welcome({ ref, handoff }: WelcomeProps) {
  const { text } = useI18n();
  const { phase, error, lost } = useAccount();
  const { active } = useAccountFlow();
  // With no bridge both features count as missing: the button is disabled and the text says that
  // sign-in is unavailable.
  const { browserHandoff = false, signIn: canSignIn = false } = bridgeOf()?.features ?? {};
  const isWaiting = handoff === "waiting";
  // Waiting comes before an error, so a read that fails while the browser is open doesn't replace
  // the waiting picture and title.
  const look = isWaiting ? WAITING : error ? FAILED : WELCOME;
  // A lost account is explained before anything else, but this text is drawn only where sign-in is
  // possible and nothing is waiting.
  const body = lost ? "signIn.lost" : browserHandoff ? "signIn.body" : "signIn.web.body";
  return (
    <main ref={ref} className="flex w-filter-panel max-w-full flex-col items-center gap-space-24 text-center">
      <SignInErrorNotice />
      <MascotIllustration pose={look.pose} size={look.size} className="mivo-arriving" />
      <div className="flex flex-col gap-space-10" aria-live="polite">
        <h1 className="text-balance font-strong text-title">{text(look.title)}</h1>
        {isWaiting ? (
          <p className="text-balance text-secondary">
            <span className="mr-space-8 inline-flex align-middle">
              <HandoffSpinner />
            </span>
            {text("handoff.waiting.body")}
          </p>
        ) : (
          <p className="text-balance text-secondary">{text(canSignIn ? body : "signIn.unavailable")}</p>
        )}
      </div>
      {isWaiting ? (
        <>
          <HandoffActions />
          <HandoffAddress />
        </>
      ) : (
        <Button
          variant="primary"
          size="lg"
          track="signIn.continue"
          className="w-full"
          busy={handoff === "opening"}
          busyLabel={text(browserHandoff ? "handoff.opening" : "signIn.web.redirecting")}
          trailingIcon={browserHandoff ? "external-link" : undefined}
          disabled={!canSignIn || phase === "loading" || active !== null}
          onClick={() => void startSignIn()}
        >
          {text(browserHandoff ? "signIn.continue" : "signIn.web.continue")}
        </Button>
      )}
      {!isWaiting && <p className="text-balance text-secondary text-small">{text("firstRun.notice")}</p>}
    </main>
  );
}

/**
 * Welcome reads these three only while rendering, when the module has been fully evaluated, so
 * they may stand below it.
 */
const WAITING = { pose: "laptop", size: "lgAuto", title: "handoff.waiting.title" } as const;
const FAILED = { pose: "errorMark", size: "md", title: "signIn.title" } as const;
const WELCOME = { pose: "waving", size: "lgAuto", title: "signIn.welcome" } as const;

/** Why the last sign-in did not finish: a toast, or a banner where the person has to do something first. */
export function SignInErrorNotice() {
  const { text } = useI18n();
  const account = useAccount();
  const { failed } = useAccountFlow();
  const banner = useRef<HTMLDivElement>(null);
  const needsStorage = account.error === "secure_storage";
  // The effect runs for each new account object and also when text changes; shownFor keeps the
  // second case from repeating a toast.
  useEffect(() => showSignInError(account, text), [account, text]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each new attempt the banner is news again.
  useEffect(() => {
    void banner.current?.scrollIntoView({ block: "nearest" });
  }, [needsStorage, failed]);
  // The return has to stay below the hooks, which React needs in the same order on every render.
  if (!needsStorage) return null;
  const key = "errors.signIn.secureStorage";
  const title = text(key);
  return (
    <div ref={banner} className="w-full text-left">
      <Banner
        tone="error"
        icon="triangle-alert"
        title={title}
        report={{ title, code: key, key }}
        {...(failed && {
          action: {
            label: text("common.tryAgain"),
            track: "common.tryAgain",
            availableReadOnly: true,
            onClick: retryFailedHandoff,
          },
        })}
      />
    </div>
  );
}

/**
 * The key both shows and dismisses the toast, so the two calls must go on sharing it.
 */
const TITLE = "errors.signIn.title";
/** Screens that show the notice may stand side by side, and each sees the same state. */
let shownFor: AccountState | null = null;

/**
 * The check compares the state object and not the error code. Two notices on screen see one object
 * and raise one toast, while a second failure with the same code makes a new object and is told
 * again.
 */
function showSignInError(account: AccountState, text: I18n["text"]) {
  const { error } = account;
  // startAccountHandoff sets the error to null before it asks, so a new attempt takes away the
  // toast of the last one.
  if (error === null) dismissToastsByTitle(TITLE);
  if (error === null || error === "secure_storage" || account === shownFor) return;
  shownFor = account;
  // Only a missing e-mail address gets a detail line. Other errors show the title alone, and the
  // report carries the general failure key.
  const needsEmail = error === "email_required";
  const key: MessageKey = needsEmail ? "errors.signIn.emailRequired" : "errors.signIn.failed";
  // Retry is offered only after a failed errand, since a failed read leaves nothing to start
  // again. startAccountHandoff stores failed before it sets the error, so it can already be read
  // here.
  showErrorToast(
    { key: TITLE },
    {
      ...(needsEmail && { detail: { key } }),
      report: { title: text(key), code: key, key },
      availableReadOnly: true,
      ...(accountFlowStore.getSnapshot().failed && { retry: retryFailedHandoff }),
    },
  );
}
