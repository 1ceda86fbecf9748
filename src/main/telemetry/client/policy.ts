import type { Event } from "@sentry/core";
import { isTelemetryOff } from "../../runtime/environment";
import { type LaunchContext, releaseOf, type TelemetryConfig } from "../config";
import type { SentryClient } from "./client";
import type { ContactScrub, TextScrub } from "./privacy";
import { createTransactionScrubber } from "./transaction-privacy";

const HOUR_MS = 3_600_000;
const REPORTS_AN_HOUR = 5;

export interface RateLimiter {
  /** Whether a report may leave, and how many were held back since the last one that did. */
  readonly admit: (key: string) => { readonly send: boolean; readonly dropped: number };
}

/** Lets the same report out once an hour, and five of all kinds. */
export function createRateLimiter(now: () => number = Date.now): RateLimiter {
  const admitted = new Map<string, number>();
  let dropped = 0;
  return {
    admit(key) {
      const time = now();
      for (const [known, at] of admitted) if (time - at >= HOUR_MS) admitted.delete(known);
      if (admitted.has(key) || admitted.size >= REPORTS_AN_HOUR) {
        dropped++;
        return { send: false, dropped: 0 };
      }
      admitted.set(key, time);
      const answer = { send: true, dropped };
      dropped = 0;
      return answer;
    },
  };
}

/** What the person's yes, their organisation and the environment allow, asked anew each time. */
export interface SentryPolicy {
  readonly policyAllows: () => boolean;
  /** Whether the environment switches everything off. */
  readonly isOff: () => boolean;
  /** Reports about errors, and nothing that counts or measures. */
  readonly errorsOnly: () => boolean;
  /** A problem report may leave before anybody has signed in. */
  readonly reportAllowed: () => boolean;
  readonly crashAllowed: () => boolean;
  readonly startSentry: () => boolean;
}

interface SentryPolicyOptions {
  readonly config: TelemetryConfig;
  readonly env: NodeJS.ProcessEnv;
  readonly launch: () => LaunchContext | null;
  readonly limiter: RateLimiter;
  readonly redact: ContactScrub;
  readonly redactBreadcrumb: TextScrub;
  readonly client: Pick<SentryClient, "configureSentryRuntime" | "startSentryClient">;
}

/** Builds the policy and puts it in force in the crash-report client. */
export function createSentryPolicy(options: SentryPolicyOptions): SentryPolicy {
  const { config, env, launch, limiter, redact, redactBreadcrumb, client } = options;
  const isOff = () => isTelemetryOff(env);
  const policyAllows = () => !isOff() && (launch()?.telemetry ?? true);
  const reportAllowed = () => config.dsn !== undefined && policyAllows();
  const crashAllowed = () => reportAllowed() && launch() !== null;

  client.configureSentryRuntime({
    dsn: config.dsn ?? "",
    release: releaseOf(config),
    environment: config.environment,
    ...(config.dist && { dist: config.dist }),
    policyAllows,
    reportAllowed,
    crashAllowed,
    redact,
    redactBreadcrumb,
    admit: (event) => !COUNTED_LEVELS.includes(event.level) || limiter.admit(foreignKey(event)).send,
    scrubTransaction: createTransactionScrubber(config.home, redactBreadcrumb, crashAllowed),
  });
  return {
    policyAllows,
    isOff,
    reportAllowed,
    crashAllowed,
    errorsOnly: () => env.MIVO_TELEMETRY?.trim().toLowerCase() === "errors",
    startSentry: () => client.startSentryClient(isOff()),
  };
}

const COUNTED_LEVELS: readonly unknown[] = ["error", "fatal", "warning"];

/** Tells events apart that the program did not build itself. */
function foreignKey({ fingerprint, exception, message }: Event): string {
  if (fingerprint) return JSON.stringify(fingerprint);
  const [value] = exception?.values ?? [];
  const [frame] = value?.stacktrace?.frames ?? [];
  return JSON.stringify([value?.type ?? message ?? "unknown", frame?.filename ?? ""]);
}
