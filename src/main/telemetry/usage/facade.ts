import type { TelemetryRequest, TelemetryResult } from "@mivo/shared/report/telemetry";
import { setTraceSampler, type TraceCandidate } from "../client/traces";
import { buildTags, type LaunchContext, type Reporter, type TelemetryConfig } from "../config";
import { momentEvent, type UsageEvent } from "./events";
import type { UsageHost } from "./host";
import type { AlphaChoice, TraceConsent } from "./state";
import { createUsageAnalytics, type SnapshotSource, type UsageAccess } from "./usage";

export interface UsageFacadeOptions {
  /** Without one nothing is counted. */
  readonly host: UsageHost | undefined;
  readonly build: Pick<
    TelemetryConfig,
    "posthogKey" | "version" | "platform" | "arch" | "alpha" | "environment"
  >;
  /** Who is signed in, and whether their use may be counted. */
  readonly state: () => { readonly launch: LaunchContext | null; readonly allowed: boolean };
  readonly reporter: () => Reporter | null;
  /** Whether crash reports, and with them traces, may leave. */
  readonly traceConsent: () => boolean;
}

/** The signed-in person as the counts see them. */
interface CountedPerson {
  readonly userId: string;
  /** Whether their organisation lets telemetry out. */
  readonly telemetry: boolean;
}

type UsageRequest = Extract<TelemetryRequest, { type: "usage" | "error_shown" | "moment" }>;

const DISABLED: TelemetryResult = { ok: false, error: "disabled" };

export type UsageFacade = ReturnType<typeof createUsageFacade>;

/** Counts the use of the application, and keeps the consent to performance traces, for the telemetry facade. */
export function createUsageFacade({ host, build, state, reporter, traceConsent }: UsageFacadeOptions) {
  const { posthogKey, environment } = build;
  const isAlpha = build.alpha === true;
  let lastUserId: string | undefined;
  let lastPerson: CountedPerson | undefined;

  const access = (): UsageAccess | null => {
    const { launch, allowed } = state();
    if (posthogKey === undefined || environment === "development" || !launch || !allowed) return null;
    return { projectKey: posthogKey, userId: launch.verifiedUserId };
  };
  const analytics =
    host && createUsageAnalytics({ host, access, mayTrace: traceConsent, isAlpha, common: buildTags(build) });
  const capture = (event: UsageEvent) => void analytics?.capture(event);
  const sync = () => void analytics?.sync();

  const nextTrace = (): TraceCandidate<TraceConsent> | undefined => {
    const person = reporter();
    const { launch } = state();
    const consent = analytics?.traceConsent();
    if (!analytics || !person || !launch || !consent || !analytics.traceAllowed()) return undefined;
    const live = () => {
      const now = analytics.traceConsent();
      return (
        reporter() === person &&
        state().launch === launch &&
        now?.tracing_until === consent.tracing_until &&
        now.consented_at === consent.consented_at &&
        now.consent_version === consent.consent_version &&
        analytics.traceAllowed(true)
      );
    };
    const user = { id: launch.verifiedUserId, org: person.org };
    return { user, consent, live, reserve: () => analytics.reserveTrace(live) };
  };
  if (analytics) setTraceSampler(nextTrace);

  return {
    capture,
    sync,
    resume: async (): Promise<void> => analytics?.resume(),
    quit: async (): Promise<void> => analytics?.quit(),
    setSnapshotSource: (source: SnapshotSource): void => analytics?.setSnapshotSource(source),

    /** Takes what the page counted. */
    request(request: UsageRequest): TelemetryResult {
      if (!analytics || !access()) return DISABLED;
      if (request.type === "moment") capture(momentEvent(request));
      else if (request.type === "error_shown") capture({ event: "error_shown", error: request.error });
      else {
        const { kind, feature, value } = request;
        capture({ event: "feature_used", kind, feature, value });
      }
      return { ok: true };
    },

    /** Changes the consent to traces, or with neither argument tells where it stands. */
    async tracePreference(enabled?: boolean, choice?: AlphaChoice): Promise<TelemetryResult> {
      if (!analytics || (choice && !isAlpha)) return DISABLED;
      const wanted = choice === "stay" ? true : choice === "move" ? undefined : enabled;
      const isChange = wanted !== undefined || choice !== undefined;
      const until = await (isChange
        ? analytics.setTracePreference(wanted, choice)
        : analytics.loadTracePreference());
      if (wanted) sync();
      if (until === undefined) return { ok: false, error: "failed" };
      return {
        ok: true,
        tracing_until: until,
        ...(isAlpha && { alpha_choice: analytics.alphaChoice() }),
        ...(isAlpha && analytics.traceConsent()?.tracing_until === null && { tracing_while_alpha: true }),
      };
    },

    /** Hears who is signed in. `apply` puts that into force, between what is still counted before and after. */
    confirm(person: CountedPerson, previousUserId: string | undefined, apply: () => void): void {
      const before = lastUserId ?? previousUserId;
      // The consent to traces is one person's.
      if (before !== undefined && before !== person.userId) void analytics?.clearTracePreference();
      lastUserId = person.userId;

      const known = lastPerson?.userId === person.userId ? lastPerson : undefined;
      lastPerson = person;
      if (known?.telemetry && !person.telemetry)
        capture({ event: "telemetry_preference_changed", state: "off" });
      apply();
      if (!known) capture({ event: "signed_in" });
      else if (!known.telemetry && person.telemetry)
        capture({ event: "telemetry_preference_changed", state: "on" });
    },

    /** Nobody is signed in any more; with `forget` the next person starts anew. */
    cleared(forget: boolean): void {
      lastPerson = undefined;
      if (!forget) return;
      lastUserId = undefined;
      void analytics?.clearTracePreference();
    },
  };
}
