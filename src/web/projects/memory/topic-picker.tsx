/*
 * Lets the person pick the topic of a new note from a menu, or type a new one in a field that
 * takes the menu's place. The chosen topic is held by the caller; only whether a name is being
 * typed is kept here. A typed name counts only if the edit schema accepts it as a section.
 */
import { MemoryEditSchema } from "@mivo/shared/runtime/project-memory";
import { useRef, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { pressedKey } from "../../ui/keys";
import { DropdownMenu } from "../../ui/menu";

interface MemoryTopicPickerProps {
  /**
   * Need not be among `headings`: a newly named topic shows on the pill while no item of the menu
   * is checked.
   */
  readonly topic: string;
  readonly headings: readonly string[];
  readonly disabled: boolean;
  readonly onChoose: (topic: string) => void;
}

/** Under which heading a new note goes; one that is not there yet comes with the note. */
export function MemoryTopicPicker({ topic, headings, disabled, onChoose }: MemoryTopicPickerProps) {
  const { text } = useI18n();
  const [isNaming, setIsNaming] = useState(false);
  if (isNaming)
    return (
      <TopicNameInput
        onEnd={(name) => {
          setIsNaming(false);
          // Null leaves the topic as it was, for a cancelled entry as for a name the schema
          // refuses.
          if (name !== null) onChoose(name);
        }}
      />
    );
  return (
    <DropdownMenu
      variant="pill"
      label={text("project.memory.topic", { topic })}
      menuLabel={text("project.memory.topicName")}
      track="project.memory.topic"
      disabled={disabled}
      items={[
        ...headings.map((heading, index) => ({
          label: heading,
          id: `topic ${heading}`,
          track: "project.memory.topicName" as const,
          checked: heading === topic,
          separatorAfter: index === headings.length - 1,
          onSelect: () => onChoose(heading),
        })),
        {
          label: text("project.memory.newTopic"),
          id: "new",
          track: "project.memory.newTopic",
          icon: "plus",
          onSelect: () => setIsNaming(true),
        },
      ]}
    />
  );
}

/** Null for what is no name. */
const topicOf = (typed: string): string | null =>
  MemoryEditSchema.shape.section.safeParse(typed).data ?? null;

/**
 * Enter and leaving the field take the name, Escape drops it. Each way goes through `end`, which
 * reports once.
 */
function TopicNameInput({ onEnd }: { readonly onEnd: (name: string | null) => void }) {
  const { text } = useI18n();
  const [name, setName] = useState("");
  // A ref and not state, because the blur can come before another render and has to see the new
  // value at once.
  const isOver = useRef(false);
  /** The field also loses its focus when it goes away. */
  const end = (result: string | null) => {
    // After Escape, `end(null)` has run and the field goes away. A blur that follows would
    // otherwise hand in the typed name after all.
    if (isOver.current) return;
    isOver.current = true;
    onEnd(result);
  };
  return (
    <input
      ref={focusOnce}
      aria-label={text("project.memory.topicName")}
      placeholder={text("project.memory.topicName")}
      value={name}
      onChange={({ target }) => setName(target.value)}
      onBlur={() => end(topicOf(name))}
      onKeyDown={(event) => {
        const key = pressedKey(event);
        if (key !== "Enter" && key !== "Escape") return;
        event.preventDefault();
        end(key === "Enter" ? topicOf(name) : null);
      }}
      className="h-control-sm w-aside min-w-0 max-w-full rounded-full border border-control bg-surface px-space-12 text-primary text-small pointer-coarse:text-field-touch"
    />
  );
}

/**
 * Stands outside the component to stay the same function between renders. React calls an inline
 * ref anew on every render, which would take the focus back each time.
 */
const focusOnce = (field: HTMLInputElement | null) => field?.focus();
