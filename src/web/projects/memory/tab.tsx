/*
 * Puts together the memory view of a project: a field for a new note, the suggestions of coworkers
 * and the stored notes. All three share one `changes` object, so a save in one of them locks the
 * others too. The field and the suggestions stand outside the load state and show even while the
 * memory is loading or has failed, but adding and accepting wait until it is there. The text and
 * topic of a new note live in a draft per project.
 */
import { MemoryEditSchema } from "@mivo/shared/runtime/project-memory";
import { type ReactNode, useState } from "react";
import { z } from "zod";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { type Form, useFormDraft } from "../../stores/form-draft";
import { useMemorySuggestions } from "../../stores/records";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { useListFocus } from "../../ui/list-focus";
import { LoadingLine } from "../../ui/loading-line";
import { isValidEdit, useMemoryChanges } from "./changes";
import { type ProjectMemoryState, personNote, splitMemoryTopics } from "./model";
import { MemoryNoteEditor } from "./note-editor";
import { MemoryNoteList } from "./notes";
import { MemorySuggestionItem } from "./suggestion";
import { MemoryTopicPicker } from "./topic-picker";

interface ProjectMemoryTabProps {
  readonly projectId: string;
  readonly state: ProjectMemoryState;
}

/** The topic is null until one is chosen. */
const NewNoteSchema = z.object({ written: z.string(), topic: z.string().nullable() });

/**
 * `start` is both the first state and what the field returns to after a note was added. Its null
 * topic lets the fallbacks for the section take over again.
 */
const NEW_NOTE: Form<z.infer<typeof NewNoteSchema>> = {
  name: "new-note",
  schema: NewNoteSchema,
  start: { written: "", topic: null },
};

/**
 * Asks the edit schema itself, so that the headings offered follow the same rule as the section of
 * an edit.
 */
const isTopic = (heading: string): boolean => MemoryEditSchema.shape.section.safeParse(heading).success;

/** What every coworker of a project reads at the start of a thread. */
export function ProjectMemoryTab({ projectId, state }: ProjectMemoryTabProps) {
  const { text } = useI18n();
  const changes = useMemoryChanges(projectId, state);
  // The store's suggestions are not limited to this project, hence the filter.
  const suggestions = useMemorySuggestions().filter(({ value }) => value.project_id === projectId);
  const canChange = !featureOff("localHost");
  const [{ written, topic }, setNewNote] = useFormDraft(NEW_NOTE, projectId);
  /** Where the last note went, as the next one most likely does. */
  const [lastTopic, setLastTopic] = useState<string | null>(null);
  // Null while there is nothing loaded. The headings below are then an empty list, and the field
  // still has a topic to show through the last fallback.
  const { memory } = state;
  // People may have written whole sentences as headings, which are no topics.
  const headings = [...new Set(memory?.sections.map(({ heading }) => heading))].filter(isTopic);
  // The person's own choice wins, then the topic of the last added note, then the first heading,
  // then the general one. With no choice made, "Build" used last and headings "Style" and "Build",
  // the section is "Build"; right after opening it would be "Style".
  const section = topic ?? lastTopic ?? headings[0] ?? text("project.memory.general");
  const { isSaving } = changes;
  // Without `previous` the edit describes a new note and not the change of an old one.
  const canAdd = memory !== null && isValidEdit({ section, note: personNote(written) });
  // `section` and `written` are those of the render in which the save began, so the callback can
  // tell what was sent from what has been typed since.
  const add = () =>
    void changes.save({ section, note: personNote(written) }, () => {
      // Resetting the draft also forgets the chosen topic. Without this the next note would fall
      // back to the first heading.
      setLastTopic(section);
      // The person may have gone on writing.
      setNewNote((now) => (now.written === written ? NEW_NOTE.start : now));
    });
  return (
    <div className="flex flex-col gap-space-20">
      {canChange && (
        <MemoryNoteEditor
          label={text("project.memory.addText")}
          placeholder={text("project.memory.placeholder")}
          value={written}
          onChange={(next) => setNewNote({ written: next, topic })}
          onSave={canAdd ? add : null}
          disabled={isSaving}
        >
          <MemoryTopicPicker
            topic={section}
            headings={headings}
            disabled={isSaving}
            onChoose={(chosen) => setNewNote({ written, topic: chosen })}
          />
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
      <ul ref={useListFocus()} className="flex flex-col gap-space-20 empty:hidden">
        {suggestions.map(({ id, value }) => (
          <li key={id}>
            <MemorySuggestionItem id={id} suggestion={value} changes={changes} canAccept={memory !== null} />
          </li>
        ))}
      </ul>
      <MemoryLoadState state={state}>
        {memory && (
          <MemoryNoteList
            projectId={projectId}
            {...splitMemoryTopics(memory)}
            changes={changes}
            canChange={canChange}
          />
        )}
      </MemoryLoadState>
    </div>
  );
}

interface MemoryLoadStateProps {
  readonly state: ProjectMemoryState;
  readonly children: ReactNode;
}

/**
 * Failure is looked at first: a failed load may have no memory either, and would otherwise look as
 * if it were loading without end.
 */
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
  // No memory and no failure means that the load is still under way.
  if (!memory) return <LoadingLine role="status">{text("project.channel.memoryLoading")}</LoadingLine>;
  return children;
}
