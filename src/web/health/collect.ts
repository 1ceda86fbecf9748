import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { reportHandledError } from "@mivo/shared/report/handled";
import type { HealthSnapshot } from "@mivo/shared/report/health";
import { askBridge, bridgeOf } from "../device/bridge";

/** The main process looks for 17 seconds at most. */
const HEALTH_MS = 18_000;

/** A fresh look at everything that Mivo depends on; null when there is none. */
export async function collectHealth(): Promise<HealthSnapshot | null> {
  const bridge = bridgeOf();
  if (bridge?.features.health !== true) return null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error("Health collection timed out")), HEALTH_MS);
  });
  try {
    return await Promise.race([askBridge(bridge, reportRequests.healthSnapshot), timeout]);
  } catch (error) {
    reportHandledError(error, { site: "health.snapshot" });
    return null;
  } finally {
    clearTimeout(timer);
  }
}
