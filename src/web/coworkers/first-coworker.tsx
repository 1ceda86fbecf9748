import { type FormEvent, useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { personalNewHash } from "../router/hashes";
import { navigate } from "../router/router";
import { Button } from "../ui/button";
import { Field } from "../ui/field";
import { MascotIllustration } from "../ui/mascot/pictures";
import { SCREEN_BODY_CLASS } from "../ui/page-classes";
import { toggleErrorToast } from "../ui/toasts";
import { CenteredBelowTitleBar } from "../window/chrome";
import { saveCoworkerRecords } from "./save-records";

/** For a person who has nobody to chat with yet. */
export function FirstCoworkerScreen() {
  const { text } = useI18n();
  // A second try must not make a second coworker.
  const [id] = useState(() => crypto.randomUUID());
  const [name, setName] = useState("");
  const [isMissing, setIsMissing] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus(), []);

  async function add() {
    const given = name.trim();
    setIsMissing(given === "");
    if (given === "" || isSaving) return;
    setIsSaving(true);
    const isSaved = await saveCoworkerRecords(id, { name: given, engine: null, model: null });
    setIsSaving(false);
    const detail = { key: "coworkers.saveFailed.body" } as const;
    toggleErrorToast(isSaved, { key: "coworkers.saveFailed.title" }, { detail });
    if (!isSaved) return;
    navigate(personalNewHash(id));
  }

  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    void add();
  };
  return (
    <CenteredBelowTitleBar>
      <form onSubmit={onSubmit} className="flex w-filter-panel max-w-full flex-col gap-space-20">
        <div className="flex flex-col items-center gap-space-10 text-center">
          <MascotIllustration pose="trioTeam" size="lgAuto" className="max-w-full" />
          <h1 className="text-balance font-strong text-title">{text("coworkers.empty.title")}</h1>
          <p className={SCREEN_BODY_CLASS}>{text("coworkers.empty.body")}</p>
        </div>
        <Field
          kind="input"
          ref={field}
          label={text("coworkers.form.name")}
          value={name}
          error={isMissing ? text("coworkers.form.nameRequired") : null}
          errorRole="alert"
          autoComplete="off"
          onChange={(value) => {
            setName(value);
            setIsMissing(false);
          }}
        />
        <Button
          variant="primary"
          size="lg"
          track="coworkers.form.startChat"
          busy={isSaving}
          onClick={() => void add()}
        >
          {text("coworkers.form.startChat")}
        </Button>
      </form>
    </CenteredBelowTitleBar>
  );
}
