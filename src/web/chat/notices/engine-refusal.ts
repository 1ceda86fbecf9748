import { type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { type RoutingCandidate, RoutingCandidatesSchema } from "@mivo/shared/runtime/protocol/harness";
import { featureOff } from "../../device/bridge";
import { aiAppName } from "../../engines/apps/names";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { I18n } from "../../i18n/use-i18n";
import { navigate } from "../../router/router";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";

type Text = I18n["text"];

/** Why an AI app could not take the start. */
const ENGINE_REFUSAL_KEYS: { readonly [R in RoutingCandidate["reason"]]?: MessageKey } = {
  missing_capability: "chat.continuation.noApp.capability",
  not_selected: "newChat.modelUnavailable.engine",
  not_logged_in: "engines.signedOut.body",
  disabled: "chat.continuation.noApp.disabled",
  rate_limited: "errors.engine.rateLimited.start.body",
};

interface EngineRefusal {
  readonly id: string;
  readonly reason: RoutingCandidate["reason"];
  readonly key: MessageKey;
}

/** AI apps that the person turned off say least about why the others were of no use. */
export function preferEnabledCandidates<C extends Pick<RoutingCandidate, "reason">>(
  candidates: readonly C[],
): readonly C[] {
  const enabled = candidates.filter(({ reason }) => reason !== "disabled");
  return enabled.length > 0 ? enabled : candidates;
}

/** Tells of each AI app why it could not start, with the way to where that can be changed. */
export function engineRefusalDetail(
  text: Text,
  details: RuntimeErrorData["details"],
  agent: string,
  onChooseModel?: () => void,
): Pick<BannerSpec, "detail" | "action" | "extra"> | null {
  const refusals = engineRefusals(details);
  if (refusals.length === 0) return null;
  const detail = refusals
    .flatMap(({ id, reason, key }) => {
      const values = { agent, engine: aiAppName(id) };
      return [
        ...(reason === "not_logged_in" ? [text("engines.signedOut.title", values)] : []),
        text(key, values),
      ];
    })
    .join(" ");
  const target =
    refusals.find(({ key }) => key === "newChat.modelUnavailable.engine") ?? refusals.find(canBeChanged);
  if (!target) return { detail };
  const button = refusalButton(text, target, onChooseModel);
  return target.reason === "disabled" ? { detail, action: button } : { detail, extra: button };
}

function engineRefusals(details: RuntimeErrorData["details"]): readonly EngineRefusal[] {
  if (typeof details?.harness === "string" && details.reason === "not_selected")
    return [{ id: details.harness, reason: "not_selected", key: "chat.continuation.noApp.unselected" }];
  const routing = RoutingCandidatesSchema.safeParse(details);
  const refused = routing.success ? routing.data.candidates.filter(({ eligible }) => !eligible) : [];
  return preferEnabledCandidates(refused).flatMap(({ id, reason }) => {
    const key = ENGINE_REFUSAL_KEYS[reason];
    return key ? [{ id, reason, key }] : [];
  });
}

const canBeChanged = ({ reason, key }: EngineRefusal): boolean =>
  reason === "not_logged_in"
    ? !featureOff("engineSetup")
    : (reason === "disabled" || key === "chat.continuation.noApp.unselected") &&
      !featureOff("engineSettings");

function refusalButton(
  text: Text,
  { id, reason, key }: EngineRefusal,
  onChooseModel?: () => void,
): BannerAction {
  const variant = reason === "disabled" ? "primary" : "secondary";
  if (onChooseModel && key === "newChat.modelUnavailable.engine")
    return chooseModelAction(text, onChooseModel, variant);
  return openEngineAction(text, id, variant);
}

/** Opens the chat's choice of AI app and model. */
export const chooseModelAction = (
  text: Text,
  onClick: () => void,
  variant: "primary" | "secondary",
): BannerAction => ({
  label: text("chat.engineError.chooseModel"),
  track: "chat.engineError.chooseModel",
  variant,
  onClick,
});

/** Leads to the settings of an AI app, or of all where it is none that Mivo knows. */
export function openEngineAction(
  text: Text,
  id: unknown,
  variant: BannerAction["variant"] = "secondary",
): BannerAction {
  const engine: EngineId | undefined = EngineIdSchema.safeParse(id).data;
  return {
    label: text("newChat.ineligible.openEngines"),
    track: "newChat.ineligible.openEngines",
    variant,
    onClick: () => navigate(engine ? `#/settings/engines/${engine}` : "#/settings/engines"),
  };
}
