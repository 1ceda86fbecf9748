import type { FirstRunStep } from "@mivo/shared/records/first-run";
import type { OpenFirstRunStep } from "../first-run/steps";
import type { AccountState } from "../stores/account";
import type { RecordsError } from "../stores/records";

// What the window shows, from the account to the app itself. The first rule that holds decides.

/** What the page knows of the person's records and first steps. */
export interface AppData {
  /** The records are there, and the person has nothing left to do first. */
  readonly showApp: boolean;
  readonly firstRunStep: OpenFirstRunStep | null;
  readonly failure: RecordsError | null;
}

export interface AppState extends AppData {
  /** The Runtime is reached, or there is something to show meanwhile. */
  readonly connected: boolean;
  /** Code of the connection that failed. */
  readonly unreachable: string | null;
  /** The Runtime is older than this page can work with. */
  readonly outdated: boolean;
  /** The page of sample texts that the address names. */
  readonly copyBoard: "copy-permission" | "copy-expansion" | null;
}

export type AppScreen =
  | { readonly kind: "starting" | "reconnecting" | "outdated" | "app" }
  | { readonly kind: "appData"; readonly error: RecordsError }
  | { readonly kind: "unreachable"; readonly code: string }
  | { readonly kind: "copyBoard"; readonly board: NonNullable<AppState["copyBoard"]> }
  | { readonly kind: "firstRun"; readonly step: OpenFirstRunStep };

export function appScreen(state: AppState): AppScreen {
  const { failure } = state;
  if (failure?.code === "reconnecting") return { kind: "reconnecting" };
  if (failure?.code === "invalid") return { kind: "appData", error: failure };
  if (state.unreachable !== null) return { kind: "unreachable", code: state.unreachable };
  if (!state.connected) return { kind: "starting" };
  if (state.outdated) return { kind: "outdated" };
  if (state.copyBoard) return { kind: "copyBoard", board: state.copyBoard };
  if (failure?.code === "outdated") return { kind: "outdated" };
  if (failure) return { kind: "appData", error: failure };
  if (state.firstRunStep) return { kind: "firstRun", step: state.firstRunStep };
  return { kind: state.showApp ? "app" : "starting" };
}

/** What stands before all of that. */
type AccountScreen = "splash" | "updateRequired" | "signedOut" | "workspace";

export function accountScreen({ phase, error, account }: AccountState): AccountScreen {
  if (phase === "loading") return "splash";
  if (error === "update_required") return "updateRequired";
  return account ? "workspace" : "signedOut";
}

export interface RecordsState {
  readonly connected: boolean;
  readonly step: FirstRunStep;
  readonly firstRunKnown: boolean;
  /** The record of the first steps came ahead of the others. */
  readonly firstRunEarly: boolean;
  readonly allLoaded: boolean;
  readonly error: RecordsError | null;
}

/**
 * Whether the app can be shown. Somebody who is through with the first steps need not wait for every collection;
 * before that, each of them may decide what comes next.
 */
export function appData(state: RecordsState, openStep: OpenFirstRunStep | null): AppData {
  const { connected, error } = state;
  const isReady = state.firstRunKnown && (state.allLoaded || (state.firstRunEarly && state.step === "done"));
  const isFailure = connected || error?.code === "reconnecting" || error?.code === "invalid";
  const firstRunStep = connected && isReady ? openStep : null;
  return {
    showApp: connected && isReady && firstRunStep === null,
    firstRunStep,
    failure: !isReady && isFailure ? error : null,
  };
}
