/*
 * Shows the choice of AI apps and then starts the first chat, with a way to try again. One phase
 * decides what is seen: `choosing` draws the apps, `due` starts the chat as soon as there is a
 * client, and `failed` offers a retry, which sets `due` again. The function that starts the chat
 * is kept in state, so a retry calls the same one. Saving the step and starting the chat share one
 * busy flag, so neither begins while the other runs.
 */
import { DEFAULT_FIRST_RUN } from "@mivo/shared/records/first-run";
import { reportHandledError } from "@mivo/shared/report/handled";
import { type ComponentType, useEffect, useEffectEvent, useRef, useState } from "react";
import { TypingIndicator } from "../chat/transcript/status-lines";
import { quotaNotice } from "../engines/apps/quota-notice";
import { ChooseEngines } from "../engines/list/choose-engines";
import { useI18n } from "../i18n/use-i18n";
import { useRuntimeClient } from "../stores/current-runtime";
import { getFirstRun, useFirstRun } from "../stores/records";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { focusableElements } from "../ui/focus";
import { useKeptFocus } from "../ui/kept-focus";
import { MascotIllustration } from "../ui/mascot/pictures";
import { type FinishFirstRun, type FirstChatResult, startFirstChat } from "./start-chat";
import { advanceFirstRun, hasMacPermissions } from "./steps";

/**
 * Reads the record at the moment of the call and not at render, so a later attempt works from what
 * is stored by then.
 */
const readFirstRun = () => getFirstRun() ?? DEFAULT_FIRST_RUN;

/**
 * `false` is a plain failure; the other value is the limit that the quota notice is made from.
 */
type Unfinished = Exclude<FirstChatResult, true>;

interface FirstRunFinishStepProps {
  readonly start?: FinishFirstRun;
  readonly aiApps?: ComponentType<{ readonly onContinue: () => void }>;
}

/** The AI apps to work with, and then the first chat, which opens by itself. */
export function FirstRunFinishStep({ start, aiApps: AiApps = ChooseEngines }: FirstRunFinishStepProps) {
  const { text } = useI18n();
  const { step, first_coworker_id } = useFirstRun();
  const client = useRuntimeClient();
  // However often it is tried while this is shown, it is one coworker and one chat.
  const [finish] = useState(
    () => start ?? startFirstChat(first_coworker_id ?? crypto.randomUUID(), readFirstRun),
  );
  // The step counts only on mount: a later change of `step` does not move the phase.
  const [phase, setPhase] = useState<"choosing" | "due" | "failed">(step === "aiApps" ? "choosing" : "due");
  const [reason, setReason] = useState<Unfinished>(false);
  const [hasSaveFailed, setHasSaveFailed] = useState(false);
  // A ref, because it changes at once: a second call before the next render already sees it, which
  // state would not allow.
  const isBusy = useRef(false);

  // As an effect event it reads the current client and language without being a dependency, so
  // switching the language does not start the chat again.
  const run = useEffectEvent(async () => {
    if (!client || isBusy.current) return;
    isBusy.current = true;
    const result = await finish(client, text).catch((error: unknown) => {
      reportHandledError(error, { site: "first-run.finish" });
      return false;
    });
    isBusy.current = false;
    // On success the phase stays `due`, so the waiting picture remains until something else takes
    // its place.
    if (result === true) return;
    setReason(result);
    setPhase("failed");
  });
  // It waits for a connection where there is none.
  useEffect(() => {
    // A retry works through this line: `failed` back to `due` changes the phase, and the effect
    // runs once more.
    if (phase === "due" && client) void run();
  }, [phase, client]);

  async function goOn() {
    // Without a permissions step there is nothing to save in between, so the chat starts right
    // here.
    if (!hasMacPermissions()) return setPhase("due");
    if (isBusy.current) return;
    isBusy.current = true;
    setHasSaveFailed(false);
    const isSaved = await advanceFirstRun(readFirstRun(), undefined, true);
    isBusy.current = false;
    setHasSaveFailed(!isSaved);
  }

  if (phase !== "choosing")
    return <OpeningChat failure={phase === "failed" ? reason : null} onRetry={() => setPhase("due")} />;
  return (
    <div className="flex flex-col gap-space-16">
      <AiApps onContinue={() => void goOn()} />
      {hasSaveFailed && <AlertLine>{text("firstRun.permissions.saveFailed")}</AlertLine>}
    </div>
  );
}

interface OpeningChatProps {
  /** Null while the chat is on its way. */
  readonly failure: Unfinished | null;
  readonly onRetry: () => void;
}

/**
 * `failure` has three cases: null is still waiting, `false` gets an alert with a button, and a
 * limit gets the quota banner. Both null and `false` are falsy, hence the strict comparisons.
 */
export function OpeningChat({ failure, onRetry }: OpeningChatProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const main = useRef<HTMLElement>(null);
  useKeptFocus(failure === null, () => focusableElements(main.current)[0]);
  const agent = text("app.name");
  return (
    <main ref={main} className="flex flex-col items-center gap-space-20 text-center">
      <MascotIllustration
        pose={failure ? "sleeping" : failure === false ? "errorMark" : "waving"}
        size="lgAuto"
      />
      <h1 className="text-balance font-strong text-title">{text("firstRun.mivo.chatTitle")}</h1>
      {failure === null && <TypingIndicator label={text("chat.working", { agent })} />}
      {failure === false && (
        <>
          <AlertLine>{text("firstRun.mivo.failed")}</AlertLine>
          <Button variant="primary" size="lg" track="common.tryAgain" onClick={onRetry}>
            {text("common.tryAgain")}
          </Button>
        </>
      )}
      {failure && (
        <div className="w-full text-left">
          <Banner {...quotaNotice(i18n, { agent, limit: failure, onRetry })} />
        </div>
      )}
    </main>
  );
}
