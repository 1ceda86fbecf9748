import { openRuntimeKeyedVault } from "../account/key-vault";
import { type AccountVault, accountFilePath, openAccountVault } from "../account/vault";
import type { ProcessRunner } from "../process/runner";
import { openRuntime, type RuntimeSide } from "../runtime/lifecycle";
import { runtimeDirectory } from "../runtime/paths";
import { readRuntimeInstallId, setRuntimeInstallId } from "../telemetry/identify";
import { setRuntimeStartFailure } from "../telemetry/report/problem-report";
import type { Startup } from "./start-parts";

interface RuntimeParts {
  readonly runtime: RuntimeSide;
  readonly vault: AccountVault;
}

/** Opens the Runtime together with the account file: an installed build on macOS has its key from the Runtime. */
export async function openRuntimeSide(
  startup: Startup,
  command: string,
  run: ProcessRunner,
): Promise<RuntimeParts> {
  const { host, platform, build, location, lifetime, quit, telemetryPolicy } = startup;
  const { app, safeStorage } = host;
  const file = accountFilePath(location.userData);
  const keyed =
    build.packaged && platform === "darwin" ? openRuntimeKeyedVault(file, safeStorage.decrypt) : undefined;
  const vault = keyed?.vault ?? openAccountVault(file, safeStorage, platform, app.whenReady);
  if (!keyed) await telemetryPolicy.seedFromVault(vault);

  const runtime = openRuntime({
    command,
    run,
    runtimeDirectory: runtimeDirectory(location),
    fetchHealth: host.network.fetch,
    isQuitting: quit.isQuitting,
    mustTelemetryBeOff: telemetryPolicy.off,
    listener: {
      onStartupExits: setRuntimeStartFailure,
      onReady: () => void readRuntimeInstallId(command, run).then(setRuntimeInstallId),
    },
    unlock:
      keyed &&
      (async (...unlock) => {
        await keyed.unlock(...unlock);
        await telemetryPolicy.seedFromVault(vault);
      }),
  });
  lifetime.stopRuntime = runtime.stop;
  return { runtime, vault };
}
