import { type EngineRequest, type EngineResult, EngineResultSchema } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { reportHandledError } from "@mivo/shared/report/handled";
import { bridgeOf } from "../../device/bridge";
import { getHarnessState } from "../../stores/harnesses";

const MEMBERS = { install: "engineInstall", login: "engineLogin", status: "engineStatus" } as const;

export type EngineRequestKind = keyof typeof MEMBERS;

/** Has the main process install an AI app, sign in to it or check its sign-in. Never fails. */
export async function requestEngine(
  kind: EngineRequestKind,
  id: EngineId,
  operationId?: string,
): Promise<EngineResult> {
  const ask = bridgeOf()?.[MEMBERS[kind]];
  if (!ask) return { ok: false, error: "failed" };
  try {
    const reply = EngineResultSchema.safeParse(await ask(engineRequest(kind, id, operationId)));
    if (reply.success) return reply.data;
    reportHandledError(reply.error, { site: "engines.request" });
    return { ok: false, error: "invalid" };
  } catch (error) {
    reportHandledError(error, { site: "engines.request" });
    return { ok: false, error: "failed" };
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
