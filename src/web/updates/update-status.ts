import { type UpdateStatus, UpdateStatusSchema } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { appRequests } from "@mivo/shared/bridge/requests/app";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf } from "../device/bridge";

export type UpdateFailure = Extract<UpdateStatus, { readonly state: "failed" }>;

/** The failures that were dealt with, reported or not: the same one arrives by several roads. */
const knownFailures = new Set<number>();
/** The main process counts its failures upwards, so the page counts its own downwards. */
let lastLocalFailure = 0;

/** Whether the main process was built from other sources than this page. */
export async function isBuildStale(source?: MivoBridge | null): Promise<boolean> {
  try {
    return (await askBridge(bridgeOf(source), appRequests.buildStatus)) === "stale";
  } catch (error) {
    reportHandledError(error, { site: "mivo.build_status" });
    return false;
  }
}

export async function readUpdateStatus(source?: MivoBridge | null): Promise<UpdateStatus> {
  const bridge = bridgeOf(source);
  if (!bridge?.updateStatus) return { state: "none" };
  try {
    return acceptUpdateStatus(await bridge.updateStatus());
  } catch (error) {
    reportHandledError(error, { site: "update.check" });
    return localUpdateFailure("check");
  }
}

/** Checks an update status from the main process and reports a failure that is new. */
export function acceptUpdateStatus(value: unknown): UpdateStatus {
  const { data: status, error } = UpdateStatusSchema.safeParse(value);
  if (!status) {
    reportHandledError(error, { site: "update.check" });
    return localUpdateFailure("check");
  }
  if (status.state === "failed" && !knownFailures.has(status.failureId)) {
    knownFailures.add(status.failureId);
    if (!status.reported)
      reportHandledError(new Error("Desktop update failed"), { site: `update.${status.stage}` });
  }
  return status;
}

/** A failure on the page's side, whose error the caller has reported. */
export function localUpdateFailure(stage: UpdateFailure["stage"]): UpdateFailure {
  lastLocalFailure -= 1;
  knownFailures.add(lastLocalFailure);
  return { state: "failed", stage, failureId: lastLocalFailure };
}
