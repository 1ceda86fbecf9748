import type { Harness } from "@mivo/shared/runtime/protocol/tools";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useHarnesses } from "../stores/harnesses";
import { useDisabledModels, useModelCatalogues } from "../stores/models";
import { useSettings } from "../stores/records";
import type { EngineGroup } from "./engine-menu";

// Which AI apps can take a chat, and why the others cannot.

/** Why an AI app gets no work; what the Runtime says that is not here does not keep it from any. */
export const INELIGIBLE_REASON_KEYS: Partial<Readonly<Record<Harness["routing_reason"], MessageKey>>> = {
  disabled: "newChat.ineligible.disabled",
  not_selected: "newChat.ineligible.disabled",
  not_installed: "newChat.ineligible.notInstalled",
  unsupported: "engines.detail.unsupported",
  unhealthy: "newChat.ineligible.unhealthy",
  not_logged_in: "newChat.ineligible.loggedOut",
  rate_limited: "newChat.ineligible.rateLimited",
  missing_capability: "newChat.ineligible.missingCapability",
};

type ListedEngine = Pick<Harness, "id" | "enabled" | "added" | "routing_reason" | "copilot_mcp_blocked">;

/** Why the AI app cannot take a new chat; null where it can. */
export function engineIneligibility(
  engine: string,
  harnesses: readonly ListedEngine[],
  selection: readonly string[],
): MessageKey | null {
  if (!selection.includes(engine)) return "newChat.ineligible.disabled";
  const harness = harnesses.find(({ id }) => id === engine);
  if (!harness) return "newChat.ineligible.notFound";
  if (!harness.enabled) return "newChat.ineligible.disabled";
  if (harness.copilot_mcp_blocked) return "engines.detail.copilotPolicy";
  return INELIGIBLE_REASON_KEYS[harness.routing_reason] ?? null;
}

/** The AI apps to choose from for one chat, in their order; the chosen one is always among them. */
export function selectableEngines(
  harnesses: readonly ListedEngine[],
  selection: readonly string[],
  chosen: string,
): readonly string[] {
  const isListed = harnesses.some(({ id }) => id === chosen);
  const offered = harnesses.filter(({ id, added, enabled, copilot_mcp_blocked, routing_reason }) => {
    if (copilot_mcp_blocked) return false;
    if (id === chosen) return true;
    if (added === false || !selection.includes(id)) return false;
    const waitsForQuota = enabled && routing_reason === "rate_limited";
    return waitsForQuota || engineIneligibility(id, harnesses, selection) === null;
  });
  return [...(chosen === "" || isListed ? [] : [chosen]), ...offered.map(({ id }) => id)];
}

/** What the menu of a chat offers while this AI app is chosen. */
export function useChatEngineGroups(chosen: string): readonly EngineGroup[] {
  const { harnesses } = useHarnesses();
  const { engines } = useSettings();
  const { byHarness } = useModelCatalogues();
  const disabled = useDisabledModels();
  const selection: readonly string[] =
    engines ??
    harnesses.flatMap(({ id, enabled, routing_reason }) =>
      enabled && (routing_reason === "eligible" || routing_reason === "rate_limited") ? [id] : [],
    );
  return selectableEngines(harnesses, selection, chosen).map((id) => {
    const harness = harnesses.find((one) => one.id === id);
    const catalogue = byHarness.get(id);
    return {
      id,
      outOfQuota:
        harness?.enabled === true && harness.routing_reason === "rate_limited" && selection.includes(id),
      models: catalogue?.models ?? [],
      disabledModels: disabled.get(id),
      defaultModel: catalogue?.default_model ?? null,
    };
  });
}
