/*
 * Switches between the roster and the form for a new coworker with one local flag. The removal
 * dialog is drawn outside that switch, so it does not depend on which of the two is shown.
 */
import { useEffect, useRef, useState } from "react";
import { onRevisit } from "../../router/router";
import { focusableElements } from "../../ui/focus";
import { useKeptFocus } from "../../ui/kept-focus";
import { CreateCoworkerForm } from "./create-form";
import { PageColumn } from "./page-column";
import { useRemoveCoworker } from "./remove";
import { CoworkersRoster } from "./roster";

/** The person's coworkers, or the form for another one in their place. */
export function CoworkersPage({ narrow }: { readonly narrow: boolean }) {
  const [isCreating, setIsCreating] = useState(false);
  // Visiting the page again leads back to the roster; what onRevisit returns serves as the cleanup
  // of the effect.
  useEffect(() => onRevisit(() => setIsCreating(false)), []);
  const { remove, dialog } = useRemoveCoworker();
  const shown = useRef<HTMLDivElement>(null);
  // The wrapper stays mounted while its content changes, so the first focusable element is looked
  // up in what is shown by then.
  useKeptFocus(isCreating, () => focusableElements(shown.current)[0]);
  return (
    <PageColumn holds={isCreating ? "form" : "table"}>
      <div ref={shown} className="contents">
        {isCreating ? (
          <CreateCoworkerForm onCancel={() => setIsCreating(false)} />
        ) : (
          <CoworkersRoster narrow={narrow} onCreate={() => setIsCreating(true)} onRemove={remove} />
        )}
      </div>
      {dialog}
    </PageColumn>
  );
}
