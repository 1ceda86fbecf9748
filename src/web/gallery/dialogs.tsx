/*
 * Offers one button for each kind of dialog and keeps the chosen kind in a single state value. The
 * plain confirmation is always rendered and follows an `open` flag, while the other three are
 * mounted only when chosen, so their own state starts over each time. They report back through
 * `onClose`, which clears the choice and thereby removes them. Confirming or saving changes
 * nothing beyond these components.
 */
import { useId, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { Button, IconButton } from "../ui/button";
import { Radio } from "../ui/choice";
import { AlertLine, ConfirmDialog, DialogFrame, HeadedDialog } from "../ui/dialog";
import { DropdownMenu } from "../ui/menu";
import { Select } from "../ui/select";
import { useChatActions } from "./chat-actions";
import { Section, Specimens } from "./specimens";

/**
 * The source of both the buttons and the `Kind` type. A kind added here gets a button at once, but
 * also needs its own dialog in the JSX of `DialogSpecimens`.
 */
const KINDS = ["confirm", "danger", "form", "panel"] as const;
type Kind = (typeof KINDS)[number];

export function DialogSpecimens() {
  const { text } = useI18n();
  // Null means that no dialog is shown. Choosing a kind replaces the one before it.
  const [shown, setShown] = useState<Kind | null>(null);
  const close = () => setShown(null);
  return (
    <Section title="Dialogs">
      <Specimens name="Kinds">
        {KINDS.map((kind) => (
          <Button
            key={kind}
            variant="secondary"
            track="chat.menu.details"
            availableReadOnly
            onClick={() => setShown(kind)}
          >
            {kind}
          </Button>
        ))}
      </Specimens>
      <Specimens name="Alert line">
        <AlertLine>{text("project.limits.removeFailed")}</AlertLine>
      </Specimens>
      <ConfirmDialog
        open={shown === "confirm"}
        eyebrow="Pimbo"
        title={text("chat.mode.yoloConfirm.title", { agent: "Pimbo" })}
        body={text("chat.mode.yoloConfirm.body", { agent: "Pimbo" })}
        cancelLabel={text("common.cancel")}
        confirmLabel={text("chat.mode.yoloConfirm.confirm")}
        cancelTrack="common.cancel"
        confirmTrack="chat.mode.yoloConfirm.confirm"
        onCancel={close}
        onConfirm={close}
      />
      {shown === "danger" && <FailingRemoval onClose={close} />}
      {shown === "form" && <FormDialog onClose={close} />}
      {shown === "panel" && <Panel onClose={close} />}
    </Section>
  );
}

/**
 * The dialogs below hold no open flag for themselves: being mounted means being open, so the
 * parent has to stop rendering them when this is called.
 */
interface Closable {
  readonly onClose: () => void;
}

/** Works for a moment and then fails. */
export function FailingRemoval({ onClose }: Closable) {
  const { text } = useI18n();
  // One value with three names instead of two flags, so "busy" and "failed" can't hold at once.
  // Confirming again after a failure returns to "busy", which also takes the alert line away until
  // the next failure.
  const [state, setState] = useState<"asking" | "busy" | "failed">("asking");
  return (
    <ConfirmDialog
      open
      danger
      title={text("project.limits.removeTitle")}
      body={text("project.limits.removeBody")}
      cancelLabel={text("common.cancel")}
      confirmLabel={text("project.limits.remove")}
      cancelTrack="common.cancel"
      confirmTrack="project.limits.remove"
      busy={state === "busy"}
      onCancel={onClose}
      onConfirm={() => {
        setState("busy");
        // After 1.5 seconds the outcome is always "failed". No path here leads to success, so the
        // dialog goes away only through `onClose`, which is wired to cancelling.
        setTimeout(() => setState("failed"), 1500);
      }}
    >
      {state === "failed" && <AlertLine>{text("project.limits.removeFailed")}</AlertLine>}
    </ConfirmDialog>
  );
}

function FormDialog({ onClose }: Closable) {
  const { text } = useI18n();
  const actions = useChatActions();
  // Cancel does not close the form but sets this flag, which opens a second dialog on top.
  // Confirming there closes the whole form, while cancelling there only clears the flag and leads
  // back to it. The frame's own `onClose` and the save button skip the question.
  const [asking, setAsking] = useState(false);
  // Starts on the second option, so the radios show a choice that is not simply the first one.
  const [size, setSize] = useState("B");
  // The question is rendered inside the form's dialog, so the form stays mounted while it is
  // asked, and the chosen size is still there after going back.
  return (
    <HeadedDialog
      title={text("chat.menu.details")}
      width="lg"
      onClose={onClose}
      actions={
        <>
          <Button variant="secondary" track="common.cancel" onClick={() => setAsking(true)}>
            {text("common.cancel")}
          </Button>
          <Button variant="primary" track="common.save" onClick={onClose}>
            {text("common.save")}
          </Button>
        </>
      }
    >
      <div className="flex items-center gap-space-16">
        {["A", "B"].map((each) => (
          <Radio key={each} name="size" value={each} checked={each === size} onChange={() => setSize(each)}>
            {each}
          </Radio>
        ))}
        <Select label="Size" value="1" onChange={() => {}}>
          <option>1</option>
        </Select>
        <DropdownMenu track="chat.menu.label" label={text("chat.menu.label")} items={actions} />
      </div>
      <ConfirmDialog
        open={asking}
        title={text("skills.remove.title", { task: text("chat.menu.details") })}
        cancelLabel={text("common.close")}
        confirmLabel={null}
        cancelTrack="common.close"
        confirmTrack="common.save"
        onCancel={() => setAsking(false)}
        onConfirm={onClose}
      />
    </HeadedDialog>
  );
}

function Panel({ onClose }: Closable) {
  const { text } = useI18n();
  // `useId` gives an id that is unique to this instance. The heading carries it and the frame
  // refers to it, so the dialog takes its accessible name from the visible title; the two must
  // stay the same value.
  const titleId = useId();
  return (
    <DialogFrame placement="right" labelledBy={titleId} onCancel={onClose}>
      <div className="flex items-center justify-between gap-space-8">
        <h2 id={titleId} className="font-strong text-heading">
          {text("sidebar.activity")}
        </h2>
        <IconButton icon="x" label={text("common.close")} track="common.close" onClick={onClose} />
      </div>
      <p className="text-secondary">{text("chat.mode.note")}</p>
    </DialogFrame>
  );
}
