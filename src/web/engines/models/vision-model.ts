import { currentRuntime } from "../../stores/current-runtime";
import { setModelCatalogue } from "../../stores/models";
import { requestEngine } from "../actions/requests";
import { refreshHarnesses } from "../apps/harness-refresher";
import { listSupportedModels } from "./reads";
import { seesImages } from "./vision";

/**
 * Brings the Claude app up to date and asks whether its usual model reads images now. "unresolved" when that could
 * not be told, or when nobody waits for the answer any more.
 */
export async function checkVisionModel(isCurrent: () => boolean): Promise<"ready" | "unresolved" | "failed"> {
  const runtime = currentRuntime();
  const installed = await requestEngine("install", "claude");
  if (!installed.ok || installed.code !== 0) return "failed";
  const isSettled = () => isCurrent() && runtime === currentRuntime();
  // The Runtime looks anew at an app only when it is asked to.
  await refreshHarnesses(true, false, { check: "claude" });
  if (!runtime || !isSettled()) return "unresolved";
  const catalogue = await listSupportedModels(runtime, "claude", "claude");
  if (!catalogue.ok || !isSettled()) return "unresolved";
  setModelCatalogue(catalogue.data);
  const usual = catalogue.data.models.find(({ id }) => id === "default");
  return usual?.resolvedModel && seesImages(catalogue.data, usual.id) ? "ready" : "unresolved";
}
