/*
 * Shows a new person the AI apps that were found and stores which of them to use. The rows, the
 * phase and the choosable apps come from useEngineSetup; one choice object is shared by the list,
 * which toggles it, and by the continue button, which commits it. Pressing that button first waits
 * a short while for running checks, then adds chosen apps that the account lacks, then commits the
 * choice, and calls onContinue only when both have succeeded.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { MascotIllustration } from "../../ui/mascot/pictures";
import { addEnginesToAccount } from "../actions/account-actions";
import { type EngineChoice, useEngineChoice } from "../actions/choice";
import { runEngineAction } from "../actions/run-action";
import { type RefreshHarnesses, refreshHarnesses } from "../apps/harness-refresher";
import { useEngineLooks } from "../apps/watch";
import { type EngineStatusRow, isChoosable } from "../status/rows";
import { useEngineSetup } from "../status/use-rows";
import { ENGINE_SETUP_COPY } from "../status/words";
import { EngineList, SlowCheckNotes } from "./list";

interface ChooseEnginesProps {
  readonly refresh?: RefreshHarnesses;
  /** Called once the choice is stored. */
  readonly onContinue?: () => void;
}

/** The first step of a new person: which AI apps their coworkers work through. */
export function ChooseEngines({ refresh = refreshHarnesses, onContinue }: ChooseEnginesProps) {
  const { text } = useI18n();
  const { rows, phase, choosable } = useEngineSetup();
  const choice = useEngineChoice(choosable, "setup");
  useEngineLooks("", refresh);
  const copy = ENGINE_SETUP_COPY[phase];
  return (
    <main className="flex w-measure-narrow max-w-full flex-col gap-space-20">
      <header className="flex items-center justify-between gap-space-24">
        <div className="flex min-w-0 flex-col gap-space-8">
          <h1 className="text-balance font-strong text-display">{text(copy.title)}</h1>
          <p className="text-pretty text-secondary">{text(copy.body)}</p>
        </div>
        {/* Its room is there from the start, so that the list does not move when the first app is found. */}
        {(phase === "detected" || phase === "checking") && (
          <span className={`shrink-0 phone:hidden ${phase === "checking" ? "invisible" : ""}`}>
            <MascotIllustration pose="trioTeam" size="sm" />
          </span>
        )}
      </header>
      <SlowCheckNotes rows={rows} />
      <EngineList
        mode="setup"
        phase={phase}
        rows={rows}
        chosen={choice.chosen}
        onToggle={choice.toggle}
        onAction={(engine, action) => {
          // Adding is left to the continue button, which does it for all chosen apps at once.
          if (action !== "add") void runEngineAction(engine, action, { refresh, isShown: true });
        }}
      />
      {/* In a low window the way on stays in sight. */}
      <footer
        data-toast-floor
        className="sticky bottom-0 -mt-space-8 flex flex-wrap items-center justify-between gap-x-space-24 gap-y-space-12 bg-canvas py-space-12"
      >
        <p className="min-w-0 flex-1 basis-card-min text-pretty text-secondary text-small">
          {text(copy.footer)}
        </p>
        <ChooseEnginesContinue rows={rows} choice={choice} onContinue={onContinue} />
      </footer>
    </main>
  );
}

interface ContinueProps {
  readonly rows: readonly EngineStatusRow[];
  readonly choice: EngineChoice;
  readonly onContinue: (() => void) | undefined;
}

/** An app that is still being looked at when the person goes on shall not be left out, nor hold them up for long. */
const CHECK_PATIENCE_MS = 3000;

export function ChooseEnginesContinue({ rows, choice, onContinue }: ContinueProps) {
  const { text } = useI18n();
  const [isBusy, setIsBusy] = useState(false);
  const [isWaiting, setIsWaiting] = useState(false);
  // Looks at all rows, not just the chosen ones, as a check may still turn up an app to include.
  const isChecking = rows.some(({ checking, status }) => checking || status === "loading");
  // A ticked app that cannot be chosen at present is left out here; if none remains, the button is
  // disabled.
  const chosen = rows.filter((row) => isChoosable(row) && choice.chosen.has(row.id));

  // "Try again" may be pressed after the person has chosen otherwise.
  const goOn = useStableCallback(async (): Promise<void> => {
    // A retry that comes while a run is under way does nothing.
    if (isBusy) return;
    setIsBusy(true);
    // Only an explicit false counts as missing; an app whose added is undefined is not sent to the
    // account.
    const missing = chosen.filter(({ added }) => added === false).map(({ id }) => id);
    const retry = () => void goOn();
    const isAdded = await addEnginesToAccount(missing, retry);
    // The choice is committed only after the apps were added, so a failed addition stores no
    // choice. Either step gets the same retry, which runs both again with what is chosen by then.
    if (isAdded && (await choice.commit(retry))) onContinue?.();
    setIsBusy(false);
  });
  // As an effect event it sees the latest render without being a dependency, so other renders do
  // not restart the timer.
  const endWait = useEffectEvent(() => {
    setIsWaiting(false);
    void goOn();
  });
  // Pressed during a check, the timer is set to 3000 ms. If the checks end after 1200 ms,
  // isChecking changes, the old timer is cleared and one of 0 ms takes its place, so the person
  // goes on at once. Unmounting clears it too.
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setTimeout(endWait, isChecking ? CHECK_PATIENCE_MS : 0);
    return () => clearTimeout(timer);
  }, [isWaiting, isChecking]);
  return (
    <Button
      variant="primary"
      size="lg"
      track="common.continue"
      disabled={chosen.length === 0}
      busy={isWaiting || isBusy || choice.saving}
      keepFocusWhileBusy
      onClick={() => setIsWaiting(true)}
    >
      {text("common.continue")}
    </Button>
  );
}
