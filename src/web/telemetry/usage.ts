import { recordUiActivity } from "@mivo/shared/report/activity";
import type { MomentRequest, UsageKind } from "@mivo/shared/usage/contract";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { sendTelemetry } from "./send";

// What people use is counted by the message keys of its labels. Nobody waits for a count or hears of a lost one.

type WithoutType<Request> = Request extends unknown ? Omit<Request, "type"> : never;
export type Moment = WithoutType<MomentRequest>;

/** Counts a screen shown, an action taken or a setting changed; `value` is the option that was chosen. */
export function trackUsage(kind: UsageKind, feature: MessageKey, value?: string) {
  recordUiActivity(kind, feature);
  void sendTelemetry({ type: "usage", kind, feature, ...(value !== undefined && { value }) });
}

/** Counts one of the few moments of a person's first steps. */
export function trackMoment(moment: Moment) {
  void sendTelemetry({ type: "moment", ...moment });
}

/** Counts an error that was put in front of the person, by the key of its title. */
export function trackErrorShown(error: MessageKey) {
  void sendTelemetry({ type: "error_shown", error });
}
