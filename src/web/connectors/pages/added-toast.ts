/*
 * Puts up a success toast for a connector that was saved and, when its definition names a package,
 * keeps rewriting that one toast as the setup moves on. Three watches run side by side for this:
 * one has the client follow the setup, one redraws the toast, one looks whether the toast is still
 * there. They stop together once the setup is no longer busy or the toast has gone.
 */
import { isSetupBusy, type RegistrySetupStatus } from "@mivo/shared/connectors/setup";
import type { ConnectorDefinition } from "@mivo/shared/connectors/store";
import { connectorSettingsRoute } from "../../router/hashes";
import { navigate } from "../../router/router";
import { pushToast, replaceToast, type ToastContent, toastStore } from "../../ui/toasts";
import type { ConnectorClient } from "../client";
import { cleanConnectorName } from "../names";
import { setupDownloadProgress } from "../setup";

interface Saved {
  readonly id: string;
  readonly definition: Pick<ConnectorDefinition, "name" | "registry_package">;
}

/** Says that a connector was added and, for a package, how far it is until it can be used. */
export function registryAddedToast(
  { id, definition }: Saved,
  fallback: string,
  client: ConnectorClient,
): void {
  // A name that cleans down to nothing gives way to the fallback, so the title is not left blank.
  const name = cleanConnectorName(definition.name) || fallback;
  const added: ToastContent = {
    tone: "success",
    title: { key: "connectors.browse.saved", values: { name } },
    action: {
      label: "connectors.leftOut.viewConnector",
      onClick: () => navigate(connectorSettingsRoute(id)),
    },
  };
  const { registry_package: selection } = definition;
  if (!selection) {
    pushToast(added);
    return;
  }

  const runtime = selection.registry === "npm" ? "Node.js" : "Python";
  const contentAt = (setup: RegistrySetupStatus | undefined): ToastContent => {
    // No setup known yet reads as downloading, with null in place of a figure.
    if (!setup || setup.state === "downloading") {
      const detail = { key: "connectors.setup.downloading", values: { runtime } } as const;
      return { ...added, detail, progress: setup ? setupDownloadProgress(setup) : null };
    }
    // Each state past these two, a failed one too, falls back to the plain toast without detail or
    // progress.
    if (setup.state !== "installing") return added;
    return { ...added, detail: { key: "connectors.setup.installing", values: { name } }, progress: null };
  };
  const toast = pushToast(contentAt(undefined));
  const stops = [
    client.watchSetup(id),
    client.setups.subscribe(() => {
      const setup = client.setups.getSnapshot().get(id);
      // The snapshot holds the setups of other connectors too, so a change may come before this id
      // has one.
      if (!setup) return;
      replaceToast(toast, contentAt(setup));
      // The last state is drawn before the watches stop; the other way round would work on a toast
      // nobody follows.
      if (!isSetupBusy(setup)) end();
    }),
    toastStore.subscribe(() => {
      if (!toastStore.getSnapshot().some((shown) => shown.id === toast)) end();
    }),
  ];
  function end(): void {
    for (const stop of stops) stop();
  }
}
