/*
 * Puts a choice before the person: stay with the alpha build or move to the stable one. A
 * telemetry request tells whether a choice is already stored, and the dialog appears only if none
 * is. Staying is saved straight away, while moving first runs the steps of useMoveToStable and is
 * saved after the data has moved. Both paths end in the same callback, which hides the dialog.
 */
import { useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { useAccount } from "../stores/account";
import { sendTelemetry } from "../telemetry/send";
import { Button } from "../ui/button";
import { HeadedDialog } from "../ui/dialog";
import { useChoiceBeforeClose } from "../window/controls";
import { MoveToStableDialog, useMoveToStable } from "./channel-move";
import { TracesLearnMoreLink } from "./traces";

/** Asks whoever starts an alpha build for the first time whether they want to stay with it. */
export function AlphaChoice() {
  const { pending, complete } = useAlphaCanaryPrompt();
  return pending && <AlphaCanaryDialog onComplete={complete} />;
}

/** Whether the person has yet to choose. */
function useAlphaCanaryPrompt() {
  const { offline } = useAccount();
  const [pending, setPending] = useState(false);
  useEffect(() => {
    // Offline the question is not asked. Since offline is a dependency, the effect runs again once
    // the connection is back.
    if (offline) return;
    // Sent without a choice, this is used to read the stored one. Only a successful reply with
    // exactly null opens the dialog; a failed reply keeps it hidden.
    void sendTelemetry({ type: "trace_preference" }).then((reply) =>
      setPending(reply.ok && reply.alpha_choice === null),
    );
  }, [offline]);
  // Completing changes local state only, so the choice must have been sent before.
  return { pending, complete: () => setPending(false) };
}

export function AlphaCanaryDialog({ onComplete }: { readonly onComplete: () => void }) {
  const { text } = useI18n();
  useChoiceBeforeClose();
  const [isStaying, setIsStaying] = useState(false);
  // Runs inside the try block of the move, so an error thrown here ends as the error notice and
  // this dialog stays open.
  const move = useMoveToStable(async () => {
    await sendTelemetry({ type: "trace_preference", alpha_choice: "move" });
    onComplete();
  });

  async function stay() {
    setIsStaying(true);
    // Staying also sends enabled as true, in the same request as the choice. If the reply is not
    // ok the dialog remains and the button can be pressed again. While this runs the move button
    // is disabled, and the other way round, so the two answers cannot overlap.
    const reply = await sendTelemetry({ type: "trace_preference", enabled: true, alpha_choice: "stay" });
    setIsStaying(false);
    if (reply.ok) onComplete();
  }
  return (
    <HeadedDialog
      title={text("settings.alphaCanary.title")}
      // The person has to choose.
      onClose={() => {}}
      actions={
        <>
          <Button
            variant="secondary"
            track="settings.alphaCanary.stay"
            busy={isStaying}
            disabled={move.phase !== "idle"}
            onClick={() => void stay()}
          >
            {text("settings.alphaCanary.stay")}
          </Button>
          <Button
            variant="primary"
            track="settings.about.moveToStable.button"
            busy={move.phase !== "idle"}
            keepFocusWhileBusy
            disabled={isStaying}
            onClick={() => void move.check()}
          >
            {text("settings.about.moveToStable.button")}
          </Button>
        </>
      }
    >
      <p className="text-pretty text-secondary">{text("settings.alphaCanary.betaIsStable")}</p>
      <p className="text-pretty text-secondary">{text("settings.alphaCanary.risk")}</p>
      <p className="text-pretty text-secondary">
        {text("settings.alphaCanary.consent")} <TracesLearnMoreLink />
      </p>
      <MoveToStableDialog move={move} />
    </HeadedDialog>
  );
}
