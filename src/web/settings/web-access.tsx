import type {
  RelayLoginReply,
  RelayState,
  RelayStatusReply,
  RuntimePresence,
} from "@mivo/shared/relay/presence";
import { type ReactNode, type Ref, useEffect, useId, useRef, useState } from "react";
import { bridgeOf } from "../device/bridge";
import { WEB_ADDRESS } from "../i18n/catalogs/addresses";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { useAccount } from "../stores/account";
import { BUTTON_LINK_CLASSES, Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { focusElement } from "../ui/focus";
import { Icon } from "../ui/icon";
import type { IconName } from "../ui/icons";
import { pressedKey } from "../ui/keys";
import { NavLink } from "../ui/nav-link";
import { SettingsDialogRow } from "../ui/settings-dialog";
import {
  onRelayUserCode,
  pageRelayLogin,
  pageRelayLogout,
  pageRelayStatus,
  relativeTimeOf,
  remoteRuntimeLabel,
  useRelayReplacement,
} from "./relay";

const RELAY_POLL_MS = 5000;
const RELAY_POLL_LIMIT = 120_000 / RELAY_POLL_MS;

/** What can be done in a state: connect, or wait for a connection that comes about by itself. */
const STATE_KINDS: Readonly<Record<RelayState, "connectable" | "pending" | "settled">> = {
  logged_out: "connectable",
  login_required: "connectable",
  replaced: "connectable",
  connecting: "pending",
  backoff: "pending",
  stopped: "pending",
  online: "settled",
  disabled: "settled",
};

const RELAY_STATE_KEYS: Readonly<Record<RelayState, MessageKey>> = {
  online: "settings.web.online",
  connecting: "settings.web.connecting",
  backoff: "settings.web.connecting",
  stopped: "settings.web.connecting",
  logged_out: "settings.web.loggedOut",
  login_required: "settings.web.loginRequired",
  replaced: "settings.web.replaced",
  disabled: "settings.web.disabled",
};

type LoginError = Extract<RelayLoginReply, { readonly ok: false }>["error"];

interface WebAccess {
  /** null until it was read. */
  readonly status: RelayStatusReply | null;
  readonly busy: "check" | "connect" | "disconnect" | null;
  /** The code that the page in the browser may ask for. */
  readonly userCode: string | null;
  readonly loginError: LoginError | null;
  /** The other computer that the person left in place. */
  readonly keptMachine: string | null;
  readonly hasPollsLeft: boolean;
  readonly check: () => Promise<void>;
  readonly connect: () => Promise<void>;
  readonly disconnect: () => Promise<void>;
}

function useWebAccess(dropQuestion: () => void): WebAccess {
  const [status, setStatus] = useState<RelayStatusReply | null>(null);
  const [busy, setBusy] = useState<WebAccess["busy"]>(null);
  const [userCode, setUserCode] = useState<string | null>(null);
  const [loginError, setLoginError] = useState<LoginError | null>(null);
  const [keptMachine, setKeptMachine] = useState<string | null>(null);
  const [pollsLeft, setPollsLeft] = useState(RELAY_POLL_LIMIT);
  const changes = useRef(0);

  const store = (next: RelayStatusReply) => {
    changes.current += 1;
    setStatus(next);
  };
  /** What was read before the person connected or disconnected no longer counts. */
  const read = async () => {
    const before = changes.current;
    const next = await pageRelayStatus();
    if (before === changes.current) store(next);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: read once when the row appears.
  useEffect(() => void read(), []);
  useEffect(() => onRelayUserCode(setUserCode), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each status starts the wait anew.
  useEffect(() => {
    if (!status?.ok || STATE_KINDS[status.state] !== "pending" || pollsLeft === 0) return;
    const timer = setTimeout(async () => {
      await read();
      setPollsLeft((left) => Math.max(0, left - 1));
    }, RELAY_POLL_MS);
    return () => clearTimeout(timer);
  }, [status, pollsLeft]);

  return {
    status,
    busy,
    userCode,
    loginError,
    keptMachine,
    hasPollsLeft: pollsLeft > 0,
    async check() {
      setBusy("check");
      setPollsLeft(RELAY_POLL_LIMIT);
      await read();
      setBusy(null);
    },
    async connect() {
      setKeptMachine(null);
      setUserCode(null);
      setLoginError(null);
      setBusy("connect");
      const reply = await pageRelayLogin();
      dropQuestion();
      setBusy(null);
      setUserCode(null);
      if (!reply.ok) return setLoginError(reply.error);
      if (reply.kept) setKeptMachine(remoteRuntimeLabel(reply.kept));
      setPollsLeft(RELAY_POLL_LIMIT);
      store({ ok: true, state: reply.state });
    },
    async disconnect() {
      setBusy("disconnect");
      setLoginError(null);
      const reply = await pageRelayLogout();
      setBusy(null);
      if (reply.ok) store(reply);
      else setLoginError("failed");
    },
  };
}

/** Lets the person use Mivo from a browser elsewhere, while their coworkers work on this computer. */
export function WebAccessRow() {
  const { phase } = useAccount();
  return phase === "signedIn" && bridgeOf()?.features.relayConnect === true ? <WebAccessCard /> : null;
}

function WebAccessCard() {
  const { text } = useI18n();
  const { runtime, answer } = useRelayReplacement();
  const access = useWebAccess(() => answer(false));
  const { status } = access;
  const isOnline = status?.ok === true && status.state === "online";
  const isPending = status?.ok === true && STATE_KINDS[status.state] === "pending";
  return (
    <SettingsDialogRow
      message="settings.web.title"
      icon="link"
      value={
        status &&
        text(
          isOnline
            ? "settings.web.connected"
            : isPending
              ? "settings.web.connecting"
              : "settings.web.loggedOut",
        )
      }
      {...(isOnline && { valueClassName: "text-small text-success" })}
      beforeClose={() => {
        answer(false);
        return runtime === null;
      }}
    >
      <section aria-label={text("settings.web.title")} className="flex flex-col gap-space-16">
        {runtime ? (
          <WebAccessReplacementConfirm runtime={runtime} onAnswer={answer} />
        ) : (
          <>
            <Diagram isOnline={isOnline} />
            <p>{text("settings.web.intro")}</p>
            <p className="text-secondary">{text("settings.web.sameAccount")}</p>
            <StatusLine access={access} />
            {access.busy === "connect" && access.userCode && (
              <p className="self-center rounded-md border border-strong border-dashed px-space-20 py-space-10 font-mono text-title">
                {access.userCode}
              </p>
            )}
            {access.loginError && <AlertLine>{text(`settings.web.${access.loginError}`)}</AlertLine>}
            <Actions access={access} />
          </>
        )}
      </section>
    </SettingsDialogRow>
  );
}

function Diagram({ isOnline }: { readonly isOnline: boolean }) {
  const { text } = useI18n();
  const line = isOnline ? "border-success" : "border-strong border-dashed";
  return (
    <div
      aria-hidden="true"
      className="flex items-start justify-center gap-space-12 rounded-lg bg-surface p-space-16"
    >
      <Place icon="monitor">{text("settings.web.computer")}</Place>
      <span className={`mt-space-20 min-w-0 max-w-aside flex-1 border-t-2 ${line}`} />
      <Place icon="globe">{text("settings.web.host")}</Place>
    </div>
  );
}

function Place({ icon, children }: { readonly icon: IconName; readonly children: ReactNode }) {
  return (
    <span className="flex min-w-0 flex-col items-center gap-space-6 text-caption text-secondary">
      <span className="flex size-control-lg items-center justify-center rounded-md border border-subtle bg-raised text-primary">
        <Icon name={icon} size={18} />
      </span>
      <span className="wrap-anywhere text-center">{children}</span>
    </span>
  );
}

function StatusLine({ access }: { readonly access: WebAccess }) {
  const { text } = useI18n();
  const { status, busy, userCode, keptMachine, hasPollsLeft } = access;
  if (!status) return null;
  const isOnline = status.ok && status.state === "online";
  const isPolling = status.ok && STATE_KINDS[status.state] === "pending" && hasPollsLeft;
  const dot = isOnline
    ? "bg-success"
    : busy === "connect" || isPolling
      ? "bg-accent-indicator"
      : "bg-secondary";
  const said = () => {
    if (busy === "connect")
      return userCode ? text("settings.web.finishCode", { code: userCode }) : text("settings.web.finish");
    if (keptMachine) return text("settings.web.replacement.keptReason", { machine: keptMachine });
    return text(status.ok ? RELAY_STATE_KEYS[status.state] : "settings.web.unknown");
  };
  return (
    <div role="status" className="flex gap-space-8">
      <span aria-hidden="true" className={`mt-space-8 size-dot shrink-0 rounded-full ${dot}`} />
      <span className="wrap-anywhere min-w-0">{said()}</span>
    </div>
  );
}

function Actions({ access }: { readonly access: WebAccess }) {
  const { text } = useI18n();
  const { status, busy, keptMachine, hasPollsLeft } = access;
  const connect = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (keptMachine) focusElement(connect.current);
  }, [keptMachine]);
  if (!status) return null;

  const check = (variant: "secondary" | "ghost") => (
    <Button
      variant={variant}
      track="settings.web.check"
      busy={busy === "check"}
      disabled={busy !== null && busy !== "check"}
      keepFocusWhileBusy
      onClick={() => void access.check()}
    >
      {text("settings.web.check")}
    </Button>
  );
  const actions = () => {
    if (!status.ok) return check("secondary");
    const kind = STATE_KINDS[status.state];
    if (kind === "connectable")
      return (
        <Button
          variant="primary"
          track="settings.web.connect"
          busy={busy === "connect"}
          keepFocusWhileBusy
          ref={connect as Ref<HTMLButtonElement>}
          onClick={() => void access.connect()}
        >
          {text(busy === "connect" ? "settings.web.waiting" : "settings.web.connect")}
        </Button>
      );
    return (
      <>
        {kind === "pending" && !hasPollsLeft && check("ghost")}
        <Button
          variant="secondary"
          track="settings.web.disconnect"
          busy={busy === "disconnect"}
          disabled={busy !== null && busy !== "disconnect"}
          keepFocusWhileBusy
          onClick={() => void access.disconnect()}
        >
          {text("settings.web.disconnect")}
        </Button>
        {status.state === "online" && (
          <NavLink
            href={`https://${WEB_ADDRESS}`}
            track="settings.web.open"
            external
            className={BUTTON_LINK_CLASSES}
          >
            {text("settings.web.open")}
          </NavLink>
        )}
      </>
    );
  };
  return <div className="flex flex-wrap justify-end gap-space-8">{actions()}</div>;
}

interface ReplacementProps {
  readonly runtime: RuntimePresence;
  readonly onAnswer: (replace: boolean) => void;
}

function WebAccessReplacementConfirm({ runtime, onAnswer }: ReplacementProps) {
  const { text, locale } = useI18n();
  const tooltipId = useId();
  const cancel = useRef<HTMLButtonElement>(null);
  useEffect(() => focusElement(cancel.current), []);
  const machine = remoteRuntimeLabel(runtime);
  const seen = relativeTimeOf(runtime.last_seen_at, locale);
  const question = text("settings.web.replacement.question", {
    machine,
    time: seen?.relative ?? text("settings.web.replacement.unknownTime"),
  });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape answers from every control inside.
    <div
      className="flex flex-col gap-space-12"
      onKeyDown={(event) => {
        if (pressedKey(event) !== "Escape") return;
        event.preventDefault();
        event.stopPropagation();
        onAnswer(false);
      }}
    >
      {seen ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches the exact time here.
        <p tabIndex={0} aria-describedby={tooltipId} className="group relative font-semibold">
          {question}
          <span
            id={tooltipId}
            role="tooltip"
            className="absolute top-full left-0 z-(--z-menu) mt-space-4 hidden w-max max-w-full rounded-md border border-strong bg-overlay px-space-10 py-space-6 font-normal text-caption shadow-overlay group-hover:block group-focus:block"
          >
            {seen.exact}
          </span>
        </p>
      ) : (
        <p className="font-semibold">{question}</p>
      )}
      <p className="text-secondary">{text("settings.web.replacement.consequence", { machine })}</p>
      <div className="flex flex-wrap justify-end gap-space-8">
        <Button
          variant="secondary"
          track="settings.web.replacement.cancel"
          ref={cancel}
          onClick={() => onAnswer(false)}
        >
          {text("settings.web.replacement.cancel")}
        </Button>
        <Button variant="primary" track="settings.web.replacement.replace" onClick={() => onAnswer(true)}>
          {text("settings.web.replacement.replace")}
        </Button>
      </div>
    </div>
  );
}
