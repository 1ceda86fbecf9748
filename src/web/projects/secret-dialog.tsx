/*
 * Draws the dialog for adding, replacing or removing one secret of a project. It holds no state:
 * the edit comes in as a prop, each change goes back as a whole new edit through `onChange`, and
 * the caller does the saving in `onConfirm`. There is no field for the value; the steps ask the
 * person to copy it, and the confirm button stands for pasting. A typed name is normalised at once
 * and checked against the taken ones, which decides whether the dialog can be confirmed.
 */
import { normaliseSecretName, type ProjectSecretsRequest } from "@mivo/shared/connectors/credentials";
import { useI18n } from "../i18n/use-i18n";
import { AlertLine, ConfirmDialog } from "../ui/dialog";
import { Field } from "../ui/field";
import { LoadingLine } from "../ui/loading-line";
import { NumberedStep, StepText } from "../ui/numbered-step";
import { secretNameError } from "./secret-names";

export interface SecretEdit {
  /**
   * "list" only reads, so there is nothing to confirm for it.
   */
  readonly action: Exclude<ProjectSecretsRequest["action"], "list">;
  /**
   * Empty until a new secret is given a name. For the other two actions it is the name of an
   * existing secret, and the dialog has no field for changing it.
   */
  readonly name: string;
  /** It is typed for coworkers, and not given to them. */
  readonly isPassword: boolean;
}

/**
 * Each kind needs a text in `FAILURE_KEYS`, for keys and for passwords.
 */
export type SecretFailure = "empty" | "keychain" | "failed";

interface ProjectSecretDialogProps {
  readonly edit: SecretEdit;
  /** The names that the project's secrets have. */
  readonly taken: readonly string[];
  /**
   * Where this is false the choice of use is left out, and an added secret keeps the `isPassword`
   * that it was opened with.
   */
  readonly canSavePasswords: boolean;
  /**
   * Locks the fields, takes the confirm label away and hides an earlier failure.
   */
  readonly busy: boolean;
  readonly failure: SecretFailure | null;
  /** Null closes the dialog. */
  readonly onChange: (edit: SecretEdit | null) => void;
  readonly onConfirm: () => void;
}

/** Tells how to hand over a value, which goes from the clipboard to where it is kept. */
export function ProjectSecretDialog(props: ProjectSecretDialogProps) {
  const { edit, taken, canSavePasswords, busy, failure, onChange, onConfirm } = props;
  const { action, name, isPassword } = edit;
  const { text } = useI18n();
  // Only a new name is checked. One to replace or remove is in `taken` already and would be
  // refused as "taken".
  const nameError = action === "add" ? secretNameError(name, taken) : null;
  // The empty name needs a test of its own: `secretNameError` gives null for it, so that no error
  // shows before anybody has typed.
  const isReady = !busy && name !== "" && nameError === null;
  const confirm = action === "remove" ? "project.secrets.remove" : "project.secrets.paste";
  const title = {
    add: text("project.secrets.add"),
    replace: text("project.secrets.replaceTitle", { name }),
    remove: text("project.secrets.remove"),
  }[action];
  const removal = isPassword ? "project.secrets.passwordRemoveBody" : "project.secrets.removeBody";
  // To add takes three steps: copy, name, paste. To replace leaves out the name, so pasting
  // becomes step 2; to remove has no steps, only the body text.
  return (
    <ConfirmDialog
      open
      danger={action === "remove"}
      title={title}
      body={action === "remove" ? text(removal, { name }) : undefined}
      cancelLabel={text("common.cancel")}
      cancelTrack="common.cancel"
      confirmLabel={isReady ? text(confirm) : null}
      confirmTrack={confirm}
      busy={busy}
      onCancel={() => onChange(null)}
      onConfirm={onConfirm}
    >
      {action === "add" && canSavePasswords && (
        <Field
          kind="select"
          label={text("project.secrets.use")}
          track="project.secrets.use"
          value={isPassword ? "password" : "apiKey"}
          disabled={busy}
          options={(["apiKey", "password"] as const).map((value) => ({
            value,
            label: text(`project.secrets.${value}`),
          }))}
          onChange={(value) => onChange({ ...edit, isPassword: value === "password" })}
        />
      )}
      {action !== "remove" && (
        <ol className="flex flex-col gap-space-16">
          <NumberedStep number={1}>
            <StepText title={text(isPassword ? "project.secrets.copyPassword" : "project.secrets.copyStep")}>
              {text("project.secrets.copyBody")}
            </StepText>
          </NumberedStep>
          {action === "add" && (
            <NumberedStep number={2}>
              <Field
                kind="input"
                label={text("project.secrets.name")}
                help={text("project.secrets.nameHelp")}
                autoComplete="off"
                value={name}
                disabled={busy}
                error={
                  nameError &&
                  text(`project.secrets.name${nameError === "taken" ? "Taken" : "Invalid"}`, { name })
                }
                onChange={(typed) => onChange({ ...edit, name: normaliseSecretName(typed) })}
              />
            </NumberedStep>
          )}
          <NumberedStep number={action === "add" ? 3 : 2}>
            <StepText title={text("project.secrets.paste")}>{text("project.secrets.pasteBody")}</StepText>
          </NumberedStep>
        </ol>
      )}
      {busy && <LoadingLine role="status">{text("project.secrets.saving")}</LoadingLine>}
      {failure && !busy && (
        <AlertLine>{text(FAILURE_KEYS[isPassword ? "password" : "apiKey"][failure])}</AlertLine>
      )}
    </ConfirmDialog>
  );
}

/**
 * These read the same for both uses; only the empty clipboard has a text for each.
 */
const OTHER_FAILURES = {
  keychain: "project.secrets.keychainUnavailable",
  failed: "project.secrets.failed",
} as const;
/**
 * Looked up by use and then by failure: a password with "empty" gives
 * `project.secrets.passwordClipboardEmpty`.
 */
const FAILURE_KEYS = {
  apiKey: { ...OTHER_FAILURES, empty: "project.secrets.clipboardEmpty" },
  password: { ...OTHER_FAILURES, empty: "project.secrets.passwordClipboardEmpty" },
} as const;
