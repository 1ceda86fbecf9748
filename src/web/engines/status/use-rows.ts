/*
 * Joins the live stores to the pure functions that work out the rows, so that screens share one
 * reading of them. useEngineRows gathers the inputs; the other two hooks start from its rows, one
 * to order them for setup, one to pick those that need a sign-in.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import { useMemo } from "react";
import { useHarnesses, useInstalledHarnesses } from "../../stores/harnesses";
import { useCoworkers } from "../../stores/records";
import { useEngineInstallFinish } from "../actions/operations";
import { engineSetupOn } from "../apps/account";
import { useHarnessRefreshState } from "../apps/harness-requests";
import { useEnginesNeedingLogin } from "../apps/missed-sign-ins";
import {
  type EngineSetupPhase,
  type EngineStatusRow,
  engineRows,
  engineSetupPhase,
  isChoosable,
  setupRows,
  withDiscovery,
} from "./rows";

/** Every AI app with its status, as it is now. */
export function useEngineRows(): readonly EngineStatusRow[] {
  const { harnesses, loaded, error } = useHarnesses();
  // Stands in for an app whose latest look could not tell whether it is installed.
  const lastKnown = useInstalledHarnesses();
  const coworkers = useCoworkers();
  const actions = useEngineInstallFinish();
  const needingLogin = useEnginesNeedingLogin();
  const discovery = useHarnessRefreshState();
  // An error ends the loading too; otherwise unlisted apps would wait for as long as it lasts.
  const loading = !loaded && error === null;
  return useMemo(() => {
    const users = coworkers.map(({ value }) => value);
    const rows = engineRows({ harnesses, coworkers: users, actions, needingLogin, lastKnown, loading });
    // Comes second, because it only changes rows that engineRows left at "notInstalled" or
    // "loading".
    return withDiscovery(rows, harnesses, discovery);
  }, [harnesses, lastKnown, coworkers, actions, needingLogin, discovery, loading]);
}

interface EngineSetup {
  readonly rows: readonly EngineStatusRow[];
  readonly phase: EngineSetupPhase;
  /** The apps that can work now. */
  readonly choosable: readonly EngineId[];
}

/** The same for somebody who sets up their AI apps. */
export function useEngineSetup(): EngineSetup {
  const rows = useEngineRows();
  const { harnesses } = useHarnesses();
  const discovery = useHarnessRefreshState();
  return useMemo(() => {
    // The phase and the choosable apps both come from these rows, so choosable keeps their order,
    // with ready apps first.
    const ordered = setupRows(rows, harnesses, discovery);
    const choosable = ordered.filter(isChoosable).map(({ id }) => id);
    return { rows: ordered, phase: engineSetupPhase(ordered), choosable };
  }, [rows, harnesses, discovery]);
}

/** The apps at which the person has to sign in again, for somebody's work to go on. */
export function useSignedOutEngines(): readonly EngineStatusRow[] {
  const rows = useEngineRows();
  // added is undefined where apps don't belong to accounts, so only an explicit false leaves an
  // app out.
  return useMemo(
    () => (engineSetupOn() ? rows.filter(({ added, signedOut }) => added !== false && signedOut) : []),
    [rows],
  );
}
