/*
 * Moves a person's data from the alpha build to the beta through the desktop bridge, in two
 * stages: a check that changes what is asked, then a run after the person confirms. The hook holds
 * the phase and the current notice, the dialog draws that notice, and the offer is a settings row
 * that uses both. Each stage ends in a notice or in none, and errors are reported and become a
 * notice too.
 */
import type { MoveToStableStatus } from "@mivo/shared/bridge/contract";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useState } from "react";
import { askBridge, bridgeOf, isAlphaBuild } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { Button } from "../ui/button";
import { ConfirmDialog } from "../ui/dialog";
import { SettingsRow } from "../ui/settings-row";

// Whoever tries the alpha build can take what they did there to the beta, which is for everyday work.

type Status = MoveToStableStatus["status"];
/**
 * Sent to the desktop as it is, and also the last part of the error site, as in
 * "settings.move_to_stable.run".
 */
type Stage = "check" | "run";
type MoveNotice = "confirm" | "notInstalled" | "openOnce" | "newerFormat" | "error";

/**
 * Leaves out "not-available", which callers turn into an error or a hidden row. Because the record
 * is exhaustive, a status added to the contract fails to compile until it has a notice here.
 */
const MOVE_NOTICE_BY_STATUS: Readonly<Record<Exclude<Status, "not-available">, MoveNotice>> = {
  ready: "confirm",
  "not-installed": "notInstalled",
  "open-once": "openOnce",
  "newer-format": "newerFormat",
};

const ALPHA_PRODUCT_VALUES = { product: "Mivo Alpha" } as const;

/**
 * Throws when there is no bridge or it lacks this request, so callers have to handle a rejection.
 */
async function callMoveToStable(stage: Stage): Promise<Status> {
  const bridge = bridgeOf();
  if (!bridge?.moveToStable) throw new Error("Move to Mivo Beta is unavailable");
  return (await askBridge(bridge, appRequests.moveToStable, { stage })).status;
}

export interface MoveToStable {
  readonly phase: "idle" | "checking" | "running";
  /** What the person is told or asked now. */
  readonly notice: MoveNotice | null;
  readonly check: () => Promise<void>;
  readonly run: () => Promise<void>;
  readonly dismiss: () => void;
}

/** `afterMove` runs once the data has moved; the question stays open until then. */
export function useMoveToStable(afterMove?: () => Promise<void>): MoveToStable {
  const [phase, setPhase] = useState<MoveToStable["phase"]>("idle");
  const [notice, setNotice] = useState<MoveNotice | null>(null);

  // Shared course of both stages. Since noticeFor is awaited inside the try, an error thrown
  // there, also by afterMove, gets the same treatment as a failed bridge call.
  async function attempt(stage: Stage, noticeFor: (status: Status) => Promise<MoveNotice | null>) {
    setPhase(stage === "check" ? "checking" : "running");
    try {
      setNotice(await noticeFor(await callMoveToStable(stage)));
    } catch (error) {
      reportHandledError(error, { site: `settings.move_to_stable.${stage}` });
      setNotice("error");
    }
    // Reached after success and failure, so the buttons never stay busy.
    setPhase("idle");
  }
  return {
    phase,
    notice,
    dismiss: () => setNotice(null),
    check: () =>
      attempt("check", async (status) => {
        if (status === "not-available") throw new Error("Move to Mivo Beta is unavailable");
        return MOVE_NOTICE_BY_STATUS[status];
      }),
    run() {
      // Without afterMove the question closes at once and the offer's button shows the progress.
      // With it the notice stays "confirm", and the dialog itself shows the busy label.
      if (!afterMove) setNotice(null);
      return attempt("run", async (status) => {
        // Only "ready" counts as moved. Take "open-once": without afterMove it throws and ends as
        // the error notice; with afterMove it passes this line, and the next one swaps the
        // question for the "openOnce" notice.
        if (status === "not-available" || (status !== "ready" && !afterMove))
          throw new Error("Move to Mivo Beta did not finish");
        if (status !== "ready") return MOVE_NOTICE_BY_STATUS[status];
        // Comes after the status checks, so the callback never runs for a move that did not
        // finish.
        await afterMove?.();
        // No notice closes the dialog.
        return null;
      });
    },
  };
}

export function MoveToStableDialog({ move }: { readonly move: MoveToStable }) {
  const { text } = useI18n();
  const { phase, notice, run, dismiss } = move;
  if (notice === null) return null;
  // Only "confirm" is a question with two buttons. The other notices pass a null confirm label and
  // turn the cancel button into an OK.
  const asks = notice === "confirm";
  const isRunning = phase === "running";
  const cancel = asks ? "common.cancel" : "settings.about.moveToStable.ok";
  const confirm = "settings.about.moveToStable.confirm.button";
  return (
    <ConfirmDialog
      open
      title={text(`settings.about.moveToStable.${notice}.title`)}
      body={text(`settings.about.moveToStable.${notice}.body`, ALPHA_PRODUCT_VALUES)}
      cancelLabel={text(cancel)}
      cancelTrack={cancel}
      confirmLabel={asks ? text(isRunning ? "settings.about.moveToStable.busy" : confirm) : null}
      confirmTrack={confirm}
      busy={isRunning}
      onCancel={dismiss}
      onConfirm={() => void run()}
    />
  );
}

interface MoveToStableOfferProps {
  /** The person was asked before, and chose the alpha build. */
  readonly stayed?: boolean;
}

/** A row of a settings list, in alpha builds alone. */
export function MoveToStableOffer({ stayed = false }: MoveToStableOfferProps) {
  const { text } = useI18n();
  const move = useMoveToStable();
  const [isPossible, setIsPossible] = useState(false);
  useEffect(() => {
    // Checks silently on mount, apart from move.check, so no dialog opens unasked. On failure the
    // error is reported and the row stays hidden.
    if (!isAlphaBuild() || !bridgeOf()?.moveToStable) return;
    callMoveToStable("check").then(
      (status) => setIsPossible(status !== "not-available"),
      (error: unknown) => reportHandledError(error, { site: "settings.move_to_stable.check" }),
    );
  }, []);
  if (!isPossible) return null;
  return (
    <SettingsRow
      icon="circle-arrow-down"
      label={text(
        stayed ? "settings.alphaCanary.chosen" : "settings.about.moveToStable.label",
        ALPHA_PRODUCT_VALUES,
      )}
    >
      <Button
        variant="secondary"
        size="sm"
        track="settings.about.moveToStable.button"
        busy={move.phase !== "idle"}
        keepFocusWhileBusy
        onClick={() => void move.check()}
      >
        {text(`settings.about.moveToStable.${move.phase === "running" ? "busy" : "button"}`)}
      </Button>
      <MoveToStableDialog move={move} />
    </SettingsRow>
  );
}
