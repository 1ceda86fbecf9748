import type { MivoBridge } from "@mivo/shared/bridge/members";
import { recordUiActivity } from "@mivo/shared/report/activity";
import type { MomentRequest, UsageKind } from "@mivo/shared/usage/contract";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { sendTelemetry } from "./send";

// What people use is counted by the message keys of its labels. Nobody waits for a count or hears of a lost one.

type CountingBridge = Pick<MivoBridge, "telemetry">;
type WithoutType<Request> = Request extends unknown ? Omit<Request, "type"> : never;

/** Counts a screen shown, an action taken or a setting changed; `value` is the option that was chosen. */
export function trackUsage(kind: UsageKind, feature: MessageKey, value?: string, bridge?: CountingBridge) {
  recordUiActivity(kind, feature);
  void sendTelemetry({ type: "usage", kind, feature, ...(value !== undefined && { value }) }, bridge);
}

/** Counts one of the few moments of a person's first steps. */
export function trackMoment(moment: WithoutType<MomentRequest>, bridge?: CountingBridge) {
  void sendTelemetry({ type: "moment", ...moment }, bridge);
}

/** Counts an error that was put in front of the person, by the key of its title. */
export function trackErrorShown(error: MessageKey, bridge?: CountingBridge) {
  void sendTelemetry({ type: "error_shown", error }, bridge);
}
