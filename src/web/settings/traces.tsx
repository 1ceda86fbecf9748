/*
 * Keeps the page's view of the trace consent and shows it as a switch row. The hook asks for the
 * stored consent once on mounting, replaces its copy with each reply that was stored, and clears
 * the end time by a timer when it is reached. Every caller of the hook has a copy of its own, so a
 * change made through one is not seen by another that is already mounted.
 */
import type { TelemetryResult } from "@mivo/shared/report/telemetry";
import { useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { TRACES_PAGE_URLS } from "../router/homepage";
import { sendTelemetry } from "../telemetry/send";
import { LINK_BUTTON_CLASSES } from "../ui/button";
import { NavLink } from "../ui/nav-link";
import { Switch } from "../ui/switch";
import { MoveToStableOffer } from "./channel-move";
import { settingsSaveToast } from "./save-notice";

/**
 * Only the successful form of the reply, so a failed one can never be kept as the consent.
 */
type TraceConsent = Extract<TelemetryResult, { readonly ok: true }>;

interface TracePreference {
  /** What the main process last said of the consent; null until it has. */
  readonly saved: TraceConsent | null;
  /**
   * True from the first render until the first answer, and again during each change.
   */
  readonly busy: boolean;
  readonly change: (enabled: boolean) => Promise<void>;
}

/** The person's consent to performance traces, which the main process keeps. */
export function useTracePreference(): TracePreference {
  const [saved, setSaved] = useState<TraceConsent | null>(null);
  const [busy, setBusy] = useState(true);
  useEffect(() => {
    void sendTelemetry({ type: "trace_preference" }).then((reply) => {
      if (reply.ok) setSaved(reply);
      setBusy(false);
    });
  }, []);
  // The consent ends by itself.
  const until = saved?.tracing_until ?? null;
  useEffect(() => {
    if (until === null) return;
    // Drops only the end time and keeps the other fields, such as the alpha choice. A time already
    // past gives a negative delay, which fires as soon as possible.
    const end = () => setSaved((known) => known && { ...known, tracing_until: null });
    const timer = setTimeout(end, until - Date.now());
    return () => clearTimeout(timer);
  }, [until]);
  return {
    saved,
    busy,
    async change(enabled) {
      setBusy(true);
      const reply = await sendTelemetry({ type: "trace_preference", enabled });
      // A reply without tracing_until does not count as stored, while null does: that is a consent
      // with no end time set. On failure the old copy stays, so the switch keeps its former
      // position.
      const isStored = reply.ok && reply.tracing_until !== undefined;
      if (isStored) setSaved(reply);
      setBusy(false);
      settingsSaveToast(isStored);
    },
  };
}

/** Tells what is in the traces. */
export function TracesLearnMoreLink() {
  const { text, locale } = useI18n();
  return (
    <NavLink href={TRACES_PAGE_URLS[locale]} track={null} external className={LINK_BUTTON_CLASSES}>
      {text("settings.performanceTraces.learnMore")}
    </NavLink>
  );
}

export function PerformanceTracesRow() {
  const { text, formatDate } = useI18n();
  const { saved, busy, change } = useTracePreference();
  const until = saved?.tracing_until ?? null;
  const isAlways = saved?.tracing_while_alpha === true;
  // A running end time takes precedence over the alpha wording. With until null and a choice made,
  // the row reads "alphaOn" if traces run throughout and "alphaOff" if not, and only the latter
  // adds the offer to move to stable.
  const isAlpha = until === null && Boolean(saved?.alpha_choice);
  const label = isAlpha ? "settings.performanceTraces.alphaLabel" : "settings.performanceTraces.label";
  const state =
    until !== null
      ? text("settings.performanceTraces.active", { date: formatDate(new Date(until)) })
      : isAlpha && text(`settings.performanceTraces.${isAlways ? "alphaOn" : "alphaOff"}`);
  return (
    <>
      <Switch
        icon="activity"
        label={text(label)}
        track={null}
        checked={isAlways || until !== null}
        busy={busy}
        availableReadOnly
        onChange={(enabled) => void change(enabled)}
        description={
          <>
            {state} <TracesLearnMoreLink />
          </>
        }
      />
      {isAlpha && !isAlways && <MoveToStableOffer />}
    </>
  );
}
