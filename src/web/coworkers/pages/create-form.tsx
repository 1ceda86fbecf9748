/*
 * Takes a name and, if wanted, an engine for a new coworker, and starts its first chat through
 * saveCoworker. The fields live in a form draft, while the id, the pending flag and the cancelled
 * flag belong to this mount. The button, the Enter key and the toast's retry all go through start,
 * which checks the name, saves and then reports the outcome. Cancelling sets a flag that the
 * running save can ask for, clears the draft and leaves the form.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { z } from "zod";
import { outcomeToast } from "../../actions/teach-chat";
import { NewChatEngineChip } from "../../engines/chip-new-chat";
import { useEngineEligibility } from "../../engines/eligibility";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { COWORKERS_HASH } from "../../router/hashes";
import { type Form, useFormDraft } from "../../stores/form-draft";
import { useCoworkers } from "../../stores/records";
import { Button } from "../../ui/button";
import { Field } from "../../ui/field";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { dismissToastsByKey, toggleErrorToast } from "../../ui/toasts";
import { useStillStartingText } from "../../ui/waits";
import { pickRandomSuggestion } from "../display";
import { EngineBox } from "./engine-box";
import { saveCoworker } from "./save-coworker";

/**
 * Only the first name is trimmed here, so the second has to come trimmed already. A stored "Ada "
 * then matches a typed "ada".
 */
const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.toLowerCase();

const NOT_SAVED = {
  title: { key: "coworkers.saveFailed.title" },
  detail: { key: "coworkers.saveFailed.body" },
} as const;

const NewCoworkerSchema = z.object({
  written: z.string(),
  engine: z.string(),
  model: z.string(),
});

/**
 * The suggested name is part of the start value, so resetting the draft brings a name back and not
 * an empty field.
 */
const newCoworkerForm = (written: string): Form<z.infer<typeof NewCoworkerSchema>> => ({
  name: "new-coworker",
  schema: NewCoworkerSchema,
  start: { written, engine: "", model: "" },
});

interface CreateCoworkerFormProps {
  readonly onCancel: () => void;
}

export function CreateCoworkerForm({ onCancel }: CreateCoworkerFormProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const pool = text("coworkers.form.namePool");
  // A second try must not make a second coworker. What was left here may be one's who has been made by now.
  const [id] = useState(() => crypto.randomUUID());
  // Kept in state so that the suggestion is picked once. A new pick on each render would change
  // both the reset value and the name the engine chip falls back to.
  const [form] = useState(() => newCoworkerForm(pickRandomSuggestion(pool)));
  const [coworker, setCoworker] = useFormDraft(form, "");
  const { written, engine, model } = coworker;
  const toastKey = `create:${id}`;
  const engines = useEngineEligibility(engine);
  // Stays set after the first try with an empty name, so the error goes away while there is a name
  // and returns if it is emptied again.
  const [wasTried, setWasTried] = useState(false);
  const [isPending, setIsPending] = useState(false);
  const stillStarting = useStillStartingText(isPending);
  const field = useRef<HTMLInputElement>(null);
  // A ref and not state, because a save that is already running has to see the change; a state
  // value would stay as it was when the save began.
  const cancelled = useRef(false);
  const name = written.trim();
  // The form's own id is skipped, since a failed try may have left its record behind and would
  // then warn about itself. A namesake only changes the help text; start does not refuse it.
  const namesake = useCoworkers().find(
    (other) => other.id !== id && isSameName(other.value.name, name),
  )?.value;
  // On a touch screen the keyboard would cover what there is to read.
  useEffect(() => {
    // Selecting the suggestion lets the first key typed replace it.
    if (!matchMedia("(pointer: coarse)").matches) field.current?.select();
  }, []);

  // What is tried again is what stands in the form by then.
  const start = useStableCallback(async () => {
    if (name === "") {
      setWasTried(true);
      focusElement(field.current);
      return;
    }
    // The form can be submitted with Enter while a save is running, so the guard stands here and
    // not only on the button.
    if (isPending) return;
    setIsPending(true);
    // The draft holds an empty string where nothing was chosen, and the record gets null for it.
    const value = { name, engine: engine || null, model: model || null };
    // The last argument is a function, so saveCoworker can ask at any point whether the person is
    // still waiting.
    const outcome = await saveCoworker(id, value, i18n, () => !cancelled.current);
    setIsPending(false);
    // Leaves before the toast, because cancel has already dismissed it and reset the draft.
    if (outcome === "cancelled") return;
    // Any other outcome keeps what was typed, so a retry has it to work with.
    if (outcome === "started") setCoworker(form.start);
    // The title is taken out because toggleErrorToast expects it apart from the rest. The case
    // "record" has a fixed text, as it concerns the record itself, and the others get theirs from
    // outcomeToast.
    const { title, ...toast } = outcome === "record" ? NOT_SAVED : outcomeToast(outcome, id, name, i18n);
    // The key holds the form's id, so each try addresses the same toast and cancel can find it.
    toggleErrorToast(outcome === "started", title, { ...toast, key: toastKey, retry: () => void start() });
  });

  const cancel = () => {
    // Set before anything else, so a save that is still running sees it at its next check. It is
    // not set back: the form has to be mounted anew to save again.
    cancelled.current = true;
    dismissToastsByKey(toastKey);
    setCoworker(form.start);
    onCancel();
  };

  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again.
        event.preventDefault();
        void start();
      }}
      className="flex flex-col gap-space-24"
    >
      <Breadcrumbs
        ancestors={[
          {
            href: COWORKERS_HASH,
            track: "coworkers.title",
            label: text("coworkers.title"),
            onClick: cancel,
          },
        ]}
        current={text("coworkers.create.title")}
      />
      <PageHeader title={text("coworkers.create.title")} description={text("coworkers.create.body")} />
      <Field
        kind="input"
        ref={field}
        label={text("coworkers.form.name")}
        value={written}
        error={wasTried && name === "" ? text("coworkers.form.nameRequired") : null}
        {...(namesake && { help: text("coworkers.form.nameTaken", { name: namesake.name }) })}
        errorRole="alert"
        autoComplete="off"
        onChange={(next) => setCoworker({ ...coworker, written: next })}
        action={
          <Button
            variant="icon"
            inField
            track="coworkers.form.pickAnotherName"
            label={text("coworkers.form.pickAnotherName")}
            onClick={() => setCoworker({ ...coworker, written: pickRandomSuggestion(pool, written) })}
          >
            <Icon name="dices" />
          </Button>
        }
      />
      <CoworkerEngineSection>
        <NewChatEngineChip
          field
          engine={engine}
          model={model}
          engines={engines}
          agent={name || form.start.written}
          failedBody={text("profile.advanced.engineFailed")}
          dialogLabel={text("profile.advanced.engineMenu", { agent: name || form.start.written })}
          onChoose={(app, itsModel) => setCoworker({ ...coworker, engine: app, model: itsModel })}
        />
      </CoworkerEngineSection>
      <div className="flex flex-wrap items-center justify-end gap-space-8">
        <p role="status" className="mr-auto text-secondary text-small">
          {isPending && (stillStarting ?? text("coworkers.form.starting"))}
        </p>
        <Button variant="secondary" track="common.cancel" onClick={cancel}>
          {text("common.cancel")}
        </Button>
        <Button
          variant="primary"
          track="coworkers.form.startChat"
          busy={isPending}
          keepFocusWhileBusy
          onClick={() => void start()}
        >
          {text("coworkers.form.startChat")}
        </Button>
      </div>
    </form>
  );
}

/** Most people let Mivo choose, so the choice stays out of the way. */
function CoworkerEngineSection({ children }: { readonly children: ReactNode }) {
  const { text } = useI18n();
  // Closing the section unmounts the chip, but the choice is kept, because it lives in the draft
  // of the form above.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div className="flex flex-col items-start gap-space-12">
      <Button
        variant="ghost"
        size="sm"
        track="common.advanced"
        className="-ml-space-12"
        expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} size={14} />
        {text("common.advanced")}
      </Button>
      {isOpen && <EngineBox>{children}</EngineBox>}
    </div>
  );
}
