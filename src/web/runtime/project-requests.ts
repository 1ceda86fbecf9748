import { connectorRequests } from "@mivo/shared/bridge/requests/connectors";
import type { ProjectSecretsReply, ProjectSecretsRequest } from "@mivo/shared/connectors/credentials";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { MemoryEdit, ProjectMemoryReply } from "@mivo/shared/runtime/project-memory";
import { projectMemoryTools } from "@mivo/shared/runtime/protocol/tools/project-memory";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";
import { hasCurrentAppApi } from "../stores/connection";
import { currentRuntime } from "../stores/current-runtime";

// What a project keeps outside its records.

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
  const answer = await client.call(project_memory_write, request);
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

export const projectSecretsEnabled = (): boolean => !featureOff("projectSecrets");

/** Lists or changes the secrets of a project. The page knows their names alone. */
export async function requestProjectSecrets(request: ProjectSecretsRequest): Promise<ProjectSecretsReply> {
  const bridge = bridgeOf();
  if (!bridge?.projectSecrets || !projectSecretsEnabled()) return { ok: false, error: "unavailable" };
  try {
    return await askBridge(bridge, connectorRequests.projectSecrets, request);
  } catch {
    // What went wrong may name a secret.
    const report = new Error("Project secrets request failed");
    reportHandledError(report, { site: "projects.secrets.request" });
    return { ok: false, error: "failed" };
  }
}
