/*
 * Shows one suggested note with the name of the coworker behind it and the buttons to accept or
 * dismiss it. It holds no state: both actions go to the `changes` handed in, and its saving flag
 * disables both buttons while any change is under way. The caller decides whether accepting is
 * possible at all.
 */
import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import type { ReactNode } from "react";
import { Markdown } from "../../chat/markdown/text";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import type { MemoryChanges } from "./changes";
import { useNameOf } from "./notes";

interface MemorySuggestionItemProps {
  readonly id: string;
  readonly suggestion: MemorySuggestion;
  readonly changes: Pick<MemoryChanges, "isSaving" | "accept" | "dismiss">;
  /**
   * Holds back accepting only. Dismissing stays possible, as it needs nothing but the suggestion's
   * id.
   */
  readonly canAccept: boolean;
  /** Stands beside the buttons. */
  readonly children?: ReactNode;
}

/** A note that a coworker would keep, for the person to accept or to leave. */
export function MemorySuggestionItem(props: MemorySuggestionItemProps) {
  const { id, suggestion, changes, canAccept, children } = props;
  const { text } = useI18n();
  const nameOf = useNameOf();
  // With `localHost` off neither button is rendered. If there are no children either, the button
  // row is empty and `empty:hidden` takes it out, so it leaves no gap below the text.
  return (
    <div className="flex flex-col gap-space-10 rounded-lg border border-accent-line bg-accent-soft p-space-14">
      <p className="font-semibold text-small first-letter:uppercase">
        {text("project.memory.suggests", { agent: nameOf(suggestion.source) })}
      </p>
      <Markdown text={suggestion.text} />
      <div className="flex flex-wrap items-center justify-end gap-space-8 empty:hidden">
        {children}
        {!featureOff("localHost") && (
          <>
            <Button
              variant="secondary"
              size="sm"
              track="project.memory.dismiss"
              disabled={changes.isSaving}
              onClick={() => void changes.dismiss(id)}
            >
              {text("project.memory.dismiss")}
            </Button>
            <Button
              variant="primary"
              size="sm"
              track="project.memory.accept"
              disabled={changes.isSaving || !canAccept}
              onClick={() => void changes.accept(id, suggestion)}
            >
              {text("project.memory.accept")}
            </Button>
          </>
        )}
      </div>
    </div>
  );
}
