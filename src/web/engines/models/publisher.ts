import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { isCatalogWarming } from "@mivo/shared/runtime/protocol/errors";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { Schedule } from "@mivo/shared/values/schedule";
import { isSettingsRoute } from "../../router/hashes";
import { currentRoute } from "../../router/router";
import { hasCurrentAppApi } from "../../stores/connection";
import {
  getDisabledModels,
  keepModelCatalogueErrors,
  setDisabledModels,
  setModelCatalogue,
  setModelCatalogueError,
} from "../../stores/models";
import { getSettings } from "../../stores/records";
import { getModelPicks, listSupportedModels } from "./reads";

export const CATALOG_WARMING_RETRY_MS = 2000;
/** How long a list of models waits for an AI app that is still collecting them. */
export const CATALOG_WARMING_LIMIT_MS = 90_000;

/** Whether the person's choice of AI apps takes in this one. */
export function isEngineAllowed(id: string): boolean {
  const { engines } = getSettings();
  const engine = EngineIdSchema.safeParse(id);
  return engines === null || (engine.success && engines.includes(engine.data));
}

export type ModelPublisher = ReturnType<typeof createModelPublisher>;

/** Reads the models of the AI apps that can work, for the page's lists. */
export function createModelPublisher(schedule: Schedule, isLive: () => boolean) {
  let publication = 0;
  let reading = new AbortController();
  const retries = new Set<() => void>();

  async function publish(
    tools: RuntimeCaller,
    harnesses: readonly Harness[],
    isCurrent: () => boolean,
  ): Promise<void> {
    // The settings read what they show themselves.
    if (isSettingsRoute(currentRoute())) return;
    const number = ++publication;
    reading.abort();
    reading = new AbortController();
    const { signal } = reading;
    const isWanted = (id: string) => isLive() && number === publication && isCurrent() && isEngineAllowed(id);
    const allowed = harnesses.filter(({ id }) => isEngineAllowed(id));
    const eligible = allowed.filter(({ routing_reason }) => routing_reason === "eligible");
    keepModelCatalogueErrors(eligible.map(({ id }) => id));

    const limited = allowed.filter(({ routing_reason }) => routing_reason === "rate_limited");
    const picks = hasCurrentAppApi()
      ? [...eligible, ...limited].map(({ id }) => publishPicks(tools, id, isWanted))
      : [];
    // Each shows as soon as it has answered: one may hang.
    const reads = eligible.map(async (harness) =>
      applyModels(harness, await listSupportedModels(tools, harness.id, harness.adapter, { signal })),
    );
    // One without quota can be chosen too, for the time after; that its models are not known keeps nobody from it.
    const later = limited.map(async ({ id, adapter }) => {
      const answer = await listSupportedModels(tools, id, adapter, { signal });
      if (answer.ok && isWanted(id)) setModelCatalogue(answer.data);
    });
    await Promise.all([...picks, ...reads, ...later]);

    function applyModels(harness: Harness, answer: Awaited<ReturnType<typeof listSupportedModels>>) {
      if (!isWanted(harness.id)) return;
      if (answer.ok) {
        setModelCatalogue(answer.data);
        return;
      }
      setModelCatalogueError(harness.id, answer.error);
      if (harness.adapter !== "antigravity" || !isCatalogWarming(answer.error)) return;
      const cancelRetry = schedule(async () => {
        retries.delete(cancelRetry);
        if (isWanted(harness.id) && !isSettingsRoute(currentRoute()))
          applyModels(harness, await listSupportedModels(tools, harness.id, harness.adapter, { signal }));
      }, CATALOG_WARMING_RETRY_MS);
      retries.add(cancelRetry);
    }
  }

  return {
    publish,
    cancel(): void {
      publication += 1;
      reading.abort();
      for (const cancelRetry of retries) cancelRetry();
      retries.clear();
    },
  };
}

async function publishPicks(tools: RuntimeCaller, id: string, isWanted: (id: string) => boolean) {
  const before = getDisabledModels(id);
  const answer = await getModelPicks(tools, id);
  // The person may have switched a model meanwhile.
  if (answer.ok && isWanted(id) && getDisabledModels(id) === before)
    setDisabledModels(id, answer.data.disabled_models);
}
