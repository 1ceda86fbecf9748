/*
 * Shows the e-mail code step of sign-in and turns each answer to a send or verify request into
 * what its form says next. EmailCodeSignIn picks between a confirmed view and CodeForm by the
 * phase of the link it is given. CodeForm sends each request through runEmailCodeOperation, which
 * applies a granted reply to the account store, and then folds the same reply into local state
 * with afterCodeReply. The address and phase therefore come from the store through props, while
 * errors, waits and spent attempts live only as long as the form is mounted.
 */
import type { AccountReply, EmailLink } from "@mivo/shared/account/contract";
import { type FormEvent, type Ref, useEffect, useEffectEvent, useRef, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { Field } from "../ui/field";
import { MascotIllustration } from "../ui/mascot/pictures";
import { leaveEmailCodeFlow, runEmailCodeOperation, startSignIn, takeFirstCodeSend } from "./operations";

/** Until when no further code is sent; "unknown" where nobody said. */
type Limit = number | "unknown" | null;

interface CodeState {
  readonly busy: "send" | "verify" | null;
  readonly error: "send" | "invalid" | "unavailable" | null;
  /** No code will do before a new one is sent. */
  readonly attemptsUsedUp: boolean;
  readonly limit: Limit;
  /** The limit came as a refusal, not with a code. */
  readonly refused: boolean;
}

const START: CodeState = { busy: null, error: null, attemptsUsedUp: false, limit: null, refused: false };

/** What the form says after an answer. */
export function afterCodeReply(state: CodeState, kind: "send" | "verify", reply: AccountReply): CodeState {
  // Only busy is cleared here, so whatever a branch below doesn't name stays as it was, such as a
  // running limit after a wrong code.
  const next = { ...state, busy: null };
  // A sent code starts from START, which lifts attemptsUsedUp and refused along with the error.
  // Its retryAt still becomes the limit, so with 30 seconds to go the resend button counts down
  // from 30 while no note about a refusal appears.
  if (reply.ok)
    return kind === "send" ? { ...START, limit: reply.retryAt ?? null } : { ...next, error: null };
  // The same refusal means two things. For a send it sets a wait, "unknown" if no time came with
  // it. For a verify it marks the attempts as used up and leaves the limit alone, so a new code
  // can be asked for as soon as that limit allows.
  if (reply.error === "rate_limited")
    return kind === "send"
      ? { ...next, error: null, limit: reply.retryAt ?? "unknown", refused: true }
      : { ...next, error: null, attemptsUsedUp: true };
  if (kind === "send") return { ...next, error: "send" };
  return { ...next, error: reply.error === "invalid_request" ? "invalid" : "unavailable" };
}

/** Whole seconds until a code may be sent again. */
function useSecondsLeft(limit: Limit): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    // Without a time to count towards, no timer runs and the hook returns 0. Callers must
    // therefore test for "unknown" themselves.
    if (typeof limit !== "number") return;
    // While no timer ran, now kept an old value. Without this reading the countdown would start
    // too high and correct itself only a second later.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [limit]);
  // Rounding up keeps the limit in force until it has fully passed: 1,500 ms left gives 2, 1 ms
  // gives 1, and a time already past gives 0.
  return typeof limit === "number" ? Math.max(0, Math.ceil((limit - now) / 1000)) : 0;
}

interface EmailCodeSignInProps {
  readonly link: EmailLink;
  readonly ref: Ref<HTMLElement>;
}

/** Confirms the e-mail address that an account from elsewhere is linked by. */
export function EmailCodeSignIn({ link, ref }: EmailCodeSignInProps) {
  const { text } = useI18n();
  const isVerified = link.phase === "verified";
  return (
    <main ref={ref} className="flex w-filter-panel max-w-full flex-col gap-space-16">
      <div className="flex flex-col items-center gap-space-16 text-center">
        <MascotIllustration pose={isVerified ? "waving" : "laptop"} size={isVerified ? "md" : "sm"} />
        <h1 className="text-balance font-strong text-title">
          {text(isVerified ? "signIn.emailCode.verifiedTitle" : "signIn.emailCode.title")}
        </h1>
      </div>
      {isVerified ? (
        <>
          <p role="status" className="text-balance text-center text-secondary">
            {text("signIn.emailCode.verifiedBody")}
          </p>
          <Button
            variant="primary"
            size="lg"
            track="signIn.emailCode.finish"
            onClick={() => void startSignIn()}
          >
            {text("signIn.emailCode.finish")}
          </Button>
        </>
      ) : (
        <CodeForm email={link.phase === "sent" ? link.email : null} />
      )}
      <Button variant="ghost" track="signIn.emailCode.exit" onClick={() => void leaveEmailCodeFlow()}>
        {text("signIn.emailCode.exit")}
      </Button>
    </main>
  );
}

/** `email` is where a code was sent to; null before that. */
function CodeForm({ email }: { readonly email: string | null }) {
  const { text } = useI18n();
  const [typed, setTyped] = useState("");
  // Mail programs show and copy a code in groups.
  const code = typed.replaceAll(/\s/g, "");
  const [state, setState] = useState(START);
  const field = useRef<HTMLInputElement>(null);
  const { busy, error, attemptsUsedUp, limit, refused } = state;
  const secondsLeft = useSecondsLeft(limit);
  const isLimited = limit === "unknown" || secondsLeft > 0;
  const isSent = email !== null;

  async function run(kind: "send" | "verify") {
    // A send keeps the earlier error while it runs. retriesSend depends on it, so clearing it
    // would take away the very button that was pressed and is showing its busy state.
    setState((known) => ({ ...known, busy: kind, error: kind === "verify" ? null : known.error }));
    const reply = await runEmailCodeOperation(
      kind === "send" ? { op: "sendEmailCode" } : { op: "verifyEmailCode", code },
    );
    // The person may have typed during the wait, so the reply is folded into the state as it is
    // now and not into the one this call started with.
    setState((known) => afterCodeReply(known, kind, reply));
    // The button that was pressed may have gone, or be of no use for a while.
    if ((kind === "verify" && !reply.ok) || document.activeElement === document.body) field.current?.focus();
  }
  // isSent is tested first, so a form that opens with a code already sent doesn't use up the one
  // automatic send. takeFirstCodeSend keeps its mark outside the component, so mounting the form
  // again doesn't send a second code.
  const sendFirstCode = useEffectEvent(() => {
    if (!isSent && takeFirstCodeSend()) void run("send");
  });
  useEffect(() => {
    sendFirstCode();
    field.current?.focus();
  }, []);

  // Somebody who may have no further code can still have one from before.
  const canVerify = busy === null && code !== "" && !attemptsUsedUp && (isSent || isLimited);
  // Before any code was sent there is nothing to verify, so a failed send puts the retry button in
  // the main place. Once a code is out, the verify button stays and the retry button comes below
  // it.
  const retriesSend = error === "send" && !isSent;
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    // Enter in the field submits the form whatever the buttons show, so the conditions are tested
    // here again.
    if (canVerify && !retriesSend) void run("verify");
  };
  const sendAgain = (
    <Button
      variant={retriesSend ? "primary" : "secondary"}
      size={retriesSend ? "lg" : "md"}
      track="signIn.emailCode.retry"
      busy={busy === "send"}
      disabled={busy !== null}
      onClick={() => void run("send")}
    >
      {text("signIn.emailCode.retry")}
    </Button>
  );
  const limitKey = limit === "unknown" ? "signIn.emailCode.unknownLimit" : "signIn.emailCode.timedLimit";
  // Several notes can hold at once, for example a running request together with used-up attempts.
  // Entries that are false are skipped when drawn, and the message key serves as the React key, so
  // each key may stand here only once.
  const notes: readonly (MessageKey | false)[] = [
    busy !== null && "status.working",
    attemptsUsedUp && "signIn.emailCode.attempts",
    error === "unavailable" && "errors.signIn.failed",
    error === "send" && "signIn.emailCode.sendFailure",
    // That one says that the code received can still be tried.
    isLimited && refused && !attemptsUsedUp && limitKey,
  ];
  return (
    <form onSubmit={onSubmit} className="flex flex-col gap-space-16">
      {isSent && (
        <p className="wrap-anywhere text-balance text-center text-secondary">
          {text("signIn.emailCode.sent", { email })}
        </p>
      )}
      <Field
        kind="input"
        ref={field}
        label={text("signIn.emailCode.field")}
        help={text("signIn.emailCode.hint")}
        error={error === "invalid" ? text("signIn.emailCode.invalid") : null}
        errorRole="alert"
        autoComplete="one-time-code"
        private
        value={typed}
        onChange={(value) => {
          setTyped(value);
          // Typing answers a wrong or unchecked code, so those errors go. A "send" error stays,
          // because typing doesn't mend it and it decides which buttons are drawn.
          if (error === "invalid" || error === "unavailable") setState({ ...state, error: null });
        }}
      />
      <div aria-live="polite" className="flex flex-col gap-space-4 text-secondary text-small empty:hidden">
        {notes.map((key) => key && <p key={key}>{text(key)}</p>)}
      </div>
      {retriesSend ? (
        sendAgain
      ) : (
        <Button
          variant="primary"
          size="lg"
          track="signIn.emailCode.verify"
          busy={busy === "verify"}
          disabled={!canVerify}
          onClick={() => void run("verify")}
        >
          {text(
            error === "invalid" || error === "unavailable"
              ? "signIn.emailCode.retry"
              : "signIn.emailCode.verify",
          )}
        </Button>
      )}
      {error === "send" && isSent && sendAgain}
      <Button
        variant="secondary"
        track="signIn.emailCode.resend"
        busy={busy === "send"}
        disabled={busy !== null || isLimited}
        onClick={() => void run("send")}
      >
        {isLimited
          ? limit === "unknown"
            ? text("signIn.emailCode.unknownResend")
            : text("signIn.emailCode.timedResend", { seconds: secondsLeft })
          : text("signIn.emailCode.resend")}
      </Button>
    </form>
  );
}
