import { type ReactNode, useEffect, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { updateFirstRun } from "../stores/record-write";
import { Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { MascotMark } from "../ui/mascot/pictures";

interface SignInStepPanelProps {
  /** What the window shows already: another picture for a moment would only flicker. */
  readonly starting: ReactNode;
}

/** Whoever sees this has signed in, and only has to be noted down as somebody who did. */
export function SignInStepPanel({ starting }: SignInStepPanelProps) {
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
  if (!hasFailed) return starting;
  return (
    <main className="flex w-filter-panel max-w-full flex-col items-center gap-space-20 text-center">
      <MascotMark size="lg" />
      <AlertLine>{text("signIn.trial.skipFailed")}</AlertLine>
      <Button variant="primary" size="lg" track="common.tryAgain" onClick={() => void save()}>
        {text("common.tryAgain")}
      </Button>
    </main>
  );
}
