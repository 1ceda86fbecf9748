import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import { type MemoryEdit, MemoryEditSchema } from "@mivo/shared/runtime/project-memory";
import { type ReactNode, useRef, useState } from "react";
import { Markdown } from "../../chat/markdown/text";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { projectMemoryRequest } from "../../runtime/project-requests";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { removeRecord } from "../../stores/record-write";
import { useCoworkers, useMemorySuggestions } from "../../stores/records";
import { Button, IconButton } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { focusElement } from "../../ui/focus";
import { LoadingLine } from "../../ui/loading-line";
import { useManageFailedDialog } from "../../ui/manage-failed";
import { DropdownMenu } from "../../ui/menu";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { toggleErrorToast } from "../../ui/toasts";
import {
  hasWords,
  type MemoryTopic,
  type ProjectMemoryState,
  personNote,
  type StoredNote,
  splitMemoryTopics,
} from "./model";
import { MemoryNoteEditor } from "./note-editor";
import { MemoryTopicPicker } from "./topic-picker";

interface ProjectMemoryTabProps {
  readonly projectId: string;
  readonly state: ProjectMemoryState;
}

/** What the person has begun to write for each project, and not added yet. */
const newNotes = createKeyedStore<string>();
onAppDataReset(newNotes.clear);

const isTopic = (heading: string): boolean => MemoryEditSchema.shape.section.safeParse(heading).success;
const isEdit = (edit: MemoryEdit): boolean => MemoryEditSchema.safeParse(edit).success;

/** Makes one change at a time. What could not be saved can be tried again as it was. */
function useMemoryChanges(projectId: string, { replace }: ProjectMemoryState) {
  const isRunning = useRef(false);
  const [isSaving, setIsSaving] = useState(false);

  async function once(change: () => Promise<boolean>): Promise<boolean | null> {
    if (isRunning.current) return null;
    isRunning.current = true;
    setIsSaving(true);
    try {
      return await change();
    } finally {
      isRunning.current = false;
      setIsSaving(false);
    }
  }

  async function write(edit: MemoryEdit): Promise<boolean> {
    const reply = await projectMemoryRequest(projectId, edit);
    if (reply.ok) replace(reply.memory);
    return reply.ok;
  }

  async function run(change: () => Promise<boolean>, done?: () => void): Promise<void> {
    const ok = await once(change);
    if (ok === null) return;
    toggleErrorToast(
      ok,
      { key: "project.memory.failedTitle" },
      { detail: { key: "project.memory.failed" }, retry: () => void run(change, done) },
    );
    if (ok) done?.();
  }

  /** Writes the suggested note as its coworker wrote it, unless it is there already. */
  async function accept(
    id: string,
    { section: heading, text, source, at }: MemorySuggestion,
  ): Promise<boolean> {
    const read = await projectMemoryRequest(projectId);
    if (!read.ok) return false;
    const isThere = read.memory.sections.some(
      (section) =>
        section.heading === heading &&
        section.notes.some((note) => note.text === text && note.source === source && note.at === at),
    );
    if (isThere) replace(read.memory);
    else if (!(await write({ section: heading, note: { text, source, at } }))) return false;
    return removeRecord("memory_suggestions", id);
  }

  return {
    isSaving,
    save: (edit: MemoryEdit, done: () => void) => run(() => write(edit), done),
    remove: async (edit: MemoryEdit) => (await once(() => write(edit))) === true,
    accept: (id: string, suggestion: MemorySuggestion) => run(() => accept(id, suggestion)),
    dismiss: (id: string) => run(() => removeRecord("memory_suggestions", id)),
  };
}
type MemoryChanges = ReturnType<typeof useMemoryChanges>;

/** What every coworker of a project reads at the start of a thread. */
export function ProjectMemoryTab({ projectId, state }: ProjectMemoryTabProps) {
  const { text } = useI18n();
  const changes = useMemoryChanges(projectId, state);
  const suggestions = useMemorySuggestions().filter(({ value }) => value.project_id === projectId);
  const canChange = !featureOff("localHost");
  const written = useKeyedStore(newNotes, projectId) ?? "";
  const [chosen, setChosen] = useState<string | null>(null);
  const { memory } = state;
  // People may have written whole sentences as headings, which are no topics.
  const headings = [...new Set(memory?.sections.map(({ heading }) => heading))].filter(isTopic);
  const section = chosen ?? headings[0] ?? text("project.memory.general");
  const { isSaving } = changes;
  const canAdd = memory !== null && isEdit({ section, note: personNote(written) });
  const add = () =>
    void changes.save({ section, note: personNote(written) }, () => {
      // The person may have gone on writing.
      if (newNotes.get(projectId) === written) newNotes.set(projectId, undefined);
    });
  return (
    <div className="flex flex-col gap-space-20">
      {canChange && (
        <MemoryNoteEditor
          label={text("project.memory.addText")}
          placeholder={text("project.memory.placeholder")}
          value={written}
          onChange={(next) => newNotes.set(projectId, next)}
          onSave={canAdd ? add : null}
          disabled={isSaving}
        >
          <MemoryTopicPicker topic={section} headings={headings} disabled={isSaving} onChoose={setChosen} />
          <Button
            variant="primary"
            track="project.memory.add"
            className="ml-auto"
            busy={isSaving}
            disabled={!canAdd}
            onClick={add}
          >
            {text("project.memory.add")}
          </Button>
        </MemoryNoteEditor>
      )}
      {suggestions.map(({ id, value }) => (
        <MemorySuggestionRow key={id} suggestion={value}>
          {canChange && (
            <>
              <Button
                variant="secondary"
                size="sm"
                track="project.memory.dismiss"
                disabled={isSaving}
                onClick={() => void changes.dismiss(id)}
              >
                {text("project.memory.dismiss")}
              </Button>
              <Button
                variant="primary"
                size="sm"
                track="project.memory.accept"
                disabled={isSaving || !memory}
                onClick={() => void changes.accept(id, value)}
              >
                {text("project.memory.accept")}
              </Button>
            </>
          )}
        </MemorySuggestionRow>
      ))}
      <MemoryLoadState state={state}>
        {memory && <MemoryNoteList {...splitMemoryTopics(memory)} changes={changes} canChange={canChange} />}
      </MemoryLoadState>
    </div>
  );
}

function useNameOf(): (source: string) => string {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  return (source) => coworkers.find(({ id }) => id === source)?.value.name ?? text("chat.team.unknownSender");
}

interface MemorySuggestionRowProps {
  readonly suggestion: MemorySuggestion;
  readonly children: ReactNode;
}

function MemorySuggestionRow({ suggestion, children }: MemorySuggestionRowProps) {
  const { text } = useI18n();
  const nameOf = useNameOf();
  return (
    <div className="flex flex-col gap-space-10 rounded-lg border border-accent-line bg-accent-soft p-space-14">
      <p className="font-semibold text-small first-letter:uppercase">
        {text("project.memory.suggests", { agent: nameOf(suggestion.source) })}
      </p>
      <Markdown text={suggestion.text} />
      <div className="flex flex-wrap justify-end gap-space-8 empty:hidden">{children}</div>
    </div>
  );
}

interface MemoryLoadStateProps {
  readonly state: ProjectMemoryState;
  readonly children: ReactNode;
}

function MemoryLoadState({ state: { memory, failed, retry }, children }: MemoryLoadStateProps) {
  const { text } = useI18n();
  if (failed)
    return (
      <div className="flex flex-wrap items-center gap-space-12">
        <AlertLine>{text("project.channel.memoryFailed")}</AlertLine>
        <Button variant="secondary" size="sm" track="common.tryAgain" onClick={retry}>
          {text("common.tryAgain")}
        </Button>
      </div>
    );
  if (!memory) return <LoadingLine role="status">{text("project.channel.memoryLoading")}</LoadingLine>;
  return children;
}

interface MemoryNoteListProps {
  readonly preface: string;
  readonly topics: readonly MemoryTopic[];
  readonly changes: MemoryChanges;
  readonly canChange: boolean;
}

function MemoryNoteList({ preface, topics, changes, canChange }: MemoryNoteListProps) {
  const { text } = useI18n();
  const region = useRef<HTMLElement>(null);
  const { ask, dialog } = useManageFailedDialog();
  const [edited, setEdited] = useState<Edited | null>(null);
  const notes = topics.flatMap((topic) => topic.notes);
  const isGone = edited !== null && !notes.some(({ raw }) => raw === edited.note.raw);

  /** Goes on with the note that took the place of the one that is gone. */
  function focusNote(index: number) {
    const rows = region.current?.querySelectorAll<HTMLElement>("[data-note]");
    focusElement(rows?.[index]?.querySelector<HTMLElement>("[aria-haspopup=menu]") ?? region.current);
  }
  const remove = (section: string, note: StoredNote) =>
    ask({
      title: text("project.memory.removeTitle"),
      body: text("project.memory.removeBody"),
      confirm: text("project.secrets.remove"),
      confirmTrack: "project.memory.remove",
      danger: true,
      run: () => changes.remove({ section, note: null, previous: note.raw }),
      done: () => requestAnimationFrame(() => focusNote(notes.indexOf(note))),
    });
  return (
    <section
      ref={region}
      tabIndex={-1}
      aria-label={text("project.channel.memory")}
      className="flex flex-col gap-space-24 outline-none"
    >
      {notes.length === 0 && canChange && (
        <p className="text-pretty text-secondary">{text("project.memory.empty")}</p>
      )}
      {/* Somebody else has changed it meanwhile: what the person writes is kept beside that. */}
      {isGone && <EditedNote edited={edited} changes={changes} onChange={setEdited} />}
      {preface !== "" && <Markdown text={preface} />}
      {topics.filter(hasWords).map(({ heading, other, notes: own }) => (
        <section key={heading} aria-label={heading} className="flex flex-col gap-space-8">
          <h2 className="wrap-anywhere font-strong text-subheading">{heading}</h2>
          {other !== "" && <Markdown text={other} />}
          {own.length > 0 && (
            <ul className={LIST_CARD_CLASSES}>
              {own.map((note) => (
                <li key={note.start} data-note className="p-space-14">
                  {edited?.note.raw === note.raw ? (
                    <EditedNote edited={edited} changes={changes} onChange={setEdited} />
                  ) : (
                    <ProjectNoteRow
                      note={note}
                      canChange={canChange}
                      disabled={changes.isSaving || edited !== null}
                      onEdit={() => setEdited({ section: heading, note, written: note.text })}
                      onRemove={() => remove(heading, note)}
                    />
                  )}
                </li>
              ))}
            </ul>
          )}
        </section>
      ))}
      {dialog}
    </section>
  );
}

interface ProjectNoteRowProps {
  readonly note: StoredNote;
  readonly canChange: boolean;
  readonly disabled: boolean;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
}

function ProjectNoteRow({ note, canChange, disabled, onEdit, onRemove }: ProjectNoteRowProps) {
  const { text, formatDate } = useI18n();
  const nameOf = useNameOf();
  const when = formatDate(new Date(note.at));
  return (
    <div className="group flex items-start gap-space-12">
      <div className="flex min-w-0 flex-1 flex-col gap-space-4">
        <Markdown text={note.text} />
        <p className="text-caption text-secondary">
          {note.source === "person"
            ? text("project.limits.addedByYou", { when })
            : text("project.limits.fromCoworker", { agent: nameOf(note.source), when })}
        </p>
      </div>
      {canChange && (
        <div className="flex shrink-0 gap-space-4 opacity-0 transition-opacity duration-(--duration-fast) focus-within:opacity-100 group-hover:opacity-100 has-aria-expanded:opacity-100 pointer-coarse:opacity-100 [@media(hover:none)]:opacity-100">
          <IconButton
            icon="pencil"
            label={text("project.memory.edit")}
            track="project.memory.edit"
            disabled={disabled}
            onClick={onEdit}
          />
          <DropdownMenu
            variant="ghost"
            label={text("project.moreActions")}
            track="project.moreActions"
            disabled={disabled}
            items={[
              {
                label: text("project.memory.remove"),
                track: "project.memory.remove",
                icon: "trash",
                tone: "danger",
                onSelect: onRemove,
              },
            ]}
          />
        </div>
      )}
    </div>
  );
}

/** A note while the person writes it anew. */
interface Edited {
  readonly section: string;
  readonly note: StoredNote;
  readonly written: string;
}

interface EditedNoteProps {
  readonly edited: Edited;
  readonly changes: MemoryChanges;
  readonly onChange: (edited: Edited | null) => void;
}

function EditedNote({ edited, changes, onChange }: EditedNoteProps) {
  const { text } = useI18n();
  const { section, note, written } = edited;
  const editOf = (): MemoryEdit => ({ section, note: personNote(written), previous: note.raw });
  const canSave = isEdit(editOf());
  const save = () => void changes.save(editOf(), () => onChange(null));
  return (
    <MemoryNoteEditor
      label={text("project.memory.edit")}
      value={written}
      onChange={(next) => onChange({ ...edited, written: next })}
      onSave={canSave ? save : null}
      disabled={changes.isSaving}
      autoFocus
    >
      <Button
        variant="secondary"
        track="common.cancel"
        className="ml-auto"
        disabled={changes.isSaving}
        onClick={() => onChange(null)}
      >
        {text("common.cancel")}
      </Button>
      <Button
        variant="primary"
        track="project.memory.save"
        busy={changes.isSaving}
        disabled={!canSave}
        onClick={save}
      >
        {text("project.memory.save")}
      </Button>
    </MemoryNoteEditor>
  );
}
