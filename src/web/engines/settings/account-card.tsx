/*
 * Draws the account row of an app, the parts its caller renders, and a removal that has to be
 * confirmed. Who is signed in is read anew when the account changes or a read becomes possible,
 * and a late answer is dropped. Removals run one at a time; meanwhile the caller's action and
 * selection are disabled, and a run is aborted when the account changes or the card goes away.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { answerWhile } from "../../stores/owner-key";
import { Button } from "../../ui/button";
import { ConfirmDialog } from "../../ui/dialog";
import { callHarnessAccount, hasAppAccount, identityLabel } from "../apps/account";
import { AI_APP_CATALOG } from "../apps/names";
import type { EngineAccount } from "./engine-account";
import { removeEngineApp } from "./remove-app";
import { SignInRow } from "./sign-in-row";

interface EngineAccountCardProps {
  readonly account: EngineAccount;
  readonly signedIn: boolean;
  /** What the app says while nobody is signed in. */
  readonly signedOutLabel: string;
  /** What the person has to know besides. */
  readonly hint: ReactNode;
  /** Something else changes what the app works with. */
  readonly busy: boolean;
  readonly renderAction: (disabled: boolean) => ReactNode;
  readonly renderSelection: (disabled: boolean) => ReactNode;
  /** What else there is to set, before the way out. */
  readonly children: ReactNode;
}

/** Under which account an app works for the person, and the way out of theirs. */
export function EngineAccountCard(props: EngineAccountCardProps) {
  const { account, signedIn, busy } = props;
  const { text } = useI18n();
  const { engine } = account;
  const app = AI_APP_CATALOG[engine].name;
  const identity = useAccountIdentity(account, signedIn);
  const [isRemoving, setIsRemoving] = useState(false);
  const [isConfirming, setIsConfirming] = useState(false);
  // A ref and not state, because remove has to see at once that a run has begun, before the next
  // render.
  const running = useRef<AbortController | null>(null);

  const remove = useStableCallback(async (): Promise<void> => {
    if (running.current || !account.isCurrent()) return;
    const controller = new AbortController();
    const { signal } = controller;
    running.current = controller;
    setIsRemoving(true);
    // The last argument lets a removal be started again from outside; by then running has to be
    // empty, or the guard above swallows the call.
    await removeEngineApp(account, signal, () => void remove());
    running.current = null;
    setIsRemoving(false);
    // During the wait the account may have changed or the run been aborted, and then the dialog is
    // left as it is.
    if (!account.isCurrent() || signal.aborted) return;
    setIsConfirming(false);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what began for one account ends with it.
  useEffect(() => () => running.current?.abort(), [account]);

  const body = engine === "cursor" ? "engines.details.removeCursorBody" : "engines.details.removeAppBody";
  return (
    <>
      <SignInRow app={app} value={signedIn ? identity : props.signedOutLabel}>
        {props.hint}
      </SignInRow>
      {props.renderAction(isRemoving)}
      {props.renderSelection(isRemoving)}
      {props.children}
      <hr className="border-subtle" />
      <Button
        variant="secondary"
        size="sm"
        track="engines.details.removeApp"
        disabled={isRemoving || busy}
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
        busy={isRemoving}
        confirmDisabled={busy}
        onCancel={() => setIsConfirming(false)}
        onConfirm={() => void remove()}
      />
    </>
  );
}

/** Who is signed in to the app, as far as the Runtime can tell; null while that is being read. */
function useAccountIdentity(account: EngineAccount, signedIn: boolean): string | null {
  const { text } = useI18n();
  const [read, setRead] = useState<{ readonly label: string | null; readonly failed: boolean } | null>(null);
  // Without an app account to read, nothing is asked and the row just says that someone is signed
  // in.
  const isRead = signedIn && hasAppAccount(account.engine);
  useEffect(() => {
    // Clears the former label first, so that it does not stay while the new one is read.
    setRead(null);
    if (!isRead) return;
    // Belongs to this run of the effect alone; its cleanup turns it off, so an earlier answer
    // can't overwrite a later one.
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
  if (isRead && !read) return null;
  // A read that failed gives no label and says unchecked; one that succeeded without a label falls
  // back to the plain signed-in text.
  return read?.label ?? text(read?.failed ? "engines.status.unchecked" : "engines.card.signedIn");
}
