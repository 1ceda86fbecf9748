import { callRuntimeTool } from "@mivo/shared/runtime/calling/call";
import { limitTools } from "@mivo/shared/runtime/protocol/tools/limits";
import { currentRuntime } from "../stores/current-runtime";

const TIMEOUT_MS = 125_000;

type LimitRemoval = "removed" | "changed" | "already_removed" | "failed";

/** Takes a limit away as the person has seen it; "changed" where it is another one by now. */
export async function removeLimit(
  scope: "project" | "coworker",
  id: string,
  if_version: number,
): Promise<LimitRemoval> {
  const client = currentRuntime();
  if (!client) return "failed";
  const limit = { scope, id, if_version };
  const reply = await callRuntimeTool(client, limitTools.remove_limit, limit, { timeout: TIMEOUT_MS });
  return reply.ok ? reply.data.status : "failed";
}

type RemovalAnswer =
  { readonly ok: true } | { readonly ok: false; readonly error: { readonly code: "unavailable" | "failed" } };

/** Tells a coworker whether a limit goes that it asked to have removed. */
export async function answerLimitRemoval(
  id: string,
  if_version: number,
  decision: "allow" | "deny",
): Promise<RemovalAnswer> {
  const client = currentRuntime();
  if (!client) return { ok: false, error: { code: "unavailable" } };
  const answer = { id, if_version, decision };
  const reply = await callRuntimeTool(client, limitTools.answer_limit_removal, answer, {
    timeout: TIMEOUT_MS,
  });
  return reply.ok ? { ok: true } : { ok: false, error: { code: "failed" } };
}
