import { redactedConnectorUrl } from "@mivo/shared/connectors/address";
import { normaliseSecretName } from "@mivo/shared/connectors/credentials";
import { VariableNameSchema } from "@mivo/shared/connectors/registry";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { featureOff } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { readClipboardText } from "../ui/clipboard";
import { AlertLine, HeadedDialog } from "../ui/dialog";
import { Field } from "../ui/field";
import { Icon } from "../ui/icon";
import { NumberedStep, StepText } from "../ui/numbered-step";
import { runConnectorClipboard } from "./requests";

// On the desktop a secret goes from the clipboard through the main process to the Runtime, and this page never has it.
// A page that is away from that computer reads the clipboard itself.

interface CredentialDialogActionsProps {
  /** What confirming does. */
  readonly action: MessageKey;
  readonly busy?: boolean;
  readonly disabled?: boolean;
  readonly onClose: () => void;
  readonly onConfirm: () => void;
}

export function CredentialDialogActions(props: CredentialDialogActionsProps) {
  const { action, busy = false, disabled = false, onClose, onConfirm } = props;
  const { text } = useI18n();
  return (
    <>
      <Button variant="secondary" track="common.cancel" disabled={busy} onClick={onClose}>
        {text("common.cancel")}
      </Button>
      <Button variant="primary" track={action} busy={busy} disabled={disabled} onClick={onConfirm}>
        {text(action)}
      </Button>
    </>
  );
}

/** A heading in a dialog with what belongs to it. */
export const CredentialBlock = ({
  title,
  children,
}: {
  readonly title: string;
  readonly children: ReactNode;
}) => (
  <section className="flex flex-col items-start gap-space-8 rounded-lg border border-subtle bg-surface p-space-14">
    <h3 className="font-semibold">{title}</h3>
    {children}
  </section>
);

export const Note = ({ children }: { readonly children: ReactNode }) => (
  <p className="text-pretty text-secondary text-small">{children}</p>
);

interface ConnectorNameFieldProps {
  readonly name: string;
  readonly disabled: boolean;
  readonly ref: React.Ref<HTMLInputElement>;
  readonly onChange: (name: string) => void;
}

export function ConnectorNameField({ name, ...field }: ConnectorNameFieldProps) {
  const { text } = useI18n();
  return (
    <Field
      kind="input"
      label={text("connectors.confirm.name")}
      help={text("connectors.confirm.nameHelp")}
      autoComplete="off"
      value={name}
      {...field}
    />
  );
}

type CredentialMode = "key" | "address";

interface ConnectorConfirmDialogProps {
  readonly name: string;
  readonly mode: "plain" | CredentialMode;
  readonly accountVersion: number;
  /** An address with a key that the person has typed. */
  readonly initialAddress?: string;
  readonly summary?: ReactNode;
  readonly publisher?: string;
  /** What the publisher says on how to get the key or the address. */
  readonly publisherInstructions?: string;
  readonly beforeCredential?: ReactNode;
  readonly beforeStartsOff?: ReactNode;
  readonly details?: ReactNode;
  /** False while something else in the dialog is not filled in. */
  readonly ready?: boolean;
  /**
   * Adds the connector under this name. The value is null where the main process holds it. "sign-in": the person has
   * to sign in first, in another dialog.
   */
  readonly onAdd: (name: string, value: string | null) => Promise<boolean | "sign-in">;
  readonly onClose: () => void;
}

/** Confirms a new connector, and takes the key or the address that it needs. */
export function ConnectorConfirmDialog(props: ConnectorConfirmDialogProps) {
  const { mode, accountVersion, publisher, publisherInstructions, ready = true, onAdd, onClose } = props;
  const { text } = useI18n();
  const [name, setName] = useState(props.name);
  /** Its value is null where the main process has it. */
  const [held, setHeld] = useState<{ readonly value: string | null } | null>(
    props.initialAddress === undefined ? null : { value: props.initialAddress },
  );
  const [work, setWork] = useState<"pasting" | "adding" | null>(null);
  const [failed, setFailed] = useState(false);
  const nameField = useRef<HTMLInputElement>(null);
  const isAway = featureOff("localHost");

  useEffect(() => {
    if (mode === "plain" || isAway) return;
    return () => void runConnectorClipboard({ kind: "discard" });
  }, [mode, isAway]);

  async function paste(credential: CredentialMode): Promise<void> {
    setWork("pasting");
    setHeld(null);
    const value = isAway ? await readCredential(credential) : null;
    const isHeld = isAway
      ? value !== null
      : await runConnectorClipboard({ kind: "capture", account_version: accountVersion, mode: credential });
    setHeld(isHeld ? { value } : null);
    setFailed(!isHeld);
    setWork(null);
  }

  async function add(): Promise<void> {
    setWork("adding");
    const result = await onAdd(name.trim(), held?.value ?? null);
    if (result === "sign-in") return;
    setWork(null);
    if (result) return onClose();
    setFailed(true);
    // The main process forgets a secret after a while, so it is copied anew.
    if (held?.value === null) setHeld(null);
  }

  return (
    <HeadedDialog
      title={text("connectors.confirm.title", { name: props.name })}
      width="lg"
      initialFocus={nameField}
      onClose={() => {
        if (work === null) onClose();
      }}
      actions={
        <CredentialDialogActions
          action="connectors.confirm.submit"
          busy={work === "adding"}
          disabled={!ready || name.trim() === "" || work !== null || (mode !== "plain" && held === null)}
          onClose={onClose}
          onConfirm={() => void add()}
        />
      }
    >
      {props.summary}
      {publisher && <Note>{text("connectors.publisher.from", { publisher })}</Note>}
      <ConnectorNameField ref={nameField} name={name} disabled={work !== null} onChange={setName} />
      {props.beforeCredential}
      {mode !== "plain" && (
        <CredentialBlock title={text(`connectors.confirm.${mode}`)}>
          {publisherInstructions && (
            <Note>
              {text("connectors.confirm.publisherSays", { name: name.trim() || props.name })}{" "}
              {publisherInstructions}
            </Note>
          )}
          {mode === "address" && <Note>{text("connectors.address.privateHint")}</Note>}
          <Note>{text(`connectors.confirm.${mode}Step`)}</Note>
          <div className="flex items-center gap-space-12">
            <Button
              variant="secondary"
              track="project.secrets.paste"
              disabled={work !== null}
              onClick={() => void paste(mode)}
            >
              {text("project.secrets.paste")}
            </Button>
            {held !== null && <Icon name="circle-check" className="text-success" />}
          </div>
          {mode === "key" && <PasteNote />}
        </CredentialBlock>
      )}
      {props.beforeStartsOff}
      <Note>{text("connectors.confirm.startsOff")}</Note>
      {props.details}
      {failed && <AlertLine>{text("chat.continuation.retry")}</AlertLine>}
    </HeadedDialog>
  );
}

/** The secret in the clipboard; null where what it holds cannot be one. */
export async function readCredential(mode: CredentialMode): Promise<string | null> {
  const value = await readClipboardText();
  if (!value) return null;
  // An address without a secret belongs into the plain form.
  const isFit = mode === "key" || (/^https:/i.test(value) && redactedConnectorUrl(value) !== null);
  return isFit ? value : null;
}

const PasteNote = () => {
  const { text } = useI18n();
  return (
    <p className="text-pretty text-caption text-secondary">
      {text(featureOff("localHost") ? "connectors.confirm.pasteBodyWeb" : "project.secrets.pasteBody")}
    </p>
  );
};

interface ConnectorKeyDialogProps {
  readonly title: string;
  /** Without it the person names the key. */
  readonly keyName?: string;
  readonly canSkip?: boolean;
  readonly busy: boolean;
  readonly failed: boolean;
  readonly onClose: () => void;
  /** Saves the key; without a value, the one in the clipboard. */
  readonly onSave: (name: string, value: string | null) => Promise<boolean>;
  readonly onSkip?: () => void;
}

/** Takes one key from the clipboard. */
export function ConnectorKeyDialog(props: ConnectorKeyDialogProps) {
  const { title, keyName, canSkip = false, onClose, onSave, onSkip } = props;
  const { text } = useI18n();
  const [name, setName] = useState(keyName ?? "");
  const [isSaving, setIsSaving] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);
  const nameField = useRef<HTMLInputElement>(null);
  const busy = props.busy || isSaving;

  async function save(): Promise<void> {
    setIsSaving(true);
    const isAway = featureOff("localHost");
    const value = isAway ? await readClipboardText() : null;
    const isSaved = (!isAway || Boolean(value)) && (await onSave(name, value));
    setHasFailed(!isSaved);
    setIsSaving(false);
  }

  return (
    <HeadedDialog
      title={title}
      {...(keyName === undefined && { initialFocus: nameField })}
      onClose={() => {
        if (!busy) onClose();
      }}
      actions={
        <>
          {canSkip && onSkip && (
            <span className="mr-auto flex">
              <Button
                variant="ghost"
                track="connectors.address.addWithoutKey"
                disabled={busy}
                onClick={onSkip}
              >
                {text("connectors.address.addWithoutKey")}
              </Button>
            </span>
          )}
          <CredentialDialogActions
            action="project.secrets.paste"
            busy={busy}
            disabled={!VariableNameSchema.safeParse(name).success}
            onClose={onClose}
            onConfirm={() => void save()}
          />
        </>
      }
    >
      <ol className="flex flex-col gap-space-16">
        <NumberedStep number={1}>
          <StepText title={text("project.secrets.copyStep")}>{text("project.secrets.copyBody")}</StepText>
        </NumberedStep>
        {keyName === undefined && (
          <NumberedStep number={2}>
            <Field
              kind="input"
              ref={nameField}
              label={text("project.secrets.name")}
              autoComplete="off"
              value={name}
              disabled={busy}
              onChange={(typed) => setName(normaliseSecretName(typed))}
            />
          </NumberedStep>
        )}
        <NumberedStep number={keyName === undefined ? 3 : 2}>
          <p className="font-semibold text-small">{text("project.secrets.paste")}</p>
          <PasteNote />
        </NumberedStep>
      </ol>
      {(hasFailed || props.failed) && !busy && <AlertLine>{text("chat.continuation.retry")}</AlertLine>}
    </HeadedDialog>
  );
}
