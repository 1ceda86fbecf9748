import type { HostChannels } from "../host";
import { type ConnectorClipboardDeps, registerConnectorClipboardIpc } from "./connector-clipboard";
import { type ProjectSecretsDeps, registerProjectSecretsIpc } from "./project-secrets";

// Secrets that a person copied go from the clipboard to the Runtime. The page only says which and where to.

export function registerCredentialsIpc(
  channels: HostChannels,
  deps: ProjectSecretsDeps & ConnectorClipboardDeps,
): void {
  registerProjectSecretsIpc(channels, deps);
  registerConnectorClipboardIpc(channels, deps);
}
