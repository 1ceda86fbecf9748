import { homedir } from "node:os";
import { join } from "node:path";
import { rememberHome } from "@mivo/shared/redaction/personal-text";
import { buildSettings } from "../app/build-settings";
import { observeHandledErrors } from "../process/errors";
import type { ProcessRunner } from "../process/runner";
import { createEarlySentryBootstrap } from "../telemetry/bootstrap";
import { registerTelemetryIpc } from "../telemetry/channels";
import { createSentryClient } from "../telemetry/client/client";
import { beginDesktopStartup } from "../telemetry/client/traces";
import { createTelemetry, type Telemetry } from "../telemetry/facade";
import {
  createDesktopHealthSnapshot,
  createHealthCache,
  type DesktopHealthSnapshot,
} from "../telemetry/health";
import { identifyEvent, watchMachine } from "../telemetry/identify";
import { createDesktopReportSources, type ReportSources } from "../telemetry/report/sources";
import { installMainCrashReports } from "../telemetry/uncaught";
import { createUsageHost, usageFile } from "../telemetry/usage/host";
import { resolveServiceUrls } from "./services";
import type { Startup } from "./start-parts";

export interface Diagnostics {
  readonly telemetry: Telemetry;
  readonly health: DesktopHealthSnapshot;
  readonly sources: Pick<ReportSources, "record" | "runtimeVersion">;
}

type DiagnosticsParts = Pick<
  Startup,
  "host" | "build" | "buildId" | "channel" | "formats" | "location" | "locator"
> & {
  /** Runs the Runtime's tool. */
  readonly run: ProcessRunner;
};

/** From here on errors are reported, as far as the person allows it, and the page can tell about itself. */
export function startDiagnostics(parts: DiagnosticsParts): Diagnostics {
  const { host, build, channel, location, locator, run } = parts;
  const { app, network } = host;
  const { home, userData, env } = location;
  const { crashProxy: tunnel } = buildSettings;
  rememberHome(homedir());

  const config = telemetryConfig(parts);
  const client = createSentryClient({
    fetch: network.fetch,
    identify: identifyEvent,
    tunnel,
    outboxFolder: join(userData, "reports"),
  });
  const bootstrap = createEarlySentryBootstrap(config, env, client);
  beginDesktopStartup(bootstrap.start(), app);
  watchMachine(app);

  const sources = createDesktopReportSources({
    console,
    location,
    locator,
    run,
    capture: async () => (await host.windows.all()[0]?.page.capture()) ?? null,
  });
  const health = createDesktopHealthSnapshot({
    version: build.version,
    channel: channel.channel,
    arch: process.arch,
    home,
    locator,
    tunnel,
    run,
    services() {
      const services = resolveServiceUrls(app.argv, build.packaged);
      return services.ok ? services.urls : null;
    },
    runtimeVersion: sources.runtimeVersion,
    fetch: network.fetch,
  });
  const telemetry = createTelemetry({
    config,
    env,
    client,
    bootstrap,
    sources,
    crashReporter: host.crashReporter,
    health: createHealthCache(health.gather),
    usageHost: createUsageHost(usageFile(location), network.fetch, buildSettings),
  });
  observeHandledErrors(telemetry.reportHandled);
  telemetry.startNativeCrashReports();
  installMainCrashReports({ process, telemetry, client, exit: app.exit });
  registerTelemetryIpc(host.channels, telemetry);
  return { telemetry, health, sources };
}

function telemetryConfig({ build, buildId, channel, formats, location, locator }: DiagnosticsParts) {
  const { sentryDsn: dsn, analyticsKey: posthogKey, beta, appCommit } = buildSettings;
  const { platform } = locator;
  const { arch } = process;
  return {
    dsn,
    posthogKey,
    version: build.version,
    platform,
    arch,
    beta,
    appCommit,
    home: location.home,
    dist: `${buildId}-${platform}-${arch}`,
    alpha: channel.channel === "alpha",
    environment: !build.packaged ? "development" : beta ? "beta" : "production",
    timeZone: formats.timeZone,
    systemLocale: formats.locale,
  };
}
