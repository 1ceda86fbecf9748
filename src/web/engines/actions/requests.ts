import { engineRequests } from "@mivo/shared/bridge/requests/engines";
import type {
  EngineLoginCode,
  EngineLoginControl,
  EngineRequest,
  EngineResult,
} from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf, isUnreadable } from "../../device/bridge";
import { findHarness } from "../../stores/harnesses";
import { replyReportClaim } from "./login-follow";

const REQUESTS = {
  install: engineRequests.engineInstall,
  login: engineRequests.engineLogin,
  status: engineRequests.engineStatus,
} as const;

type EngineRequestKind = keyof typeof REQUESTS;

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
    const result = await askBridge(bridge, request, {
      ...engineRequestTarget(kind, id),
      ...(operationId !== undefined && { operation_id: operationId }),
    });
    return isLostReply(result, operationId) ? { ok: false, error: "failed" } : result;
  } catch (error) {
    reportHandledError(error, { site: "engines.request" });
    return { ok: false, error: isUnreadable(error) ? "invalid" : "failed" };
  }
}

/** An app that the Runtime found is run by the command it was found under; an install brings its own. */
function engineRequestTarget(kind: EngineRequestKind, id: EngineId): EngineRequest {
  const found = kind === "install" ? undefined : findHarness(id);
  const { command_path, command_args } = found ?? {};
  return {
    id,
    ...(command_path && { command_path }),
    ...(command_path && command_args && { command_args }),
  };
}

/** An Antigravity sign-in can't expire once the person's code was handed over: then something else went wrong. */
function isLostReply(result: EngineResult, operationId: string | undefined): boolean {
  const claim = operationId === undefined ? undefined : replyReportClaim(operationId);
  if (result.ok || result.error !== "expired" || !claim) return false;
  if (claim())
    reportHandledError(new Error("Gemini sign-in ended during the reply handoff"), {
      site: "engines.login-code",
    });
  return true;
}

/** Whether what was asked for did not happen. Some apps can't say whether they are signed in, which is no failure. */
export const engineCheckFailed = (kind: EngineRequestKind, result: EngineResult): boolean =>
  result.ok ? result.code !== 0 : kind !== "status" || result.error !== "unsupported";

/** Hands something over to a running sign-in. */
export const sendToEngineLogin = (message: EngineLoginCode | EngineLoginControl): Promise<EngineResult> =>
  askBridge(bridgeOf(), engineRequests.engineLogin, message);

/** Never fails. */
export async function cancelEngineLogin(operationId: string): Promise<void> {
  try {
    await sendToEngineLogin({ operation_id: operationId, action: "cancel" });
  } catch (error) {
    reportHandledError(error, { site: "engines.account.nativeCancel" });
  }
}
