/*
 * Leads a person through a browser sign-in, either to a connector they have or to one that is
 * added in the same go. One phase drives what is drawn: it begins at "confirm", turns to "waiting"
 * while runConnectorSignIn does the work through the client, and then holds the outcome. A saved
 * outcome closes the dialog; the others bring the form back, with a retry after a failure. If a
 * newly added connector could not be taken back, the retry first removes it, and only then can a
 * new sign-in start.
 */
import type { ConnectorDefinition, ConnectorEntry } from "@mivo/shared/connectors/store";
import { pause } from "@mivo/shared/values/pause";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { featureOff } from "../device/bridge";
import { BrowserSignInWaitDialog } from "../engines/sign-in/dialogs";
import { useI18n } from "../i18n/use-i18n";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { HeadedDialog } from "../ui/dialog";
import type { ConnectorClient } from "./client";
import { ConnectorNameField, CredentialBlock, CredentialDialogActions, Note } from "./credential-dialogs";
import { noteConnectorFixed } from "./left-out";
import { type ConnectorSignInOutcome, openSignInWindow, runConnectorSignIn } from "./sign-in";

/**
 * The pause before each status request, passed to the run as its wait.
 */
const STATUS_WAIT_MS = 1000;

/**
 * The outcomes that keep the dialog open. They are stored as the phase itself, so the reason or
 * the leftover entry stays at hand for drawing.
 */
type Ended = Exclude<ConnectorSignInOutcome<ConnectorEntry>, { readonly state: "saved" }>;

interface ConnectorSignInDialogProps {
  /**
   * Only the starting value of the name field; a later change of this prop does not replace what
   * was typed.
   */
  readonly name: string;
  /** The connector to sign in to, or what is to be added with a sign-in. */
  readonly connector: { readonly entry: ConnectorEntry } | { readonly definition: ConnectorDefinition };
  readonly client: ConnectorClient;
  /**
   * Goes along with each add, sign-in and remove request. A running sign-in keeps the value it
   * started with, even if the prop changes meanwhile.
   */
  readonly accountVersion: number;
  readonly summary?: ReactNode;
  readonly details?: ReactNode;
  readonly onClose: () => void;
  /** Something about the person's connectors may have changed. */
  readonly onChange: () => void;
  /**
   * Called after onChange and before onClose, and only when the sign-in was saved.
   */
  readonly onSaved?: (entry: ConnectorEntry) => void;
}

export function ConnectorSignInDialog(props: ConnectorSignInDialogProps) {
  const { connector, client, accountVersion, summary, onClose, onChange, onSaved } = props;
  const { text } = useI18n();
  const [name, setName] = useState(props.name);
  const [phase, setPhase] = useState<{ readonly state: "confirm" | "waiting" } | Ended>({ state: "confirm" });
  const [isRemoving, setIsRemoving] = useState(false);
  const run = useRef<AbortController>(null);
  const nameField = useRef<HTMLInputElement>(null);
  // Unmounting aborts a running sign-in, which ends the polling and makes the run cancel and take
  // back a connector it added. The ref is read at cleanup, so the latest run is the one stopped.
  useEffect(() => () => run.current?.abort(), []);

  const isNew = "definition" in connector;
  const leftOver = phase.state === "remove_failed" ? phase.entry : null;
  // A name of spaces alone becomes empty here, which disables the confirm button.
  const shownName = name.trim();

  async function start(): Promise<void> {
    const controller = new AbortController();
    run.current = controller;
    // Has to come before the first await: a tab opened in advance is allowed only while the click
    // is still being handled.
    const browser = openSignInWindow(featureOff("localHost"));
    setPhase({ state: "waiting" });
    const outcome = await runConnectorSignIn<ConnectorEntry>({
      connector: isNew
        ? { create: () => client.add(accountVersion, { ...connector.definition, name: shownName }) }
        : connector,
      signIn: (entry, kind) => client.signIn(accountVersion, entry, kind),
      remove: (entry) => client.remove(accountVersion, entry),
      open: browser.open,
      wait: (signal) => pause(STATUS_WAIT_MS, signal),
      signal: controller.signal,
    });
    // Closes a tab opened in advance that never got an address, for example when adding the
    // connector failed. A tab in use stays open.
    browser.close();
    // A cancelled attempt says nothing about whether the sign-in works, so nothing is recorded for
    // it. A new connector is skipped because there is no earlier entry to record it on.
    if (!isNew && outcome.state !== "cancelled")
      client.recordSignIn(connector.entry.id, outcome.state === "failed");
    // Runs for every outcome, since a failed or cancelled attempt may also have added and removed
    // a connector.
    onChange();
    if (outcome.state !== "saved") return setPhase(outcome);
    noteConnectorFixed(outcome.entry.id, "sign_in_expired");
    onSaved?.(outcome.entry);
    onClose();
  }

  // Repeats the removal alone. While it fails the phase stays "remove_failed" and the same banner
  // remains; once it succeeds the phase becomes "failed", where retry starts a fresh sign-in.
  async function removeLeftOver(entry: ConnectorEntry): Promise<void> {
    setIsRemoving(true);
    const isRemoved = await client.remove(accountVersion, entry);
    setIsRemoving(false);
    if (!isRemoved) return;
    setPhase({ state: "failed" });
    onChange();
  }

  // Replaces the form while this component stays mounted, so the typed name is still there
  // afterwards. Cancel merely aborts; the wait dialog goes away once the run has cleaned up and
  // returned.
  if (phase.state === "waiting")
    return (
      <BrowserSignInWaitDialog
        app={shownName}
        message={text("engines.signIn.waitingBrowser")}
        onCancel={() => run.current?.abort()}
      />
    );

  const reason = phase.state === "failed" ? phase.reason : undefined;
  const body = featureOff("localHost") ? "connectors.confirm.signInBodyWeb" : "connectors.confirm.signInBody";
  // Closing is ignored during a removal, so its result still finds the dialog open.
  const close = () => {
    if (!isRemoving) onClose();
  };
  return (
    <HeadedDialog
      title={
        isNew
          ? text("connectors.confirm.title", { name: shownName })
          : text("engines.signIn.title", { engine: shownName })
      }
      width={summary ? "lg" : "default"}
      {...(isNew && { initialFocus: nameField })}
      onClose={close}
      actions={
        leftOver ? (
          <Button variant="secondary" track="common.cancel" disabled={isRemoving} onClick={close}>
            {text("common.cancel")}
          </Button>
        ) : (
          <CredentialDialogActions
            action={isNew ? "connectors.confirm.signInSubmit" : "engines.signedOut.signIn"}
            disabled={shownName === ""}
            onClose={close}
            onConfirm={() => void start()}
          />
        )
      }
    >
      {phase.state === "cancelled" && isNew && (
        <p role="status" className="rounded-lg border border-subtle bg-surface p-space-14 text-small">
          {text("connectors.signIn.cancelled", { name: shownName })}
        </p>
      )}
      {(phase.state === "failed" || leftOver) && (
        <Banner
          tone="error"
          icon="circle-alert"
          title={text(leftOver ? "connectors.signIn.removeFailed" : "connectors.signIn.failed", {
            name: shownName,
          })}
          detail={text(
            reason ? "connectors.signIn.publicClientUnsupported" : "connectors.signIn.failedDetail",
          )}
          action={{
            label: text("chat.continuation.retry"),
            track: "chat.continuation.retry",
            busy: isRemoving,
            onClick: () => void (leftOver ? removeLeftOver(leftOver) : start()),
          }}
        />
      )}
      {summary}
      {isNew && (
        <ConnectorNameField ref={nameField} name={name} disabled={leftOver !== null} onChange={setName} />
      )}
      <CredentialBlock title={text("connectors.confirm.signIn")}>
        <Note>{text(body, { name: shownName })}</Note>
      </CredentialBlock>
      {isNew && <Note>{text("connectors.confirm.startsOff")}</Note>}
      {props.details}
    </HeadedDialog>
  );
}
