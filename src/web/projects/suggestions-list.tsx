/*
 * Lets a person choose one of the suggested folders, with a search field and a switch between the
 * first few and all of them. The selection belongs to the parent, while the query and the
 * expansion are kept here. The rows are worked out on each render from these and the suggestions.
 * Typing in the filter can clear the selection, so that no folder stays chosen out of sight.
 */
import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { BaseButton, LINK_BUTTON_CLASSES } from "../ui/button";
import { RadioGroup } from "../ui/choice";
import { SearchField } from "../ui/field";
import {
  FOLDER_SUGGESTIONS_SHOWN,
  type FolderSuggestion,
  filterFolderSuggestions,
  matchesFolderSuggestion,
} from "./suggestions";

interface ProjectSuggestionsListProps {
  readonly suggestions: readonly FolderSuggestion[];
  /**
   * Compared with the `folder` of the suggestions; null or a path that is not among them matches
   * none.
   */
  readonly selected: string | null;
  /** Gets "" when the filter hides the selected folder. */
  readonly onSelect: (folder: string) => void;
}

/** The folders that the person's AI apps know, one of which can become the project. */
export function ProjectSuggestionsList({ suggestions, selected, onSelect }: ProjectSuggestionsListProps) {
  const { text } = useI18n();
  const [query, setQuery] = useState("");
  const [isExpanded, setIsExpanded] = useState(false);
  // With five suggestions all are visible, so the field and the switch would do nothing; with six,
  // one is held back and both appear.
  const isLong = suggestions.length > FOLDER_SUGGESTIONS_SHOWN;
  const shown = filterFolderSuggestions(suggestions, query, isExpanded, selected);
  // Names what a press will do, not the present state.
  const toggle = isExpanded ? "newProject.suggestions.showFewer" : "newProject.suggestions.showAll";

  function filter(next: string) {
    setQuery(next);
    // Undefined where nothing is selected or the folder is not suggested; the parent is not called
    // then.
    const current = suggestions.find(({ folder }) => folder === selected);
    // Tests `next`, since `query` keeps the old text until the next render. With the folder "Two"
    // selected, typing "one" clears it, and emptying the field does not bring it back.
    if (current && !matchesFolderSuggestion(current, next)) onSelect("");
  }

  return (
    <div className="flex flex-col gap-space-10">
      {isLong && (
        <div className="flex">
          <SearchField
            label={text("newProject.suggestions.filter")}
            value={query}
            onChange={filter}
            clearOnEscape
            full
          />
        </div>
      )}
      {shown.length > 0 ? (
        <RadioGroup
          flush
          legend={text("newProject.suggestions.title")}
          name="project-folder"
          track="newProject.suggestions.title"
          value={selected}
          onChange={onSelect}
          options={shown.map(({ folder, name, pathLabel, engine, when, chatCount }) => ({
            value: folder,
            title: name,
            description: (
              <>
                <span title={folder} className="block">
                  {pathLabel}
                </span>
                {text("newProject.suggestions.meta", { engine, when, count: chatCount })}
              </>
            ),
          }))}
        />
      ) : (
        <p role="status" className="text-secondary text-small">
          {text("newProject.suggestions.noMatches")}
        </p>
      )}
      {isLong && query.trim() === "" && (
        <BaseButton
          track={toggle}
          expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
          className={`self-start ${LINK_BUTTON_CLASSES}`}
        >
          {text(toggle, { count: String(suggestions.length) })}
        </BaseButton>
      )}
    </div>
  );
}
