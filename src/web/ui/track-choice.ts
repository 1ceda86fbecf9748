import type { MessageKey } from "../i18n/catalogs/en/index";
import { trackUsage } from "../telemetry/usage";

/** How a control with several options counts what a person chooses. */
export interface ChoiceTracking {
  /** The message key under which choices are counted. */
  readonly track?: MessageKey;
  /** Counts the chosen option too; only for options of our own, never for what a person named. */
  readonly reportValue?: boolean;
}

export function trackChoice({ track, reportValue = false }: ChoiceTracking, value: string) {
  if (!track) return;
  if (reportValue) trackUsage("setting", track, value.toLowerCase());
  else trackUsage("action", track);
}
