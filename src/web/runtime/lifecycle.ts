import { callRuntimeTool } from "@mivo/shared/runtime/calling/call";
import {
  type LifecycleReply,
  type LifecycleRequest,
  lifecycleTools,
} from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { currentRuntime } from "../stores/current-runtime";

type Target = LifecycleRequest["target"];
type Action = LifecycleRequest["action"];

/** Archives, brings back or removes a chat, a project, a task or a coworker. What failed can be tried again. */
export async function appLifecycle(
  target: Target,
  action: Action,
  id: string,
  confirmed = false,
): Promise<LifecycleReply> {
  const client = currentRuntime();
  if (!client) return { state: "partial" };
  const request = { target, action, id, confirmed };
  const result = await callRuntimeTool(client, lifecycleTools.app_lifecycle, request);
  return result.ok ? result.data : { state: "partial" };
}

/** The same, after the person has agreed that work stops for it; whether it is done. */
export const confirmLifecycle = async (target: Target, action: Action, id: string): Promise<boolean> =>
  (await appLifecycle(target, action, id, true)).state === "done";
