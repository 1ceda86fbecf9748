import { redactText } from "@mivo/shared/redaction/report-redact";
import { buildSettings } from "../app/build-settings";
import type { HostCrashReporter } from "../host";
import type { SentryClient } from "./client/client";
import { createRateLimiter, createSentryPolicy, type RateLimiter } from "./client/policy";
import {
  buildTags,
  DSN,
  type LaunchContext,
  releaseOf,
  type TelemetryConfig,
  TelemetryConfigSchema,
} from "./config";
import { resetRuntimeInstallId } from "./identify";

/** The makers' tunnel: every report about a crash leaves through it. */
export const CRASH_PROXY = buildSettings.crashProxy;

/** What reports a crash before there is a telemetry facade, and is handed on to it. */
export interface EarlySentryBootstrap {
  readonly limiter: RateLimiter;
  readonly launch: () => LaunchContext | null;
  readonly setLaunch: (launch: LaunchContext | null) => void;
  /** Starts the crash-report client; false when there is none in this run. */
  readonly start: () => Promise<boolean>;
}

export function createEarlySentryBootstrap(
  rawConfig: unknown,
  env: NodeJS.ProcessEnv,
  client: SentryClient,
): EarlySentryBootstrap {
  const config = TelemetryConfigSchema.safeParse(rawConfig).data;
  const limiter = createRateLimiter();
  if (!config) return { limiter, launch: () => null, setLaunch: () => {}, start: async () => false };

  resetRuntimeInstallId();
  let current: LaunchContext | null = null;
  const policy = createSentryPolicy({
    config,
    env,
    limiter,
    client,
    launch: () => current,
    redact: (text, email) => redactText(text, config.home, email),
    redactBreadcrumb: (text) => redactText(text, config.home),
  });
  return {
    limiter,
    launch: () => current,
    setLaunch(launch) {
      current = launch;
    },
    start: async () => policy.startSentry(),
  };
}

// Crashes of the host's own processes, which no code of ours could report any more

const USER_PARAMETER = "sentry[user][id]";

export interface NativeCrashReports {
  /** Uploads only while that is allowed, in the name of who is signed in. */
  readonly update: (isAllowed: boolean, launch: LaunchContext | null) => void;
}

/** Starts the host's crash reporter; nothing when this build or run has no reports. */
export function startNativeCrashReports(
  reporter: HostCrashReporter,
  config: TelemetryConfig,
  isOff: boolean,
): NativeCrashReports | undefined {
  const [, key, project] = DSN.exec(config.dsn ?? "") ?? [];
  if (key === undefined || project === undefined || isOff) return undefined;
  reporter.start({
    submitUrl: `${CRASH_PROXY}/minidump?sentry_key=${key}&sentry_project=${project}`,
    upload: false,
    parameters: {
      "sentry[release]": releaseOf(config),
      "sentry[environment]": config.environment,
      ...Object.fromEntries(
        Object.entries(buildTags(config)).map(([name, value]) => [`sentry[tags][${name}]`, String(value)]),
      ),
    },
  });
  return {
    update(isAllowed, launch) {
      reporter.setUpload(isAllowed);
      if (launch) reporter.addParameter(USER_PARAMETER, launch.verifiedUserId);
      else reporter.removeParameter(USER_PARAMETER);
    },
  };
}
