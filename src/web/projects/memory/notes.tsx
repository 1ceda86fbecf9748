/*
 * Shows a project's stored notes under their headings and lets the person edit or remove one at a
 * time. The edit in progress is a form draft kept per project, and the list finds its place by
 * comparing raw text, so the draft and the loaded notes have to be read together. The editor
 * writes every change of the text back into that draft and clears it on cancel or after a save.
 * Saving and removing both go through the `changes` handed in, whose saving flag locks the
 * buttons.
 */
import type { MemoryEdit } from "@mivo/shared/runtime/project-memory";
import { z } from "zod";
import { Markdown } from "../../chat/markdown/text";
import { useI18n } from "../../i18n/use-i18n";
import { type Form, useFormDraft } from "../../stores/form-draft";
import { useCoworkers } from "../../stores/records";
import { Button, IconButton } from "../../ui/button";
import { useListFocus } from "../../ui/list-focus";
import { useManageFailedDialog } from "../../ui/manage-failed";
import { DropdownMenu } from "../../ui/menu";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { isValidEdit, type MemoryChanges } from "./changes";
import { hasWords, type MemoryTopic, personNote, type StoredNote } from "./model";
import { MemoryNoteEditor } from "./note-editor";

/** Gives the names of coworkers who wrote something. */
export function useNameOf(): (source: string) => string {
  const { text } = useI18n();
  const coworkers = useCoworkers();
  // An id that matches no coworker gets the text for an unknown sender, so a caption never ends up
  // without a name.
  return (source) => coworkers.find(({ id }) => id === source)?.value.name ?? text("chat.team.unknownSender");
}

/** A note while the person writes it anew; `raw` is how it stands in the file. */
const EditedSchema = z.object({ section: z.string(), raw: z.string(), written: z.string() });
type Edited = Readonly<z.infer<typeof EditedSchema>>;

/**
 * Null stands for no note being edited. The draft belongs to one project, so an edit begun in one
 * project does not show up in another.
 */
const EDITED_NOTE: Form<Edited | null> = { name: "note", schema: EditedSchema, start: null };

interface MemoryNoteListProps {
  readonly projectId: string;
  readonly preface: string;
  readonly topics: readonly MemoryTopic[];
  readonly changes: MemoryChanges;
  /**
   * False leaves out the buttons of the rows and the hint for an empty list; the notes themselves
   * still show.
   */
  readonly canChange: boolean;
}

/** The notes by their topics, which the person can edit and remove. */
export function MemoryNoteList({ projectId, preface, topics, changes, canChange }: MemoryNoteListProps) {
  const { text } = useI18n();
  const list = useListFocus();
  const { ask, dialog } = useManageFailedDialog();
  const [edited, setEdited] = useFormDraft(EDITED_NOTE, projectId);
  // Flattened over all topics, as an edited note has to be found wherever it stands now, even
  // under another heading.
  const notes = topics.flatMap((topic) => topic.notes);
  // The raw line is the note's identity here. If "- use tabs" was opened and the file now says "-
  // use spaces", no row matches, and the editor is drawn above the topics instead of in a row.
  const isGone = edited !== null && !notes.some(({ raw }) => raw === edited.raw);

  // Hands the dialog what to do and lets it run that, so choosing the menu item alone removes
  // nothing.
  const remove = (section: string, note: StoredNote) =>
    ask({
      title: text("project.memory.removeTitle"),
      body: text("project.memory.removeBody"),
      confirm: text("project.secrets.remove"),
      confirmTrack: "project.memory.remove",
      danger: true,
      // A null note says that nothing takes the place of the line in `previous`. It has to be the
      // raw line, not the displayed text, to name the line as it stands in the file.
      run: () => changes.remove({ section, note: null, previous: note.raw }),
    });
  return (
    <section
      ref={list}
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
                <li key={note.start} className="p-space-14">
                  {edited?.raw === note.raw ? (
                    <EditedNote edited={edited} changes={changes} onChange={setEdited} />
                  ) : (
                    <ProjectNoteRow
                      note={note}
                      canChange={canChange}
                      disabled={changes.isSaving || edited !== null}
                      onEdit={() => setEdited({ section: heading, raw: note.raw, written: note.text })}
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
  /**
   * Keeps the buttons in place but inert, while something is being saved or any note is being
   * edited. Opening a second note would overwrite the one draft and lose what was written in it.
   */
  readonly disabled: boolean;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
}

/**
 * The caption depends on `source`: the value "person" gets the wording for the person's own notes,
 * and anything else is taken as a coworker's id and looked up by name.
 */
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

interface EditedNoteProps {
  readonly edited: Edited;
  readonly changes: MemoryChanges;
  readonly onChange: (edited: Edited | null) => void;
}

/**
 * Keeps no state of its own, because the same edit can move from its row to the top of the list
 * when the file changes. That mounts a new editor, and only text held in the draft outside
 * survives the move.
 */
function EditedNote({ edited, changes, onChange }: EditedNoteProps) {
  const { text } = useI18n();
  const { section, raw, written } = edited;
  // Built anew from the draft for both the check and the save, so what was checked is what gets
  // sent. `previous` remains the line as it was when editing began, however much `written` has
  // changed since.
  const editOf = (): MemoryEdit => ({ section, note: personNote(written), previous: raw });
  const canSave = isValidEdit(editOf());
  // Clearing the draft closes the editor, so it is left to the callback given to `save`. Done
  // straight after the call, it would throw the text away before the outcome is known.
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
