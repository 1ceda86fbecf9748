/*
 * Lists the names of a project's secrets and lets a person add, replace or remove them.
 * `useProjectSecrets` owns the requests, and a successful reply, to a reading or to a change,
 * replaces the whole list, so nothing is patched by hand. The tab holds the open edit and its last
 * failure: the rows and the add button set an edit, the dialog changes it, and confirming sends
 * it. Until a first reply succeeds there is only the introduction with a button for reading.
 */
import type { ProjectSecretsReply, ProjectSecretsRequest } from "@mivo/shared/connectors/credentials";
import { useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { projectSecretsEnabled, requestProjectSecrets } from "../runtime/project-requests";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { useListFocus } from "../ui/list-focus";
import { DropdownMenu } from "../ui/menu";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { useErrorToast } from "../ui/toasts";
import { ProjectSecretDialog, type SecretEdit, type SecretFailure } from "./secret-dialog";

interface ProjectSecretsSectionProps {
  readonly projectId: string;
}

/**
 * Gives `false`, which React draws as nothing, where secrets are not enabled. The key builds a new
 * tab for another project: the names, the open edit and the failure of the old one go, and the
 * first reading, which runs once for each mount, happens again.
 */
export const ProjectSecretsSection = ({ projectId }: ProjectSecretsSectionProps) =>
  projectSecretsEnabled() && <ProjectSecretsTab key={projectId} projectId={projectId} />;

interface Secrets {
  /** Keys that coworkers get as environment variables. */
  readonly names: readonly string[];
  /** Passwords that are typed for them. */
  readonly signInNames: readonly string[];
  readonly canSavePasswords: boolean;
}

/**
 * An error without a text of its own becomes "failed".
 */
const failureOf = ({ error }: Extract<ProjectSecretsReply, { readonly ok: false }>): SecretFailure =>
  error === "empty" || error === "keychain" ? error : "failed";

/** Sends one request at a time. */
function useProjectSecrets(projectId: string) {
  const [secrets, setSecrets] = useState<Secrets | null>(null);
  // Starts as true because the first reading goes out right after mounting. With false, the
  // condition of the error toast below would already hold on the first render.
  const [isBusy, setIsBusy] = useState(true);
  // A ref beside the state, because it changes at once: a second call from the same render would
  // still see the old `isBusy`.
  const isRunning = useRef(false);

  /** Null where it is done; undefined where another request is under way. */
  async function send(request: ProjectSecretsRequest): Promise<SecretFailure | null | undefined> {
    if (isRunning.current) return undefined;
    isRunning.current = true;
    setIsBusy(true);
    const reply = await requestProjectSecrets(request);
    isRunning.current = false;
    setIsBusy(false);
    // The last known list stays, so a failed change does not empty the page.
    if (!reply.ok) return failureOf(reply);
    // Both sign-in fields can be absent. A reply with only `names` gives no passwords, but still
    // lets them be saved.
    const { names, signInNames = [], signInUnavailable = false } = reply;
    setSecrets({ names, signInNames, canSavePasswords: !signInUnavailable });
    return null;
  }

  const read = () => void send({ action: "list", projectId });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab is rebuilt for each project.
  useEffect(read, []);
  // Only for a list that was never read. Once there is one, `secrets` is no longer null and a
  // failed change is shown in the dialog instead. A retry sets `isBusy`, which ends the condition
  // while it runs.
  useErrorToast(
    secrets === null && !isBusy,
    { key: "project.secrets.failedTitle" },
    { detail: { key: "project.secrets.failed" }, retry: read },
  );
  return { secrets, isBusy, send, read };
}

/** The names of a project's keys and passwords. Their values never come to the page. */
function ProjectSecretsTab({ projectId }: ProjectSecretsSectionProps) {
  const { text } = useI18n();
  const { secrets, isBusy, send, read } = useProjectSecrets(projectId);
  const [edit, setEdit] = useState<SecretEdit | null>(null);
  const [failure, setFailure] = useState<SecretFailure | null>(null);
  const list = useListFocus();

  // Also the dialog's `onChange`: a typed letter brings a new edit and clears the failure of the
  // last attempt, and null closes the dialog.
  function open(next: SecretEdit | null) {
    setEdit(next);
    setFailure(null);
  }
  async function save({ action, name, isPassword }: SecretEdit) {
    setFailure(null);
    // Spreading `false` adds nothing, so `use` is sent for passwords only.
    const failed = await send({ action, projectId, name, ...(isPassword && { use: "sign_in" }) });
    // Null closes the dialog. Undefined means that nothing was sent because another request was
    // running, so the dialog stays open without a failure.
    if (failed === null) open(null);
    else if (failed) setFailure(failed);
  }
  if (!secrets)
    return (
      <div className="flex flex-col items-start gap-space-20">
        <SecretsIntro />
        <Button variant="secondary" track="project.secrets.refresh" busy={isBusy} onClick={read}>
          {text(isBusy ? "project.secrets.loading" : "project.secrets.refresh")}
        </Button>
      </div>
    );
  // Keys and passwords stand in one sorted list. The dialog gets all of it as `taken`, so a new
  // password cannot have the name of a key. The spread makes a new array, which keeps `sort` from
  // changing the state.
  const names = [...secrets.names, ...secrets.signInNames].sort();
  return (
    <div ref={list} className="flex flex-col items-start gap-space-20">
      <SecretsIntro />
      {names.length === 0 ? (
        <p className="text-secondary">{text("project.secrets.empty")}</p>
      ) : (
        <ul aria-label={text("project.channel.secrets")} className={`${LIST_CARD_CLASSES} w-full`}>
          {names.map((name) => (
            <SecretRow
              key={name}
              name={name}
              isPassword={secrets.signInNames.includes(name)}
              disabled={isBusy}
              onEdit={open}
            />
          ))}
        </ul>
      )}
      <Button
        variant="secondary"
        track="project.secrets.add"
        disabled={isBusy}
        onClick={() => open({ action: "add", name: "", isPassword: false })}
      >
        <Icon name="plus" />
        {text("project.secrets.add")}
      </Button>
      {edit && (
        <ProjectSecretDialog
          edit={edit}
          taken={names}
          canSavePasswords={secrets.canSavePasswords}
          busy={isBusy}
          failure={failure}
          onChange={open}
          onConfirm={() => void save(edit)}
        />
      )}
    </div>
  );
}

function SecretsIntro() {
  const { text } = useI18n();
  return <p className="max-w-measure-narrow text-pretty text-secondary">{text("project.secrets.intro")}</p>;
}

interface SecretRowProps {
  readonly name: string;
  readonly isPassword: boolean;
  /**
   * Set while a request runs, when `send` would drop a second one.
   */
  readonly disabled: boolean;
  readonly onEdit: (edit: SecretEdit) => void;
}

function SecretRow({ name, isPassword, disabled, onEdit }: SecretRowProps) {
  const { text } = useI18n();
  return (
    <li className="flex items-center gap-space-12 p-space-14">
      <Icon name="key" size={18} className="shrink-0 text-secondary" />
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        <span className="wrap-anywhere font-mono font-semibold text-small">{name}</span>
        <span className="wrap-anywhere text-caption text-secondary">
          {isPassword ? text("project.secrets.passwordSaved") : text("project.secrets.saved", { name })}
        </span>
      </div>
      <DropdownMenu
        label={text("project.secrets.more", { name })}
        track="project.secrets.more"
        disabled={disabled}
        items={[
          {
            label: text("project.secrets.replace"),
            track: "project.secrets.replace",
            icon: "pencil",
            // The kind goes along because the dialog asks for it only when adding; its texts and
            // the request depend on it.
            onSelect: () => onEdit({ action: "replace", name, isPassword }),
          },
          {
            label: text("project.secrets.remove"),
            track: "project.secrets.remove",
            icon: "trash",
            tone: "danger",
            onSelect: () => onEdit({ action: "remove", name, isPassword }),
          },
        ]}
      />
    </li>
  );
}
