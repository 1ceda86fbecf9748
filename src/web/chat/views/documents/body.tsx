import { joinStops } from "@mivo/shared/stores/join-stops";
import { type ReactNode, useMemo } from "react";
import type { ChatViewsController } from "../controller";
import { MarkdownViewEditor } from "../editing/editor";
import type { DraftGuard } from "../panel/context";
import { ViewMessage } from "../panel/view-message";
import type { ViewReference } from "../reference";
import type { ViewState, ViewToken } from "../slots";
import { ViewDocument } from "./document";

interface ViewBodyProps {
  readonly reference: ViewReference;
  readonly controller: ChatViewsController;
  readonly token: ViewToken;
  readonly state: ViewState;
  /** Draws the view's header with a control in it. */
  readonly header: (control: ReactNode) => ReactNode;
  /** Has the panel ask before an unsaved edit is lost, until the returned function is called. */
  readonly guard: (guard: DraftGuard) => () => void;
  readonly onActivate: () => void;
  /** Has the panel show this view. */
  readonly reveal: () => void;
}

/** A note or a table with its header. A note can be edited. */
export function ViewBody(props: ViewBodyProps) {
  const { reference, controller, token, state, header, guard, onActivate, reveal } = props;
  const { url, generation, phase, revision } = state;
  const read = (
    <div className="relative h-full">
      {url !== null && (
        <ViewDocument
          key={generation}
          controller={controller}
          reference={reference}
          url={url}
          generation={generation}
        />
      )}
      <ViewMessage state={state} onActivate={onActivate} document={reference} />
    </div>
  );
  const { edit } = controller;
  const mountId = controller.registration(reference, token)?.mount_id;
  const editing = useMemo(() => (edit && mountId !== undefined ? { edit, mountId } : null), [edit, mountId]);
  if (!edit || !/\.md$/i.test(reference.entry))
    return (
      <>
        {header(null)}
        <div className="min-h-0 flex-1">{read}</div>
      </>
    );
  return (
    <MarkdownViewEditor
      editing={editing}
      reference={reference}
      read={read}
      phase={phase}
      header={header}
      generation={revision}
      reveal={reveal}
      guard={(draft) => {
        return joinStops([guard(draft), controller.guardDraft(reference, token, draft.hasWork)]);
      }}
    />
  );
}
