import type { SignInEnd } from "@mivo/shared/report/breadcrumbs";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { answerWhile } from "../../stores/owner-key";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { ConfirmDialog } from "../../ui/dialog";
import { registerSignInFocus } from "../actions/sign-in-focus";
import { callHarnessAccount, hasAppAccount, identityLabel } from "../apps/account";
import { AI_APP_CATALOG } from "../apps/names";
import { BrowserSignInWaitDialog } from "../sign-in/dialogs";
import { type AccountSignInPhase, signInToAccount } from "./account-sign-in";
import type { EngineAccount } from "./engine-account";
import { removeEngineApp } from "./remove-app";
import { SignInRow } from "./sign-in-row";

interface EngineAccountCardProps {
  readonly account: EngineAccount;
  readonly signedIn: boolean;
  /** What the app says while nobody is signed in. */
  readonly signedOutLabel: string;
  /** The person can sign in to their account from here. */
  readonly offersSignIn: boolean;
  readonly guide: ReactNode;
  /** Something else changes what the app works with. */
  readonly busy: boolean;
  readonly renderAction: (disabled: boolean) => ReactNode;
  readonly renderSelection: (disabled: boolean) => ReactNode;
  /** What else there is to set, before the way out. */
  readonly children: ReactNode;
}

type Phase = AccountSignInPhase | "removing";

/** Under which account an app works for the person, and the way out of theirs. */
export function EngineAccountCard(props: EngineAccountCardProps) {
  const { account, signedIn, offersSignIn, busy } = props;
  const { text } = useI18n();
  const { engine } = account;
  const app = AI_APP_CATALOG[engine].name;
  const identity = useAccountIdentity(account, signedIn);
  const [phase, setPhase] = useState<Phase | null>(null);
  const [isShared, setIsShared] = useState(false);
  const [isConfirming, setIsConfirming] = useState(false);
  const running = useRef<AbortController | null>(null);
  const [codeHashes] = useState(() => new Set<string>());

  /** One thing at a time; what is left of it ends with the page. */
  async function run<Result>(first: Phase, work: (controller: AbortController) => Promise<Result>) {
    if (running.current || !account.isCurrent()) return null;
    const controller = new AbortController();
    running.current = controller;
    setIsShared(false);
    setPhase(first);
    const result = await work(controller);
    running.current = null;
    setPhase(null);
    return result;
  }
  const signIn = useStableCallback(async (): Promise<void> => {
    const options = { codeHashes, onPhase: setPhase, onIdentity: identity.show };
    const wantsAnew = await run("preparing", (controller) =>
      signInToAccount(account, { ...options, controller }),
    );
    if (wantsAnew) return signIn();
  });
  const remove = useStableCallback(async (): Promise<void> => {
    await run("removing", async ({ signal }) => {
      const stays = await removeEngineApp(account, signal, () => void remove());
      if (!account.isCurrent() || signal.aborted) return;
      setIsConfirming(false);
      setIsShared(stays);
    });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what began for one account ends with it.
  useEffect(() => () => running.current?.abort("owner_changed" satisfies SignInEnd), [account]);
  useEffect(() => {
    // OpenCode is signed in by the keys of its providers.
    if (!hasAppAccount(engine) || engine === "opencode") return;
    return registerSignInFocus(engine, () => void signIn());
  }, [engine, signIn]);

  const isBusy = phase !== null;
  const body = engine === "cursor" ? "engines.details.removeCursorBody" : "engines.details.removeAppBody";
  return (
    <>
      <SignInRow app={app} value={signedIn ? identity.label : props.signedOutLabel}>
        {props.guide}
      </SignInRow>
      {offersSignIn ? (
        <Button
          variant="primary"
          track="engines.details.profileSignIn"
          busy={phase === "preparing" || phase === "signingIn"}
          disabled={isBusy}
          onClick={() => void signIn()}
        >
          {text("engines.details.profileSignIn")}
        </Button>
      ) : (
        props.renderAction(isBusy)
      )}
      {props.renderSelection(isBusy)}
      {props.children}
      <hr className="border-subtle" />
      {isShared && (
        <Banner
          tone="error"
          icon="circle-alert"
          title={text("engines.details.removeSharedTitle", { app })}
          detail={text("engines.details.removeSharedBody")}
        />
      )}
      <Button
        variant="secondary"
        size="sm"
        track="engines.details.removeApp"
        disabled={isBusy || busy}
        className="self-start"
        onClick={() => setIsConfirming(true)}
      >
        {text("engines.details.removeApp")}
      </Button>
      <ConfirmDialog
        open={isConfirming}
        danger
        title={text("engines.details.removeAppTitle", { app })}
        body={text(body, { app })}
        cancelLabel={text("common.cancel")}
        cancelTrack="common.cancel"
        confirmLabel={text("engines.details.removeApp")}
        confirmTrack="engines.details.removeApp"
        busy={phase === "removing"}
        confirmDisabled={busy}
        onCancel={() => setIsConfirming(false)}
        onConfirm={() => void remove()}
      />
      {phase === "waiting" && (
        <BrowserSignInWaitDialog
          app={app}
          message={text("engines.details.waitingForWork", { app })}
          onCancel={() => running.current?.abort("cancelled" satisfies SignInEnd)}
        />
      )}
    </>
  );
}

interface AccountIdentity {
  /** Null while it is being read. */
  readonly label: string | null;
  readonly show: (label: string | null) => void;
}

/** Who is signed in to the app, as far as the Runtime can tell. */
function useAccountIdentity(account: EngineAccount, signedIn: boolean): AccountIdentity {
  const { text } = useI18n();
  const [read, setRead] = useState<{ readonly label: string | null; readonly failed: boolean } | null>(null);
  const isRead = signedIn && hasAppAccount(account.engine);
  useEffect(() => {
    setRead(null);
    if (!isRead) return;
    let isLatest = true;
    const asked = callHarnessAccount(account, account.engine, "read");
    void answerWhile(() => isLatest && account.isCurrent(), asked).then((answer) => {
      if (!answer) return;
      setRead({ label: answer.ok ? identityLabel(answer.data.identity) : null, failed: !answer.ok });
    });
    return () => {
      isLatest = false;
    };
  }, [account, isRead]);
  const show = (label: string | null) => setRead({ label, failed: false });
  if (isRead && !read) return { label: null, show };
  const known = text(read?.failed ? "engines.status.unchecked" : "engines.card.signedIn");
  return { label: read?.label ?? known, show };
}
