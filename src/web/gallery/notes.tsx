import { useState } from "react";
import type { DecodedSnapshot, ViewEditApi } from "../chat/views/api";
import { MarkdownViewEditor } from "../chat/views/editing/editor";
import { ViewEditNotice } from "../chat/views/editing/frame";
import type { ViewEditSession } from "../chat/views/editing/session";
import { INITIAL_VIEW_EDIT, type ViewEditState } from "../chat/views/editing/state";
import type { ViewReference } from "../chat/views/reference";
import { Button } from "../ui/button";
import { Section, Specimens } from "./specimens";

const snapshotOf = (text: string): DecodedSnapshot => ({
  text,
  version: text,
  bytes: text.length,
  lineEnding: "lf",
  bom: false,
});
const LATEST = snapshotOf("# Plan");

const STATES: readonly Partial<ViewEditState>[] = [
  { latest: LATEST },
  { conflict: true },
  { status: "unavailable", unavailable: "unsupported_line_endings" },
  { notice: { kind: "unconfirmed", reason: "unknown" } },
  { notice: { kind: "refused", reason: "too_large" } },
];

const nothing = () => {};
const sessionIn = (state: Partial<ViewEditState>): ViewEditSession => ({
  state: { ...INITIAL_VIEW_EDIT, ...state },
  available: true,
  setMode: nothing,
  input: nothing,
  save: nothing,
  cancel: nothing,
  openLatest: nothing,
  closeLatest: nothing,
});

export function NoteSpecimens() {
  return (
    <Section title="Notes">
      <Specimens name="Edited">
        <EditedNote />
      </Specimens>
      <Specimens name="What became of an edit">
        {STATES.map((state) => (
          <div key={JSON.stringify(state)} className="w-dialog border border-subtle">
            <ViewEditNotice session={sessionIn(state)} phase="live" onDiscard={() => {}} />
          </div>
        ))}
        <div className="w-dialog border border-subtle">
          <ViewEditNotice session={sessionIn({})} phase="missing" onDiscard={() => {}} />
        </div>
      </Specimens>
    </Section>
  );
}

const REFERENCE: ViewReference = {
  sessionId: "gallery",
  seq: 1,
  occurrence: 0,
  entry: "plan.md",
  path: "plan.md",
  title: "Plan",
};

/** A file that lives as long as the page. */
function createFile(text: string) {
  let file = text;
  const edit: ViewEditApi = {
    snapshot: async () => ({ ok: true, value: { state: "ready", snapshot: snapshotOf(file) } }),
    async publish(_mountId, version, next) {
      if (version !== file) return { ok: true, value: { state: "refused", reason: "changed" } };
      file = next;
      return { ok: true, value: { state: "saved", written: true, snapshot: snapshotOf(file) } };
    },
  };
  return {
    target: { mountId: "gallery", edit },
    write: () => {
      file += "\nA line of the coworker’s.\n";
    },
  };
}

function EditedNote() {
  const [file] = useState(() => createFile("# Plan\n\n- Ask **everybody**\n- [Book a room](rooms.md)\n"));
  const [generation, setGeneration] = useState(0);
  return (
    <>
      <div className="flex h-[360px] w-dialog flex-col border border-subtle">
        <MarkdownViewEditor
          editing={file.target}
          generation={generation}
          reference={REFERENCE}
          read={<p className="p-space-20 text-secondary">The file as it was read.</p>}
          phase="live"
          guard={() => nothing}
          reveal={nothing}
          header={(control) => <header className="flex justify-end p-space-4">{control}</header>}
        />
      </div>
      <Button
        variant="secondary"
        track="chat.views.reload"
        onClick={() => {
          file.write();
          setGeneration(generation + 1);
        }}
      >
        Let the coworker write
      </Button>
    </>
  );
}
