import { lacksAdapter } from "@mivo/shared/engines/adapter";
import type { InstallProgress, InstallStep } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect } from "react";
import { useStore } from "../../hooks/use-store";
import {
  clearInstallDiagnostics,
  noteProbeTimedOut,
  setInstallDiagnostic,
} from "../../report/install-diagnostic";
import { findHarness, getHarnessState, subscribeHarnesses } from "../../stores/harnesses";
import { createKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { clearToasts } from "../../ui/toasts";
import { type RefreshHarnesses, refreshHarnesses } from "../apps/harness-refresher";
import { saveEngineSignInTime } from "../apps/missed-sign-ins";
import { type EngineStatusRow, signInActionOf } from "../status/rows";
import { resetEngineLogins } from "./login-follow";

// What the person has the AI apps on this computer do: install or sign in. Each app does one thing at a time, and
// what is left of an earlier one, a timer or an answer, changes nothing about the next.

export type EngineActionState =
  | "installing"
  | "loggingIn"
  /** Installed, but the Runtime has not found the app yet. */
  | "finishing"
  | "detectionFailed";

interface EngineAction {
  readonly id: number;
  readonly state: EngineActionState;
}

/** What a row says after an action; true where it just did not work. */
export type EngineNotice =
  | true
  | "installNotFound"
  | "checkedNotFound"
  | "installFailed"
  | "downloadFailed"
  | { readonly detail: string };

const ACTION_LIMIT_MS = 120_000;
const FINISH_POLL_MS = 15_000;
const CHECK_POLL_MS = 10_000;

const engineActionStore = createKeyedStore<EngineAction>();
const engineInstallMethodStore = createKeyedStore<InstallStep>();
const engineInstallProgressStore = createKeyedStore<InstallProgress>();
const engineNoticeStore = createKeyedStore<EngineNotice>();
/** What ends the timers of an app's action. */
const timers = new Map<EngineId, () => void>();
let lastActionId = 0;

onAppDataReset(resetEngineActions);

const isCurrentAction = (engine: EngineId, actionId: number): boolean =>
  engineActionStore.get(engine)?.id === actionId;

function setTimers(engine: EngineId, stop: (() => void) | null) {
  timers.get(engine)?.();
  if (stop) timers.set(engine, stop);
  else timers.delete(engine);
}

/** Begins an action in place of the app's earlier one; the id is what it goes on with. */
export function beginEngineAction(engine: EngineId, state: EngineActionState): number {
  setTimers(engine, null);
  lastActionId += 1;
  engineActionStore.set(engine, { id: lastActionId, state });
  return lastActionId;
}

/** Ends the action; false when another one has taken its place. */
export function clearEngineInstall(engine: EngineId, actionId: number): boolean {
  if (!isCurrentAction(engine, actionId)) return false;
  setTimers(engine, null);
  engineActionStore.set(engine, undefined);
  return true;
}

/** Ends the action after a while, in case nothing else does. */
export function expireEngineLogin(engine: EngineId, actionId: number): boolean {
  if (!isCurrentAction(engine, actionId)) return false;
  const timer = setTimeout(() => clearEngineInstall(engine, actionId), ACTION_LIMIT_MS);
  setTimers(engine, () => clearTimeout(timer));
  return true;
}

/** Waits until the Runtime finds the app that was just installed; `poll` has it look again. */
export function finishEngineInstall(engine: EngineId, actionId: number, poll?: () => void): boolean {
  if (!isCurrentAction(engine, actionId)) return false;
  const polling = poll && setInterval(poll, FINISH_POLL_MS);
  const limit = setTimeout(() => giveUpFinding(engine, actionId), ACTION_LIMIT_MS);
  setTimers(engine, () => {
    clearInterval(polling);
    clearTimeout(limit);
  });
  engineActionStore.set(engine, { id: actionId, state: "finishing" });
  return true;
}

function giveUpFinding(engine: EngineId, actionId: number) {
  setTimers(engine, null);
  if (findHarness(engine)?.installed) {
    endFoundInstall(engine, actionId);
    return;
  }
  engineActionStore.set(engine, { id: actionId, state: "detectionFailed" });
  setEngineNotice(engine, "installNotFound");
  const error = new Error("The Runtime did not find the installed AI app");
  reportHandledError(error, { site: "engines.finishInstall", failure: { kind: "timeout" } });
}

function endFoundInstall(engine: EngineId, actionId: number) {
  clearEngineInstall(engine, actionId);
  setEngineNotice(engine, false);
  setInstallDiagnostic(engine);
}

/** Ends each install whose app the Runtime has found. */
function endFoundInstalls() {
  const { harnesses, error } = getHarnessState();
  for (const harness of harnesses) {
    const engine = harness.id as EngineId;
    if (!(harness.installed || lacksAdapter(harness)) || engineInstallMethodStore.get(engine) !== "browser")
      continue;
    setEngineInstallMethod(engine, null);
    setEngineNotice(engine, false);
  }
  for (const [id, action] of engineActionStore.getSnapshot()) {
    const engine = id as EngineId;
    if (action.state !== "finishing" && action.state !== "detectionFailed") continue;
    const harness = findHarness(engine);
    if (action.state === "finishing") noteProbeTimedOut(engine, harness?.probe_timed_out);
    if (!error && harness?.installed) endFoundInstall(engine, action.id);
  }
}

/** Ends installs as their apps are found, until the returned function is called. */
export function watchEngineInstalls(): () => void {
  endFoundInstalls();
  return subscribeHarnesses(endFoundInstalls);
}

export const engineAction = engineActionStore.get;

/** What each app is doing; while a view reads this, installs end when their app is found. */
export function useEngineInstallFinish(): ReadonlyMap<string, EngineAction> {
  useEffect(watchEngineInstalls, []);
  return useStore(engineActionStore);
}

/** Has the Runtime look for an app whose install the person finished in the browser. */
export async function checkEngineAgain(
  engine: EngineId,
  refresh: RefreshHarnesses,
  isCurrent: () => boolean,
): Promise<void> {
  const before = getHarnessState();
  await refresh(true, false, { check: engine, forceCapabilities: true });
  const now = getHarnessState();
  // Whoever signs in outside Mivo is only seen here.
  if (isCurrent() && signInActionOf({ id: engine }) === "checkAgain" && findHarness(engine)?.logged_in)
    await saveEngineSignInTime(engine);
  if (!isCurrent() || now === before || now.error || engineInstallMethodStore.get(engine) !== "browser")
    return;
  if (findHarness(engine)?.installed === false) setEngineNotice(engine, "checkedNotFound");
}

/** While a view shows these apps, the Runtime looks again and again for those whose install may end outside Mivo. */
export function useInstallsElsewhere(rows: readonly Pick<EngineStatusRow, "id" | "status">[]): void {
  const steps = useEngineInstallMethods();
  const toFind = rows.filter(({ id, status }) => {
    const isMissing = status === "notInstalled" || status === "unchecked";
    return status === "finishing" || (steps.get(id) === "browser" && isMissing);
  });
  const idsToFind = toFind.map(({ id }) => id).join("\n");
  useEffect(() => pollEngineChecks(idsToFind), [idsToFind]);
}

function pollEngineChecks(engineIds: string): () => void {
  if (engineIds === "") return () => {};
  const ids = engineIds.split("\n");
  const timer = setInterval(() => {
    for (const check of ids) void refreshHarnesses(true, false, { check });
  }, CHECK_POLL_MS);
  return () => clearInterval(timer);
}

/** `false` takes the notice away. */
export const setEngineNotice = (engine: EngineId, notice: EngineNotice | false): void =>
  engineNoticeStore.set(engine, notice === false ? undefined : notice);

export const engineNotice = engineNoticeStore.get;

export function useEngineNotices(): ReadonlyMap<string, EngineNotice> {
  return useStore(engineNoticeStore);
}

/** How an app is being installed; "browser" is left to the person. Null also ends the progress. */
export function setEngineInstallMethod(engine: EngineId, method: InstallStep | null): void {
  engineInstallMethodStore.set(engine, method ?? undefined);
  if (method === null) setEngineInstallProgress(engine, null);
}

export function useEngineInstallMethods(): ReadonlyMap<string, InstallStep> {
  return useStore(engineInstallMethodStore);
}

/** Within one step, the progress never goes back. */
export function setEngineInstallProgress(engine: EngineId, progress: InstallProgress | null): void {
  const known = engineInstallProgressStore.get(engine);
  const reached = known && known.step === progress?.step ? known.percent : null;
  const percent = Math.max(progress?.percent ?? -1, reached ?? -1);
  engineInstallProgressStore.set(
    engine,
    progress ? { ...progress, percent: percent < 0 ? null : percent } : undefined,
  );
}

export const installProgressOf = engineInstallProgressStore.get;

export function useEngineInstallProgress(): ReadonlyMap<string, InstallProgress> {
  return useStore(engineInstallProgressStore);
}

/** Forgets all of it, for another account. */
export function resetEngineActions(): void {
  clearInstallDiagnostics();
  resetEngineLogins();
  clearToasts();
  for (const stop of timers.values()) stop();
  timers.clear();
  for (const store of [
    engineActionStore,
    engineNoticeStore,
    engineInstallMethodStore,
    engineInstallProgressStore,
  ])
    store.clear();
}
