import { enginePushes } from "@mivo/shared/bridge/requests/engines";
import type { InstallStepEvent } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { bridgeOf, followBridge } from "../../device/bridge";
import { setInstallDiagnostic } from "../../report/install-diagnostic";
import { setEngineInstallMethod, setEngineInstallProgress } from "./operations";
import { engineCheckFailed, requestEngine } from "./requests";

interface InstallOutcome {
  /** The app's download page was opened: the rest is the person's. */
  readonly opened: boolean;
  readonly failed: boolean;
  /** The app is there, and only what stands between it and Mivo is not. */
  readonly unconnected: boolean;
  /** It was opened because the installer could not be downloaded. */
  readonly downloadFailed: boolean;
  /** The end of what the installer said. */
  readonly detail?: string;
}

/** Has an AI app installed, and shows how far that is. */
export async function installEngine(engine: EngineId): Promise<InstallOutcome> {
  setEngineInstallMethod(engine, null);
  const unfollow = followBridge(bridgeOf(), enginePushes.onEngineInstallStep, (event) => {
    if (event.id === engine) showStep(event);
  });
  const result = await requestEngine("install", engine);
  unfollow();
  setInstallDiagnostic(engine, result.diagnostic);
  setEngineInstallProgress(engine, null);
  const opened = result.ok && result.step === "browser";
  return {
    opened,
    failed: !opened && engineCheckFailed("install", result),
    unconnected: !result.ok && result.error === "no_adapter",
    downloadFailed: opened && result.downloadFailed === true,
    ...(result.detail !== undefined && { detail: result.detail }),
  };
}

function showStep({ id, step, index, count, percent = null }: InstallStepEvent) {
  setEngineInstallMethod(id, step === "browser" ? null : step);
  if (index !== undefined && count !== undefined)
    setEngineInstallProgress(id, { step, index, count, percent });
}
