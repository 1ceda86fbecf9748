import { engineRequests } from "@mivo/shared/bridge/requests/engines";
import type { EngineRequest, EngineResult } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf, isUnreadable } from "../../device/bridge";
import { getHarnessState } from "../../stores/harnesses";

const REQUESTS = {
  install: engineRequests.engineInstall,
  login: engineRequests.engineLogin,
  status: engineRequests.engineStatus,
} as const;

export type EngineRequestKind = keyof typeof REQUESTS;

/** Has the main process install an AI app, sign in to it or check its sign-in. Never fails. */
export async function requestEngine(
  kind: EngineRequestKind,
  id: EngineId,
  operationId?: string,
): Promise<EngineResult> {
  const bridge = bridgeOf();
  const request = REQUESTS[kind];
  if (!bridge?.[request.member]) return { ok: false, error: "failed" };
  try {
    return await askBridge(bridge, request, engineRequest(kind, id, operationId));
  } catch (error) {
    reportHandledError(error, { site: "engines.request" });
    return { ok: false, error: isUnreadable(error) ? "invalid" : "failed" };
  }
}

/** An app that the Runtime found is run by the command it was found under; an install brings its own. */
function engineRequest(kind: EngineRequestKind, id: EngineId, operationId?: string): EngineRequest {
  const found =
    kind === "install" ? undefined : getHarnessState().harnesses.find((harness) => harness.id === id);
  const { command_path, command_args } = found ?? {};
  return {
    id,
    ...(command_path && { command_path }),
    ...(command_path && command_args && { command_args }),
    ...(operationId !== undefined && { operation_id: operationId }),
  };
}
