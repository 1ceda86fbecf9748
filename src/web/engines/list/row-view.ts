import type { InstallStep } from "@mivo/shared/engines/contract";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { PendingEngine } from "../actions/account-actions";
import type { EngineNotice } from "../actions/operations";
import {
  type EngineAction,
  type EngineSetupPhase,
  type EngineStatus,
  type EngineStatusRow,
  engineRowAction,
  isEngineReady,
  isVibeEngine,
} from "../status/rows";
import {
  ENGINE_ACTION_KEYS,
  engineBadgeStatus,
  engineDetailStatus,
  engineInstallNote,
  engineStatusKey,
} from "../status/words";

// What the row of an AI app shows and offers on each screen that lists them.

/** The first steps, the settings, or the settings' dialog in which apps are added to the account. */
export type EngineListMode = "setup" | "engines" | "add";

export interface RowContext {
  readonly mode: EngineListMode;
  readonly phase: EngineSetupPhase;
  readonly chosen: boolean;
  readonly modelsOff: boolean;
  readonly step: InstallStep | undefined;
  readonly notice: EngineNotice | undefined;
  readonly pending: PendingEngine | undefined;
  /** The app is being looked at. */
  readonly checking: boolean;
  /** Its sign-in waits for the person, who has the page for it. */
  readonly atSignInPage: boolean;
  /** Apps can be installed and signed in from here. */
  readonly setupOn: boolean;
}

export interface RowButton {
  readonly action: EngineAction | "add";
  readonly label: MessageKey;
  readonly variant: "primary" | "secondary";
  readonly busy: boolean;
}

export interface RowView {
  readonly row: EngineStatusRow;
  readonly line: MessageKey | null;
  readonly tone: "accent" | "success" | "secondary";
  readonly icon: "loader" | "check" | null;
  /** The line ends with the way to the guide. */
  readonly guide: boolean;
  readonly note: MessageKey | null;
  /** Null where the line says it all. */
  readonly badge: EngineStatus | null;
  readonly busy: boolean;
  readonly button: RowButton | null;
}

export function rowView(given: EngineStatusRow, context: RowContext): RowView {
  const { mode, step, notice, checking } = context;
  const row = mode === "add" ? notAddedAsLoggedOut(given) : given;
  const busy =
    checking || row.checking === true || row.status === "loading" || context.pending === "checking";
  const note = engineInstallNote(row, step, notice);
  return {
    row,
    // The note then says the same, and more.
    line: note !== null && row.status === "installing" ? null : lineOf(row, context),
    tone: engineTone(row),
    icon: mode === "setup" || (row.id === "antigravity" && row.waiting) ? engineIcon(row) : null,
    guide: mode !== "engines" && needsLogin(row) && row.signInGuide !== undefined,
    note,
    badge:
      mode === "setup" && row.status !== "loading"
        ? null
        : engineBadgeStatus(row, context.chosen && row.added !== false, context.modelsOff),
    busy,
    button: buttonOf(row, note !== null && step === "browser", context),
  };
}

const needsLogin = ({ status, waiting }: EngineStatusRow): boolean => status === "loggedOut" && !waiting;

function engineTone(row: EngineStatusRow): RowView["tone"] {
  if (needsLogin(row)) return "accent";
  return isEngineReady(row) ? "success" : "secondary";
}

/** An app that works for somebody else on this computer still has to be signed in for this account. */
const notAddedAsLoggedOut = (row: EngineStatusRow): EngineStatusRow =>
  row.added === false && isEngineReady(row) && !isVibeSignedIn(row)
    ? { ...row, status: "loggedOut", users: [] }
    : row;

/** Mistral Vibe is signed in outside Mivo, so there is nothing left but to add it. */
const isVibeSignedIn = (row: EngineStatusRow): boolean =>
  isVibeEngine(row) &&
  row.added === false &&
  row.reportedLoggedIn === true &&
  isEngineReady(row) &&
  !row.waiting;

function lineOf(row: EngineStatusRow, { mode, atSignInPage }: RowContext): MessageKey | null {
  if (row.status === "loading") return null;
  if (isEngineReady(row)) return "engines.card.signedIn";
  if (row.waiting && atSignInPage) return "engines.signIn.waitingBrowser";
  if (mode === "setup") return engineStatusKey(row);
  if (!needsLogin(row)) return engineDetailStatus(row);
  if (mode === "engines") return "engines.detail.signInAgain";
  return row.signInGuide === undefined ? engineDetailStatus(row) : null;
}

function engineIcon(row: EngineStatusRow): RowView["icon"] {
  if (row.waiting || row.status === "installing" || row.status === "finishing") return "loader";
  return isEngineReady(row) ? "check" : null;
}

function buttonOf(row: EngineStatusRow, isLeftToPerson: boolean, context: RowContext): RowButton | null {
  const { mode, phase, pending, notice, setupOn } = context;
  if (mode === "engines") return null;
  if (setupOn && (isVibeSignedIn(row) || pending === "adding")) {
    const busy = pending !== undefined;
    return { action: "add", label: "engines.action.add", variant: "secondary", busy };
  }
  const action = engineRowAction(row, isLeftToPerson);
  if (action === null || (mode === "add" && row.status === "policyBlocked")) return null;
  if (!setupOn && action !== "checkAgain") return null;
  const isRetry = action === "install" && (notice === "installFailed" || typeof notice === "object");
  const isConnection = action === "install" && row.status === "unconnected";
  const isLoginCheck =
    action === "checkAgain" && row.status === "loggedOut" && row.reportedLoggedIn !== undefined;
  const isNext =
    phase === "unconnected" ? isConnection : action === (phase === "missing" ? "install" : "logIn");
  return {
    action,
    label: isRetry
      ? "engines.action.tryAgain"
      : isConnection
        ? "engines.action.connect"
        : isLoginCheck
          ? "engines.action.checkLogin"
          : ENGINE_ACTION_KEYS[action],
    variant: mode === "setup" && isNext ? "primary" : "secondary",
    busy: pending !== undefined || (row.checking === true && action === "checkAgain"),
  };
}
