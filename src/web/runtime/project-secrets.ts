import { connectorRequests } from "@mivo/shared/bridge/requests/connectors";
import type { ProjectSecretsReply, ProjectSecretsRequest } from "@mivo/shared/connectors/credentials";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";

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
