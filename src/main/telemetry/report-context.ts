import type { ReportContext } from "@mivo/shared/report/contract";
import type { Event } from "@sentry/core";
import type { Reporter, TelemetryConfig } from "./config";

export interface ReportContextParts {
  readonly config: TelemetryConfig;
  readonly runtimeVersion: string;
  readonly reporter: Reporter | null;
  /** Where the page stood, once it has told. */
  readonly page: ReportContext | undefined;
  readonly recentErrors: readonly string[];
}

/** What reports say about the app, the person who sends them and the page. */
export function buildReportContext(parts: ReportContextParts) {
  const { config, runtimeVersion, reporter, page, recentErrors } = parts;
  const { version, platform: os, arch } = config;
  const tags: Event["tags"] = { app_version: version, os, ...(page && { locale: page.locale }) };
  const user = reporter && {
    id: reporter.id,
    email: reporter.email,
    ...(reporter.name !== null && { name: reporter.name }),
  };
  const context = {
    app_version: version,
    runtime_version: runtimeVersion,
    os,
    arch,
    ...(reporter && { org: reporter.org }),
    ...page,
    recent_errors: recentErrors.join("\n"),
  };
  return { tags, user, context };
}

/** The page's context for a failure of the main process, which may come before the page has told anything. */
export function handledPageContext(
  page: ReportContext | undefined,
  installDiagnostic: unknown,
): ReportContext {
  const context = page ?? { locale: "en", zoom: 1, screen: "unknown" };
  return typeof installDiagnostic === "string"
    ? { ...context, install_diagnostic: installDiagnostic }
    : context;
}
