import { callRuntimeTool, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { MemoryEdit, ProjectMemoryReply } from "@mivo/shared/runtime/project-memory";
import { projectMemoryTools } from "@mivo/shared/runtime/protocol/tools/project-memory";
import { bridgeOf, featureOff } from "../device/bridge";
import { hasCurrentAppApi } from "../stores/connection";
import { currentRuntime } from "../stores/current-runtime";

const refusal = (
  error: Extract<ProjectMemoryReply, { readonly ok: false }>["error"],
): ProjectMemoryReply => ({
  ok: false,
  error,
});

/** Reads what the coworkers of a project know, or changes a note of it. */
export async function writeProjectMemory(
  project_id: string,
  edit?: MemoryEdit,
  client: RuntimeCaller | null = currentRuntime(),
): Promise<ProjectMemoryReply> {
  if (!client || (edit && !hasCurrentAppApi())) return refusal("runtime_unreachable");
  const { project_memory_write } = projectMemoryTools;
  const request = edit ? { project_id, edit } : { project_id, action: "read" as const };
  const answer = await callRuntimeTool(client, project_memory_write, request);
  if (answer.ok) return answer.data.result;
  return refusal(answer.error.code === "runtime_unreachable" ? "runtime_unreachable" : "failed");
}

/** The same from a page that may only read, which is one away from the project's computer. */
export async function projectMemoryRequest(
  projectId: string,
  edit?: MemoryEdit,
  client?: RuntimeCaller | null,
): Promise<ProjectMemoryReply> {
  if (!bridgeOf()) return refusal("failed");
  if (edit && featureOff("localHost")) return refusal("refused");
  return writeProjectMemory(projectId, edit, client);
}
