/*
 * Shows the limits of one coworker or one project and lets the person add, reword, switch and
 * remove them. The two exported sections give an owner and their texts to `LimitsSection`, which
 * picks that owner's records out of the store and renders a row for each. Text being written lives
 * in form drafts, and whether a draft is null decides between row and editor. Changes go out
 * through `./change` and `./removal`, nothing here alters the list itself, so a row follows its
 * record in the store. Wherever a removal is asked for or answered, the record version on screen
 * goes along, which ties the decision to what the person saw.
 */
import { isInWords } from "@mivo/shared/coworkers/own-files";
import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { type ReactNode, useMemo, useRef, useState } from "react";
import { z } from "zod";
import { featureOff } from "../device/bridge";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { type Form, useFormDraft } from "../stores/form-draft";
import { useFenceLack } from "../stores/harnesses";
import { useCoworkers, useHardLimits } from "../stores/records";
import { Button } from "../ui/button";
import { ConfirmDialog } from "../ui/dialog";
import { EmptyState } from "../ui/empty-state";
import { Field } from "../ui/field";
import { Icon } from "../ui/icon";
import { useKeptFocus } from "../ui/kept-focus";
import { useListFocus } from "../ui/list-focus";
import { LoadingLine } from "../ui/loading-line";
import { DropdownMenu } from "../ui/menu";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { useReadOnly } from "../ui/read-only";
import { toggleErrorToast } from "../ui/toasts";
import { addHardLimit, changeHardLimit, changeHardLimitMode } from "./change";
import { type LimitRecord, refreshHardLimitRecord } from "./compile";
import { limitModeFromText, withText } from "./mode-from-text";
import { answerLimitRemoval, removeLimit } from "./removal";
import { toastLimitChange } from "./toast";

/**
 * Both sections fill one of the two fields and set the other to null. The pair selects the records
 * to show and is also spread into a new limit, so a limit added here turns up in the same list.
 */
type Owner = Pick<HardLimit, "coworker_id" | "project_id">;

/** The text of a limit while somebody writes it; null where nobody does. */
const LIMIT: Form<string | null> = { name: "limit", schema: z.string(), start: null };

/** The same words make one limit, however often they are saved; others make another one. */
const NewLimitSchema = z.object({ id: z.string(), written: z.string() });
/**
 * Null means that no editor is open. A draft with empty words is an open editor in which nothing
 * is written yet, so callers compare with null and do not test the words.
 */
const NEW_LIMIT: Form<z.infer<typeof NewLimitSchema> | null> = {
  name: "new-limit",
  schema: NewLimitSchema,
  start: null,
};
/**
 * Makes a new id at each call, and the editor calls it at every change of the text. Saving that
 * fails and is tried again with untouched words therefore sends the same id; one more letter typed
 * in between gives another id.
 */
const newLimit = (written: string) => ({ id: crypto.randomUUID(), written });

interface SectionProps {
  /** The name of the coworker or project. */
  readonly name: string;
}

/** What one coworker may not do, wherever it works. */
export function CoworkerLimitsSection({ name, coworkerId }: SectionProps & { readonly coworkerId: string }) {
  const { text } = useI18n();
  // The `useMemo` stands inside the JSX but runs in every render, so the order of hooks holds. It
  // must not move into a conditional branch.
  return (
    <LimitsSection
      owner={useMemo(() => ({ coworker_id: coworkerId, project_id: null }), [coworkerId])}
      body={text("limits.coworker.body", { agent: name })}
      emptyTitle={text("limits.coworker.emptyTitle")}
      emptyBody={text("limits.coworker.emptyBody", { agent: name })}
    />
  );
}

/** What nobody may do in a project. */
export function ProjectLimitsSection({
  name,
  projectId,
  askToChange,
}: SectionProps & Pick<LimitsSectionProps, "askToChange"> & { readonly projectId: string }) {
  const { text } = useI18n();
  // Passes `askToChange` on, so the rows of a project can carry an extra action. The coworker
  // section passes none, and its rows have only the menu.
  return (
    <LimitsSection
      owner={useMemo(() => ({ coworker_id: null, project_id: projectId }), [projectId])}
      body={text("project.limits.body")}
      emptyTitle={text("project.limits.empty.title")}
      emptyBody={text("project.limits.empty.body", { project: name })}
      askToChange={askToChange}
    />
  );
}

interface LimitsSectionProps {
  readonly owner: Owner;
  readonly body: string;
  readonly emptyTitle: string;
  /**
   * Shown only where limits can be changed; otherwise the empty state has its title alone.
   */
  readonly emptyBody: string;
  /** Lets the person have a coworker change a limit. */
  readonly askToChange?: ((limit: LimitRecord) => ReactNode) | undefined;
}

function LimitsSection({ owner, body, emptyTitle, emptyBody, askToChange }: LimitsSectionProps) {
  const { text } = useI18n();
  const isReadOnly = useReadOnly();
  // Decides between editable and plain rows, and whether the editor for a new limit may show.
  const canChange = !featureOff("hardLimits") && !isReadOnly;
  // The draft is kept under the owner's id, so words begun for one coworker or project do not
  // appear in the section of another.
  const [added, setAdded] = useFormDraft(NEW_LIMIT, owner.coworker_id ?? owner.project_id ?? "");
  const fenceLack = useFenceLack();
  // Both fields have to match. For the owner `{ coworker_id: "c1", project_id: null }`, a limit
  // with `coworker_id: null` and `project_id: "p1"` is left out, even if that coworker works in
  // the project.
  const limits = useHardLimits().filter(
    ({ value }) => value.coworker_id === owner.coworker_id && value.project_id === owner.project_id,
  );
  // A draft can exist while changes are not possible. The editor is hidden then, but the draft is
  // not cleared, so it shows again once changes are possible.
  const isAdding = canChange && added !== null;
  const list = useListFocus();
  const addButton = useRef<HTMLButtonElement>(null);
  // The button is looked up when the callback runs: the ref is null until the button is mounted,
  // and stays null where the feature is off and no button is rendered.
  useKeptFocus(isAdding, () => addButton.current);
  // The add button is disabled while the editor is open, since another press would replace the
  // draft with an empty one. `addHardLimit` gives null for success, which is turned into the true
  // that `LimitEditor` expects. The note about the fence appears only when there is at least one
  // limit it could concern.
  return (
    <section
      ref={list}
      aria-label={text("profile.section.hardLimits")}
      className="flex flex-col gap-space-16"
    >
      <div className="flex items-start gap-space-16 phone:flex-col">
        <div className="flex min-w-0 flex-1 flex-col gap-space-4">
          <h2 className="font-strong text-subheading">{text("profile.section.hardLimits")}</h2>
          <p className="text-pretty text-secondary text-small">{body}</p>
        </div>
        {!featureOff("hardLimits") && (
          <Button
            variant="secondary"
            track="project.limits.add"
            ref={addButton}
            disabled={isAdding}
            onClick={() => setAdded(newLimit(""))}
          >
            {text("project.limits.add")}
          </Button>
        )}
      </div>
      {isAdding && (
        <LimitEditor
          written={added.written}
          onWrite={(written) => setAdded(written === null ? null : newLimit(written))}
          onSave={async (limit) =>
            (await addHardLimit(added.id, { ...owner, text: limit, mode: limitModeFromText(limit) })) === null
          }
        />
      )}
      {limits.length > 0 && fenceLack !== null && (
        <p className="text-pretty text-secondary text-small">
          {text(fenceLack === "missing" ? "limits.noFence" : "limits.refusedFence")}
        </p>
      )}
      {limits.length > 0 ? (
        <ul className={LIST_CARD_CLASSES}>
          {limits.map((limit) => (
            <li key={limit.id} className="p-space-14">
              {canChange ? (
                <ChangeableLimit limit={limit} action={askToChange?.(limit)} />
              ) : (
                <LimitRow limit={limit} />
              )}
            </li>
          ))}
        </ul>
      ) : (
        !isAdding && (
          <EmptyState
            tone="dashed"
            icon={<Icon name="ban" />}
            title={emptyTitle}
            body={canChange ? emptyBody : undefined}
          />
        )
      )}
    </section>
  );
}

/**
 * Shows the row until there is a draft for this limit, then the editor in its place. Editing
 * starts by storing the present text as the draft, and saving or cancelling sets it back to null.
 */
function ChangeableLimit({ limit, action }: Pick<LimitRowProps, "limit" | "action">) {
  const before = limit.value.text;
  const [written, setWritten] = useFormDraft(LIMIT, limit.id);
  if (written === null) return <LimitRow limit={limit} action={action} onEdit={() => setWritten(before)} />;
  // Saving unchanged text counts as done without a write, so the editor simply closes. The
  // comparison is with the text of the current record, not with the one from when editing began.
  return (
    <LimitEditor
      written={written}
      onWrite={setWritten}
      onSave={async (next) =>
        next === before || (await changeHardLimit(limit, withText(limit.value, next))) === null
      }
    />
  );
}

interface LimitEditorProps {
  readonly written: string;
  /** Null ends it. */
  readonly onWrite: (text: string | null) => void;
  /**
   * Gets the trimmed text. It should resolve to false for a failure and not reject, because only a
   * resolved answer takes the editor out of its saving state.
   */
  readonly onSave: (text: string) => Promise<boolean>;
}

/**
 * The text belongs to the caller and comes back through `onWrite`; only the progress of saving is
 * kept here. That lets the same editor serve new and existing limits.
 */
function LimitEditor({ written, onWrite, onSave }: LimitEditorProps) {
  const { text } = useI18n();
  // "failed" stays while the person goes on typing and gives way only when the next save starts.
  const [state, setState] = useState<"writing" | "saving" | "failed">("writing");
  // Only the saved text is trimmed. The field keeps the raw one, or a space typed between two
  // words would vanish at once. "  no mail " is saved as "no mail", and nothing but spaces gives
  // "", which disables saving.
  const limit = written.trim();
  async function save() {
    setState("saving");
    // Success leaves the state at "saving" because the null draft makes the caller take the editor
    // away.
    if (await onSave(limit)) onWrite(null);
    else setState("failed");
  }
  const isSaving = state === "saving";
  // `focusOnce` is defined outside the component so that it is the same ref in every render. A
  // function written inline would be a new ref each time, and React would call it again, pulling
  // the focus back to the field at every render.
  return (
    <div className="flex flex-col gap-space-12">
      <Field
        kind="textarea"
        label={text("project.limits.text")}
        value={written}
        onChange={onWrite}
        disabled={isSaving}
        error={state === "failed" ? text("project.limits.saveFailed") : null}
        errorRole="alert"
        ref={focusOnce}
      />
      <div className="flex flex-wrap gap-space-8">
        <Button
          variant="primary"
          track="project.limits.save"
          busy={isSaving}
          keepFocusWhileBusy
          disabled={limit === ""}
          onClick={() => void save()}
        >
          {text("project.limits.save")}
        </Button>
        <Button variant="secondary" track="common.cancel" disabled={isSaving} onClick={() => onWrite(null)}>
          {text("common.cancel")}
        </Button>
      </div>
    </div>
  );
}

/** The person opened the field to write in it. */
const focusOnce = (field: HTMLTextAreaElement | null) => field?.focus();

interface LimitRowProps {
  readonly limit: LimitRecord;
  readonly action?: ReactNode;
  /** Missing where the limit cannot be changed. */
  readonly onEdit?: () => void;
}

/**
 * Without `onEdit` the row is for reading only: it has neither the menu nor the buttons that
 * answer a removal request.
 */
export function LimitRow({ limit, action, onEdit }: LimitRowProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const coworkers = useCoworkers();
  const { value } = limit;
  // A limit without a mode counts as enforced, as it does in `limitIdentityKey`.
  const asksFirst = value.mode === "ask_first";
  // While a coworker asks for the removal, the record names that one in place of who added the limit.
  const origin = value.removal_requested_at ? null : limitOriginText(value, coworkers, i18n);
  // Forms the middle of a text key. An enforced limit for which `isInWords` is false gets
  // `limits.mode.enforced`; one that asks first and for which it is true gets
  // `limits.inWords.askFirst`.
  const effect = isInWords(limit) ? "inWords" : "mode";
  // While `policy` is null the row tells how far the preparation is, in place of what the limit
  // does. The menu also needs a record version, since a removal has to say which version it is
  // about.
  return (
    <div className="flex items-start gap-space-12 phone:flex-wrap">
      <span className={`flex h-lh items-center ${asksFirst ? "text-accent-text" : "text-danger"}`}>
        <Icon name={asksFirst ? "message" : "ban"} />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-space-4">
        <p className="wrap-anywhere whitespace-pre-line font-semibold">{value.text}</p>
        {value.policy === null ? (
          <Preparation limit={limit} />
        ) : (
          <p className="text-secondary text-small">
            {text(`limits.${effect}.${asksFirst ? "askFirst" : "enforced"}`)}
          </p>
        )}
        {origin && <p className="text-caption text-secondary">{origin}</p>}
        {value.removal_requested_at && onEdit && <RemovalRequest limit={limit} coworkers={coworkers} />}
      </div>
      {action && <div className="phone:order-last phone:basis-full phone:pl-space-28">{action}</div>}
      {onEdit && limit.record_version !== undefined && (
        <LimitMenu limit={limit} version={limit.record_version} onEdit={onEdit} />
      )}
    </div>
  );
}

/** How far a limit is that was just written. */
function Preparation({ limit }: { readonly limit: LimitRecord }) {
  const { text } = useI18n();
  // Anything but "failed" counts as still under way, including a record that has no `compile`
  // entry yet.
  if (limit.value.compile?.state !== "failed")
    return <LoadingLine role="status">{text("limits.preparing")}</LoadingLine>;
  // Trying again keeps no state here. The message changes only when the record passed in does.
  return (
    <div role="status" className="flex flex-col items-start gap-space-8 text-small">
      <p className="text-danger text-pretty">{text("limits.preparingFailed")}</p>
      <Button
        variant="secondary"
        size="sm"
        track="common.tryAgain"
        onClick={() => void refreshHardLimitRecord(limit)}
      >
        {text("common.tryAgain")}
      </Button>
    </div>
  );
}

/**
 * The part of a coworker's record that is needed to find its name by id.
 */
interface Named {
  readonly id: string;
  readonly value: { readonly name: string };
}

/** Who added a limit, and when; null where that is not known. */
function limitOriginText(
  { created_at, source_coworker_id: source }: Pick<HardLimit, "created_at" | "source_coworker_id">,
  coworkers: readonly Named[],
  { text, formatDate }: Pick<I18n, "text" | "formatDate">,
): string | null {
  // `NaN` gives an invalid date, which the next line turns into null. A null passed straight to
  // `Date` would count as 0 and show a day in 1970. Text that cannot be parsed ends in null too.
  const date = new Date(created_at ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return null;
  const when = formatDate(date);
  // A null source stands for the person. A coworker that is no longer in the list leaves out the
  // whole line, date included, since there is no name to show.
  if (source === null) return text("project.limits.addedByYou", { when });
  const agent = coworkers.find(({ id }) => id === source)?.value.name;
  return agent === undefined ? null : text("project.limits.fromCoworker", { agent, when });
}

interface RemovalRequestProps {
  readonly limit: LimitRecord;
  readonly coworkers: readonly Named[];
}

/** A coworker wants the limit gone. It holds until the person agrees. */
function RemovalRequest({ limit: { id, value, record_version: version }, coworkers }: RemovalRequestProps) {
  const { text } = useI18n();
  // Disables both buttons while an answer is on its way, so that approving and denying cannot
  // overlap.
  const [isAnswering, setIsAnswering] = useState(false);
  const agent = coworkers.find((coworker) => coworker.id === value.source_coworker_id)?.value.name;
  // Has to stay below the hooks, which must run in every render. A request from a coworker that is
  // gone is not shown, the same rule as in `limitRemovalApprovals`; without a version an answer
  // could not say what the person saw.
  if (agent === undefined || version === undefined) return null;
  // The version comes from the render whose button was pressed. If the record has only moved on to
  // a newer version of the same limit, `answerLimitRemoval` asks again with that one, up to four
  // times in all.
  async function answer(decision: "allow" | "deny", if_version: number) {
    setIsAnswering(true);
    const { ok } = await answerLimitRemoval(id, if_version, decision);
    setIsAnswering(false);
    toggleErrorToast(ok, { key: "project.limits.removeFailed" }, { key: `limit-removal:${id}` });
  }
  return (
    <div className="mt-space-8 flex flex-col items-start gap-space-8 rounded-md bg-accent-soft p-space-12 text-small">
      <p className="wrap-anywhere">{text("needsYou.removeLimit", { agent, text: value.text })}</p>
      <div className="flex flex-wrap gap-space-8">
        <Button
          variant="primary"
          size="sm"
          track="common.approve"
          disabled={isAnswering}
          onClick={() => void answer("allow", version)}
        >
          {text("common.approve")}
        </Button>
        <Button
          variant="secondary"
          size="sm"
          track="common.deny"
          disabled={isAnswering}
          onClick={() => void answer("deny", version)}
        >
          {text("common.deny")}
        </Button>
      </div>
    </div>
  );
}

interface LimitMenuProps {
  readonly limit: LimitRecord;
  /** The newest that the person has seen. */
  readonly version: number;
  readonly onEdit: () => void;
}

function LimitMenu({ limit, version, onEdit }: LimitMenuProps): ReactNode {
  const { text } = useI18n();
  const { id, value } = limit;
  const [isSwitching, setIsSwitching] = useState(false);
  // One state drives the whole dialog: null is closed, "asked" waits for confirmation, "running"
  // is busy, and "failed" keeps it open with the offer to try again.
  const [removal, setRemoval] = useState<"asked" | "running" | "failed" | null>(null);
  // The mode to switch to. A record without a mode is enforced, so its other mode is "ask_first".
  const other = value.mode === "ask_first" ? "enforced" : "ask_first";
  async function switchMode() {
    setIsSwitching(true);
    const failure = await changeHardLimitMode(limit, other);
    setIsSwitching(false);
    // The retry calls the `switchMode` of this render, in which `other` is fixed. It therefore
    // aims at the same mode again and does not toggle back.
    toastLimitChange(failure, `limit-mode:${id}`, text, () => void switchMode());
  }
  // Runs only from the dialog's confirm button, for the first attempt and for each further one.
  async function remove() {
    setRemoval("running");
    const result = await removeLimit(value.project_id === null ? "coworker" : "project", id, version);
    // "already_removed" is what the person wanted, so it closes the dialog like "removed".
    // "changed" counts as a failure, because the limit is no longer the one that was confirmed for
    // removal.
    setRemoval(result === "removed" || result === "already_removed" ? null : "failed");
  }
  const isFailed = removal === "failed";
  // Label and icon name the mode that a click leads to, not the present one: an enforced limit
  // offers `limits.toAskFirst`.
  const switchLabel = other === "ask_first" ? "limits.toAskFirst" : "limits.toEnforced";
  return (
    <>
      <DropdownMenu
        label={text("project.secrets.more", { name: value.text })}
        track="project.secrets.more"
        busy={isSwitching}
        items={[
          { label: text("limits.edit"), track: "limits.edit", icon: "pencil", onSelect: onEdit },
          {
            label: text(switchLabel),
            track: switchLabel,
            icon: other === "ask_first" ? "message" : "ban",
            onSelect: () => void switchMode(),
          },
          {
            label: text("project.limits.remove"),
            track: "project.limits.remove",
            icon: "trash",
            tone: "danger",
            // Only opens the dialog; nothing is removed before the person confirms there.
            onSelect: () => setRemoval("asked"),
          },
        ]}
      />
      <ConfirmDialog
        open={removal !== null}
        danger
        title={text("project.limits.removeTitle")}
        body={text(isFailed ? "project.limits.removeFailed" : "project.limits.removeBody")}
        cancelLabel={text("common.cancel")}
        cancelTrack="common.cancel"
        confirmLabel={text(isFailed ? "common.tryAgain" : "project.secrets.remove")}
        confirmTrack={isFailed ? "common.tryAgain" : "project.secrets.remove"}
        busy={removal === "running"}
        onCancel={() => setRemoval(null)}
        onConfirm={() => void remove()}
      />
    </>
  );
}
