/*
 * Turns a crash record and the report context into one error event. The stack is parsed into
 * frames and the page's activity into breadcrumbs, both with the home folder at hand, and the
 * error's own message is not part of the input. Parts that turn out empty are left off instead of
 * being sent empty.
 */
import type { ActivityBreadcrumb } from "@mivo/shared/report/activity";
import { eventBreadcrumbs } from "@mivo/shared/report/event-shape";
import { parseStackFrames } from "@mivo/shared/report/stack";
import type { CrashKind } from "@mivo/shared/report/telemetry";
import type { Event } from "@sentry/core";
import { buildTags, type LaunchContext, releaseOf } from "./config";
import { EVENT_PLATFORM } from "./event-reports";
import { buildReportContext, type ReportContextParts } from "./report-context";

export interface Crash {
  readonly kind: CrashKind;
  readonly process: "main" | "renderer";
  readonly stack: string | undefined;
  /** What the page did before. */
  readonly activity: readonly ActivityBreadcrumb[] | undefined;
  readonly launch: LaunchContext;
  /** Reports that were held back since the last one. */
  readonly dropped: number;
}

/** The event of a crash that the crash-report client did not catch itself. It says where, and nothing of the error. */
export function buildCrashEvent(crash: Crash, about: ReportContextParts): Event {
  // A crash without a stack is parsed as empty text, and the event has no stack trace if no frames
  // come of it.
  const { kind, process, stack = "", activity, launch, dropped } = crash;
  const { config, reporter } = about;
  const { environment, home, timeZone: timezone, systemLocale: locale } = config;
  // These are spread after the build's tags and the launch's user id, so the report context wins
  // where both set a key. The process tag and the address marker come later still and cannot be
  // overridden by it.
  const { tags, user, context } = buildReportContext(about);
  const frames = [...parseStackFrames(stack, home)];
  const { breadcrumbs = [] } = eventBreadcrumbs({ activity: activity && [...activity] }, home);
  // The exception's value is made of process and kind, so a crash in the page starts with
  // "renderer:".
  const value = { type: "MivoError", value: `${process}:${kind}` };
  return {
    release: releaseOf(config),
    environment,
    platform: EVENT_PLATFORM,
    level: "error",
    ...(breadcrumbs.length > 0 && { breadcrumbs: [...breadcrumbs] }),
    exception: { values: [{ ...value, ...(frames.length > 0 && { stacktrace: { frames } }) }] },
    tags: { ...buildTags(config), ...tags, process },
    user: {
      id: launch.verifiedUserId,
      ...user,
      ip_address: "{{auto}}",
      ...(reporter && { org: reporter.org }),
    },
    ...(dropped > 0 && { extra: { dropped_since_last_event: dropped } }),
    contexts: {
      report: context,
      culture: { ...(timezone !== null && { timezone }), ...(locale !== null && { locale }) },
    },
  };
}
