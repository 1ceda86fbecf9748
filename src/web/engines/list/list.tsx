/*
 * Draws the list of AI apps for the first steps and the settings, and the notes on slow checks.
 * EngineList gathers what the stores and the running actions know of the apps, hands each row its
 * own share through rowView, and lets EngineRow draw the result. It carries out no action itself:
 * button presses and toggles go back to the caller through onAction and onToggle. SlowCheckNotes
 * stands apart, so a page can place it outside the list.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { ReactNode } from "react";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { useDisabledModels, useModelCatalogues } from "../../stores/models";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { useWaitedLong } from "../../ui/waits";
import type { PendingEngine } from "../actions/account-actions";
import { useEngineLoginOutputs } from "../actions/login-follow";
import {
  useEngineInstallMethods,
  useEngineInstallProgress,
  useEngineNotices,
  useInstallsElsewhere,
} from "../actions/operations";
import { engineSignInPrompt } from "../actions/sign-in-output";
import { engineSetupOn } from "../apps/account";
import { type HarnessRefreshState, useHarnessRefreshState } from "../apps/harness-requests";
import { aiAppName } from "../apps/names";
import { type EngineSetupPhase, type EngineStatusRow, isChoosable } from "../status/rows";
import { allModelsOff } from "../status/words";
import { EngineRow } from "./row";
import { type EngineListMode, type RowButton, rowView } from "./row-view";

interface EngineListProps {
  /**
   * In "setup" the children are shown without further conditions, "engines" links the rows, and
   * "add" lets a waiting Antigravity sign-in be cancelled.
   */
  readonly mode: EngineListMode;
  readonly rows: readonly EngineStatusRow[];
  readonly chosen: ReadonlySet<EngineId>;
  readonly onAction: (engine: EngineId, action: RowButton["action"]) => void;
  /** In the first steps, where apps are chosen in the list itself. */
  readonly onToggle?: (engine: EngineId, on: boolean) => void;
  readonly phase?: EngineSetupPhase;
  readonly pending?: ReadonlyMap<EngineId, PendingEngine>;
  /** The last row. */
  readonly children?: ReactNode;
}

/**
 * One map for all renders, so a caller that leaves pending out does not cause a new one each time.
 */
const NOTHING_PENDING: ReadonlyMap<EngineId, PendingEngine> = new Map();

/** AI apps with their status and what there is to do about it. */
export function EngineList(props: EngineListProps) {
  const { mode, rows, chosen, onToggle, phase = "detected", pending = NOTHING_PENDING } = props;
  const steps = useEngineInstallMethods();
  const notices = useEngineNotices();
  const progress = useEngineInstallProgress();
  const discovery = useHarnessRefreshState();
  const antigravityOutput = useEngineLoginOutputs().get("antigravity") ?? "";
  // The sign-in counts as having reached its page once a url can be read from the output. Only the
  // Antigravity row is given this below.
  const atSignInPage = engineSignInPrompt("antigravity", antigravityOutput).url !== undefined;
  const { byHarness } = useModelCatalogues();
  const disabledModels = useDisabledModels();
  const setupOn = engineSetupOn();
  useInstallsElsewhere(rows);

  // A map without an entry for the app yields undefined, so rowView has to cope with a missing
  // step, notice or pending state.
  const views = rows.map((row) =>
    rowView(row, {
      mode,
      phase,
      setupOn,
      chosen: chosen.has(row.id),
      modelsOff: allModelsOff(row, byHarness.get(row.id)?.models, disabledModels.get(row.id)),
      step: steps.get(row.id),
      notice: notices.get(row.id),
      pending: pending.get(row.id),
      // What is known of an app stands while Mivo looks at it once more, as each time the settings open.
      checking: row.status === "unchecked" && mode !== "setup" && discovery.pending.includes(row.id),
      atSignInPage: row.id === "antigravity" && atSignInPage,
    }),
  );
  // Outside the first steps the last row needs both the engine setup and the engineSettings
  // feature; with either one off, the children are dropped even if the caller passes them.
  const hasLastRow = mode === "setup" || (setupOn && !featureOff("engineSettings"));
  return (
    <ul className={`${LIST_CARD_CLASSES} flex flex-col overflow-hidden`}>
      {views.map((view) => (
        <EngineRow
          key={view.row.id}
          view={view}
          linked={mode === "engines"}
          chosen={chosen.has(view.row.id)}
          onToggle={rows.some(isChoosable) ? onToggle : undefined}
          notFound={notices.get(view.row.id) === "installNotFound"}
          progress={progress.get(view.row.id)}
          cancellable={mode === "add" && view.row.id === "antigravity" && view.row.waiting}
          onAction={props.onAction}
        />
      ))}
      {hasLastRow && props.children}
    </ul>
  );
}

/** Names the apps whose check takes unusually long. */
export function SlowCheckNotes({ rows }: { readonly rows: readonly EngineStatusRow[] }) {
  const { waits } = useHarnessRefreshState();
  // The waits cover whatever is being refreshed, so those for apps without a row here are left
  // out.
  const shown = waits.filter(({ id }) => rows.some((row) => row.id === id));
  return shown.map((wait) => <SlowCheckNote key={wait.id} wait={wait} />);
}

/**
 * Each wait has its own component, since useWaitedLong is a hook and cannot be called in a loop of
 * changing length. It renders nothing until the wait counts as long.
 */
function SlowCheckNote({ wait }: { readonly wait: HarnessRefreshState["waits"][number] }) {
  const { text } = useI18n();
  if (!useWaitedLong(wait)) return null;
  return (
    <p role="status" className="text-secondary text-small">
      {text("engines.discovery.slowCheck", { app: aiAppName(wait.id) })}
    </p>
  );
}
