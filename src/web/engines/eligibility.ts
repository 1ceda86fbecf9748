import { lacksAdapter } from "@mivo/shared/engines/adapter";
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { isCatalogWarming } from "@mivo/shared/runtime/protocol/errors";
import type { Harness, ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import { useMemo } from "react";
import { useStartOnce } from "../hooks/start-once";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useHarnesses } from "../stores/harnesses";
import { useDisabledModels, useModelCatalogues } from "../stores/models";
import { useSettings } from "../stores/records";
import { useEngineInstallFinish } from "./actions/operations";
import { type SignInOffer, signInOffer } from "./actions/run-action";
import { refreshHarnesses } from "./apps/harness-refresher";
import { aiAppName } from "./apps/names";
import { type EngineLimit, limitNoticeFromHarnesses } from "./apps/rate-limits";
import type { EngineGroup } from "./engine-menu";

// Which AI apps can take a chat, and why the others cannot. "" stands for the one that Mivo chooses.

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

type ListedEngine = Pick<
  Harness,
  | "id"
  | "enabled"
  | "added"
  | "installed"
  | "command_path"
  | "routing_reason"
  | "copilot_mcp_blocked"
  | "models_off"
>;

/** Why the AI app cannot take a new chat; null where it can. */
export function engineIneligibility(
  engine: string,
  harnesses: readonly ListedEngine[],
  selection: readonly string[],
): MessageKey | null {
  if (engine === "") return automaticIneligibility(harnesses, selection);
  if (!selection.includes(engine)) return "newChat.ineligible.disabled";
  const harness = harnesses.find(({ id }) => id === engine);
  if (!harness) return "newChat.ineligible.notFound";
  if (!harness.enabled) return "newChat.ineligible.disabled";
  if (harness.copilot_mcp_blocked) return "engines.detail.copilotPolicy";
  if (lacksAdapter(harness)) return "newChat.ineligible.unconnected";
  if (harness.models_off && harness.routing_reason === "not_selected") return "engines.models.modelsDisabled";
  return INELIGIBLE_REASON_KEYS[harness.routing_reason] ?? null;
}

const TURNED_OFF: ReadonlySet<MessageKey> = new Set([
  "newChat.ineligible.disabled",
  "engines.models.modelsDisabled",
]);

/** Where none can, the reason that ends by itself counts most, then the one that a sign-in ends. */
function automaticIneligibility(
  harnesses: readonly ListedEngine[],
  selection: readonly string[],
): MessageKey | null {
  if (selection.length === 0) return "newChat.ineligible.disabled";
  const reasons = harnesses
    .filter(({ id }) => selection.includes(id))
    .map(({ id }) => engineIneligibility(id, harnesses, selection));
  if (reasons.includes(null)) return null;
  return reasons.reduce<MessageKey>((kept, reason) => {
    if (kept === "newChat.ineligible.rateLimited" || reason === null) return kept;
    return kept === "newChat.ineligible.loggedOut" && TURNED_OFF.has(reason) ? kept : reason;
  }, "newChat.ineligible.notFound");
}

/** The AI apps to choose from, in their order; the chosen one is always among them. For one chat it may be used up. */
export function selectableEngines(
  harnesses: readonly ListedEngine[],
  selection: readonly string[],
  chosen: string,
  forChat: boolean,
): readonly string[] {
  const isListed = harnesses.some(({ id }) => id === chosen);
  const offered = harnesses.filter(({ id, added, enabled, copilot_mcp_blocked, routing_reason }) => {
    if (copilot_mcp_blocked) return false;
    if (id === chosen) return true;
    if (added === false || !selection.includes(id)) return false;
    const waitsForQuota = forChat && enabled && routing_reason === "rate_limited";
    return waitsForQuota || engineIneligibility(id, harnesses, selection) === null;
  });
  return [...(chosen === "" || isListed ? [] : [chosen]), ...offered.map(({ id }) => id)];
}

/** What the page knows of the AI apps. */
export interface EngineFacts {
  readonly harnesses: readonly Harness[];
  /** Why the last listing failed. */
  readonly error: RuntimeErrorData | null;
  readonly loaded: boolean;
  /** Those that the person has chosen to work with; null before any choice. */
  readonly engines: readonly string[] | null;
  readonly byHarness: ReadonlyMap<string, ModelsOutput>;
  readonly errors: ReadonlyMap<string, RuntimeErrorData>;
  readonly disabledModels: ReadonlyMap<string, readonly string[]>;
}

/**
 * Before the person has chosen any, all that are ready count as chosen, and `named`, which they have not turned off. One
 * that they removed from Mivo counts no more, though a choice of before names it.
 */
export function engineSelection(
  { engines, harnesses }: Pick<EngineFacts, "engines" | "harnesses">,
  named: string,
  forChat = false,
): readonly string[] {
  const removed = new Set(harnesses.flatMap(({ id, added }) => (added === false ? id : [])));
  if (engines) return engines.filter((id) => !removed.has(id));
  const ready = harnesses.filter(
    ({ enabled, routing_reason }) =>
      routing_reason === "eligible" || (forChat && enabled && routing_reason === "rate_limited"),
  );
  return [...ready.map(({ id }) => id), ...(named === "" ? [] : [named])];
}

function engineGroups(facts: EngineFacts, chosen: string, forChat: boolean): readonly EngineGroup[] {
  const { harnesses, byHarness, disabledModels } = facts;
  const selection = engineSelection(facts, chosen, forChat);
  return selectableEngines(harnesses, selection, chosen, forChat).map((id) => {
    const harness = harnesses.find((one) => one.id === id);
    const catalogue = byHarness.get(id);
    return {
      id,
      outOfQuota:
        forChat &&
        harness?.enabled === true &&
        harness.routing_reason === "rate_limited" &&
        selection.includes(id),
      models: catalogue?.models ?? [],
      disabledModels: forChat ? disabledModels.get(id) : undefined,
      defaultModel: catalogue?.default_model ?? null,
    };
  });
}

/** Those that Mivo itself may choose. */
function automaticCandidates({ harnesses, engines, byHarness, disabledModels }: EngineFacts) {
  const hasModel = (id: string) => {
    const models = byHarness.get(id)?.models ?? [];
    const off = disabledModels.get(id) ?? [];
    return models.length === 0 || models.some((model) => !off.includes(model.id));
  };
  return harnesses
    .filter(({ id, routing_reason }) => routing_reason === "eligible" && hasModel(id))
    .map(({ id }) => id)
    .filter((id) => engines?.includes(id) ?? true);
}

interface EngineVerdict {
  /** What keeps a chat from starting; null for nothing. */
  readonly reason: MessageKey | null;
  /** The used-up quota behind that. */
  readonly limit: EngineLimit | null;
  /** The AI app that a start will name; "" where that is still open. */
  readonly startEngine: string;
  /** Those that could do the work in its place. */
  readonly alternatives: readonly string[];
  /** Those that a sign-in would have Mivo choose from again. */
  readonly signedOut: readonly string[];
}

/** Whether a chat can start with this AI app, and what else could be done. */
export function engineVerdict(facts: EngineFacts, engine: string, forChat: boolean): EngineVerdict {
  const { harnesses, engines, error, loaded } = facts;
  const selection = engineSelection(facts, engine, forChat);
  const candidates = automaticCandidates(facts);
  const [only, ...others] = candidates;
  const reason = (): MessageKey | null => {
    if (error && harnesses.length === 0) return engine === "" ? "newChat.ineligible.selectionPending" : null;
    return loaded ? engineIneligibility(engine, harnesses, selection) : null;
  };
  const blocked = reason();
  const asked = engine === "" ? harnesses : harnesses.filter(({ id }) => id === engine);
  const isSignedOut = (id: string) =>
    engineIneligibility(id, harnesses, engineSelection(facts, "")) === "newChat.ineligible.loggedOut";
  return {
    reason: blocked,
    limit: blocked === "newChat.ineligible.rateLimited" ? limitNoticeFromHarnesses(asked, selection) : null,
    startEngine: engine || (only !== undefined && others.length === 0 ? only : ""),
    alternatives: candidates.filter((id) => id !== engine),
    signedOut:
      engine === "" && blocked === "newChat.ineligible.loggedOut"
        ? harnesses.flatMap(({ id }) => (engines?.includes(id) && isSignedOut(id) ? [id] : []))
        : [],
  };
}

function useEngineFacts(): EngineFacts {
  const { harnesses, error, loaded } = useHarnesses();
  const { engines } = useSettings();
  const { byHarness, errors } = useModelCatalogues();
  const disabledModels = useDisabledModels();
  return useMemo(
    () => ({ harnesses, error, loaded, engines, byHarness, errors, disabledModels }),
    [harnesses, error, loaded, engines, byHarness, errors, disabledModels],
  );
}

/** Whether another AI app could take over a chat with this one right now. */
export function useHasOtherApp(engine: string): boolean {
  const facts = useEngineFacts();
  return useMemo(() => automaticCandidates(facts).some((id) => id !== engine), [facts, engine]);
}

export interface EngineLogin extends SignInOffer {
  readonly name: string;
  readonly busy: boolean;
}

export interface EngineEligibility extends Omit<EngineVerdict, "signedOut"> {
  /** It is about one chat, not about all that a coworker will do. */
  readonly forChat: boolean;
  /** What there is to choose from. */
  readonly groups: readonly EngineGroup[];
  /** Signs in to the chosen AI app, where that is missing. */
  readonly login: EngineLogin | null;
  /** Where Mivo chooses: the AI apps whose sign-in is missing. */
  readonly automaticLogins: readonly EngineLogin[];
  /** The chosen AI app is starting, and does not know its models before that. */
  readonly warming: boolean;
  readonly loadFailed: boolean;
  readonly reloading: boolean;
  readonly retryLoad: () => void;
}

/** Follows whether work can begin with this AI app, and what the person can do about it. */
export function useEngineEligibility(engine: string, forChat = false): EngineEligibility {
  const facts = useEngineFacts();
  const actions = useEngineInstallFinish();
  const warming = engine !== "" && isCatalogWarming(facts.errors.get(engine));
  const loadError = facts.error ?? (engine === "" || warming ? null : facts.errors.get(engine));
  const { failed, retrying, retry } = useStartOnce(loadError, refreshHarnesses);
  const verdict = useMemo(() => {
    const { signedOut, ...rest } = engineVerdict(facts, engine, forChat);
    return { rest, signedOut, groups: engineGroups(facts, engine, forChat) };
  }, [facts, engine, forChat]);
  const loginOf = (id: string): EngineLogin | null => {
    const app = EngineIdSchema.safeParse(id).data;
    return app
      ? { ...signInOffer(app), name: aiAppName(id), busy: actions.get(id)?.state === "loggingIn" }
      : null;
  };
  const isSignedOut = facts.harnesses.some(
    ({ id, routing_reason }) => id === engine && routing_reason === "not_logged_in",
  );
  return {
    ...verdict.rest,
    groups: verdict.groups,
    forChat,
    login: isSignedOut ? loginOf(engine) : null,
    automaticLogins: verdict.signedOut.flatMap((id) => loginOf(id) ?? []),
    warming,
    loadFailed: failed,
    reloading: retrying,
    retryLoad: retry,
  };
}
