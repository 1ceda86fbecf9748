import { useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { updateFirstRun } from "../stores/record-write";
import { Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { Icon } from "../ui/icon";
import { MascotMark } from "../ui/mascot/pictures";

/** Whoever sees this has signed in, and only has to be noted down as somebody who did. */
export function SignInStepPanel() {
  const { text } = useI18n();
  const [hasFailed, setHasFailed] = useState(false);
  const isSaving = useRef(false);

  async function save() {
    if (isSaving.current) return;
    isSaving.current = true;
    setHasFailed(false);
    const isSaved = await updateFirstRun({ step: "aiApps" });
    isSaving.current = false;
    setHasFailed(!isSaved);
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once; the person tries again by themselves.
  useEffect(() => void save(), []);
  return (
    <main className="flex w-filter-panel max-w-full flex-col items-center gap-space-20 text-center">
      <MascotMark size="lg" />
      {hasFailed ? (
        <>
          <AlertLine>{text("signIn.trial.skipFailed")}</AlertLine>
          <Button variant="primary" size="lg" track="common.tryAgain" onClick={() => void save()}>
            {text("common.tryAgain")}
          </Button>
        </>
      ) : (
        <p role="status" className="flex items-center gap-space-8 font-strong text-heading">
          <Icon name="loader" className="animate-spin text-accent-text" />
          {text("setup.starting.title")}
        </p>
      )}
    </main>
  );
}
