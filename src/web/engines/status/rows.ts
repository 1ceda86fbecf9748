import { lacksAdapter } from "@mivo/shared/engines/adapter";
import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { EngineActionState } from "../actions/operations";
import type { HarnessRefreshState } from "../apps/harness-requests";
import { AI_APP_CATALOG, type AiApp } from "../apps/names";

// Every AI app is one row with one status, on whatever screen it is shown. Rows are never stored: they follow from what
// the Runtime tells of the apps, what this page has them do, and who works with them.

export type EngineStatus =
  | "loading"
  | "inUse"
  | "ready"
  | "loggedOut"
  | "installing"
  /** Installed, and not found yet. */
  | "finishing"
  | "notInstalled"
  /** Installed, and what stands between it and Mivo is missing. */
  | "unconnected"
  /** Nobody could tell whether it is installed. */
  | "unchecked"
  | "unsupported"
  /** The person's organization does not let Mivo use it. */
  | "policyBlocked"
  /** Something on the computer is missing that Mivo can't install. */
  | "prerequisite";

export interface EngineStatusRow extends AiApp {
  readonly id: EngineId;
  readonly status: EngineStatus;
  readonly installed: boolean;
  /** A sign-in is open in the browser or in a dialog. */
  readonly waiting: boolean;
  /** Names of the coworkers that work through it. */
  readonly users: readonly string[];
  /** Somebody's work has to wait until the person signs in again. */
  readonly signedOut: boolean;
  /** It tells its version, and no more: it may be too old. */
  readonly refusesWork?: boolean;
  // These three are there only where apps belong to accounts.
  /** It belongs to the signed-in account. */
  readonly added?: boolean;
  readonly reportedLoggedIn?: boolean | null;
  readonly modelsOff?: boolean;
  /** Shown while somebody sets up their apps: it is being looked at. */
  readonly checking?: boolean;
}

export interface EngineRowInputs {
  readonly harnesses: readonly Harness[];
  readonly coworkers: readonly { readonly name: string; readonly engine: string | null }[];
  readonly actions: ReadonlyMap<string, { readonly state: EngineActionState }>;
  /** The apps whose sessions lately missed their sign-in. */
  readonly needingLogin?: ReadonlySet<string>;
  /** The last description of each app that knew whether it is installed. */
  readonly lastKnown?: ReadonlyMap<string, Harness>;
  /** The first list of apps is still to come. */
  readonly loading?: boolean;
}

/** A row for each AI app, also for those that the Runtime does not know. */
export function engineRows(inputs: EngineRowInputs): readonly EngineStatusRow[] {
  const { coworkers, actions, needingLogin = new Set(), lastKnown = new Map(), loading = false } = inputs;
  const current = new Map(inputs.harnesses.map((harness) => [harness.id, harness]));
  return ENGINE_IDS.map((id): EngineStatusRow => {
    const listed = current.get(id);
    const harness = conclusiveHarness(listed, lastKnown.get(id));
    const action = actions.get(id)?.state;
    const users = coworkers.filter(({ engine }) => engine === id).map(({ name }) => name);
    const needsLogin = needingLogin.has(id);
    const status =
      obstacleOf(harness) ??
      actionStatus(action) ??
      installStatus(harness, loading) ??
      (needsLogin || !isEngineLoggedIn(id, harness) ? "loggedOut" : users.length > 0 ? "inUse" : "ready");
    return {
      ...AI_APP_CATALOG[id],
      id,
      status,
      installed: harness?.installed === true,
      waiting: action === "loggingIn" && obstacleOf(harness) === null,
      users,
      signedOut: status === "loggedOut" && (needsLogin || users.length > 0),
      ...(harness?.health === "unhealthy" && harness.version !== null && { refusesWork: true }),
      ...(listed?.added !== undefined && {
        added: listed.added,
        reportedLoggedIn: listed.logged_in,
        modelsOff: listed.models_off === true,
      }),
    };
  });
}

/** A look that found out nothing leaves standing what an earlier one found. */
function conclusiveHarness(current: Harness | undefined, known: Harness | undefined): Harness | undefined {
  if (current?.installed !== null || current.health === "unsupported" || current.copilot_mcp_blocked)
    return current;
  return known && !known.copilot_mcp_blocked ? known : current;
}

/** What keeps the app from work whatever the person has Mivo do. */
function obstacleOf(harness: Harness | undefined): EngineStatus | null {
  if (harness?.copilot_mcp_blocked) return "policyBlocked";
  if (harness?.health === "unsupported") return "unsupported";
  return harness?.prerequisite ? "prerequisite" : null;
}

function actionStatus(action: EngineActionState | undefined): EngineStatus | null {
  if (action === "detectionFailed") return "unchecked";
  return action === "installing" || action === "finishing" ? action : null;
}

function installStatus(harness: Harness | undefined, loading: boolean): EngineStatus | null {
  if (!harness) return loading ? "loading" : "notInstalled";
  if (harness.installed === null) return "unchecked";
  if (lacksAdapter(harness)) return "unconnected";
  if (!harness.installed) return "notInstalled";
  return isSilentOnLogin(harness) ? "unchecked" : null;
}

/** Who is signed in to an app that fails at everything, nobody can tell. */
const isSilentOnLogin = ({ health, logged_in }: Harness): boolean =>
  health === "unhealthy" && logged_in === null;

/** OpenCode may not know of a sign-in of its own: it has one for each provider. */
const isEngineLoggedIn = (id: EngineId, harness: Harness | undefined): boolean =>
  harness?.logged_in === true || (id === "opencode" && harness?.logged_in === null);

type Discovery = Pick<HarnessRefreshState, "pending" | "failed">;

/** The rows with what the looks at single apps say of those that no list holds yet. */
export function withDiscovery(
  rows: readonly EngineStatusRow[],
  harnesses: readonly Harness[],
  { pending, failed }: Discovery,
): readonly EngineStatusRow[] {
  const listed = new Set(harnesses.map(({ id }) => id));
  return rows.map((row) => {
    const isOpen = row.status === "notInstalled" || row.status === "loading";
    if (!isOpen || listed.has(row.id)) return row;
    if (failed.includes(row.id)) return { ...row, status: "unchecked" };
    return pending.includes(row.id) ? { ...row, status: "loading" } : row;
  });
}

/** The same for somebody who sets up their apps, and watches each being looked at: those that can work come first. */
export function setupRows(
  rows: readonly EngineStatusRow[],
  harnesses: readonly Harness[],
  { pending, failed }: Discovery,
): readonly EngineStatusRow[] {
  const listed = new Set(harnesses.map(({ id }) => id));
  return readyEnginesFirst(
    rows.map((row): EngineStatusRow => {
      if (failed.includes(row.id)) return { ...row, status: "unchecked" };
      if (!pending.includes(row.id)) return row;
      return { ...row, checking: true, ...(!listed.has(row.id) && { status: "loading" }) };
    }),
  );
}

export const isEngineReady = ({ status }: Pick<EngineStatusRow, "status">): boolean =>
  status === "ready" || status === "inUse";

/** OpenCode works without a sign-in, so that a new person can go on with it also while it does not answer. */
export const isChoosable = (row: Pick<EngineStatusRow, "id" | "status" | "installed">): boolean =>
  isEngineReady(row) || (row.id === "opencode" && row.installed && row.status === "unchecked");

/** Mistral Vibe signs in through its own set-up in a terminal. */
export const isVibeEngine = ({ id }: Pick<EngineStatusRow, "id">): boolean => id === "vibe";

const readyEnginesFirst = (rows: readonly EngineStatusRow[]): readonly EngineStatusRow[] => [
  ...rows.filter(isEngineReady),
  ...rows.filter((row) => !isEngineReady(row)),
];

/** What somebody who chooses their AI apps has to do first. */
export type EngineSetupPhase = "checking" | "detected" | "unconnected" | "loggedOut" | "missing";

export function engineSetupPhase(rows: readonly EngineStatusRow[]): EngineSetupPhase {
  if (rows.some(({ status, checking }) => status === "loading" || checking)) return "checking";
  if (rows.some(isChoosable)) return "detected";
  if (rows.some(({ status }) => status === "unconnected")) return "unconnected";
  const isThere = ({ installed, waiting, status }: EngineStatusRow) =>
    (installed && status !== "unsupported" && status !== "policyBlocked") ||
    waiting ||
    status === "unchecked";
  return rows.some(isThere) ? "loggedOut" : "missing";
}

export type EngineAction = "install" | "logIn" | "openBrowser" | "checkAgain";

/** Mivo can only see whether somebody has signed in to Mistral Vibe, and so offers to look. */
export const signInActionOf = (app: Pick<EngineStatusRow, "id">): "logIn" | "checkAgain" =>
  isVibeEngine(app) ? "checkAgain" : "logIn";

/**
 * What the person can do about the app; null where there is nothing to do, or nothing but to wait. Where its maker's page is
 * open for them, the installation is theirs.
 */
export function engineRowAction(row: EngineStatusRow, isInstalledByPerson = false): EngineAction | null {
  const { status, waiting } = row;
  switch (status) {
    case "loading":
    case "unsupported":
    case "installing":
    case "finishing":
      return null;
    default:
      if (waiting) return "openBrowser";
  }
  switch (status) {
    case "unchecked":
    case "prerequisite":
    case "policyBlocked":
      return "checkAgain";
    case "notInstalled":
    case "unconnected":
      return isInstalledByPerson ? "checkAgain" : "install";
    case "loggedOut":
      return signInActionOf(row);
    default:
      return null;
  }
}
