import type { ActivityBreadcrumb } from "@mivo/shared/report/activity";
import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import type { Attachment, Breadcrumb } from "@sentry/core";
import { z } from "zod";
import { scrubBreadcrumb, scrubbedStart, type TextScrub } from "../client/privacy";
import { mapInPieces } from "../pieces";

// What led up to a problem report: what the person did, what the chat did, what the Runtime logged.

const MOST_BREADCRUMBS = 100;

const SafeTokenSchema = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/);
/** A value that names something and can hold nothing else, or null. */
export const safeToken = (value: unknown): string | null => SafeTokenSchema.safeParse(value).data ?? null;

export function activityTrail(request: FeedbackRequest, scrub: TextScrub): readonly Breadcrumb[] {
  const { activity, breadcrumbs = [], timeline = [] } = request;
  const scrubbed = ({ timestamp, category, data }: ActivityBreadcrumb, level: Breadcrumb["level"]) =>
    withLevel({ timestamp, category, data: scrubTexts(data, scrub) }, level);
  const keyOf = ({ timestamp, data }: ActivityBreadcrumb) => JSON.stringify([timestamp, data]);
  const known = new Set(activity?.map(keyOf));
  const trail = [
    ...(activity?.map((crumb) => scrubbed(crumb, hasFailed(crumb) ? "error" : "info")) ?? []),
    ...breadcrumbs.filter((crumb) => !known.has(keyOf(crumb))).map((crumb) => scrubbed(crumb, "error")),
    ...(activity ? [] : timeline.flatMap((entry) => timelineBreadcrumb(entry, scrub))),
  ];
  return byTime(trail).slice(-MOST_BREADCRUMBS);
}

const withLevel = (crumb: Breadcrumb, level: Breadcrumb["level"]): Breadcrumb => ({
  ...crumb,
  ...(level && { level }),
});

export const byTime = (crumbs: readonly Breadcrumb[]): readonly Breadcrumb[] =>
  crumbs.toSorted((one, other) => (one.timestamp ?? 0) - (other.timestamp ?? 0));

const hasFailed = ({ category, data }: ActivityBreadcrumb): boolean =>
  category === "failure" || category === "update.install" || (category === "runtime" && data.code !== "ok");

/** Every kind of breadcrumb is flat. */
const scrubTexts = (data: object, scrub: TextScrub): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(data).map(([name, value]) => [name, typeof value === "string" ? scrub(value) : value]),
  );

type TimelineEntry = NonNullable<FeedbackRequest["timeline"]>[number];

function timelineBreadcrumb(entry: TimelineEntry, scrub: TextScrub): readonly Breadcrumb[] {
  const { at, kind, ...data } = entry;
  const timestamp = at / 1000;
  if (kind === "failure")
    return [{ timestamp, category: "failure", level: "error", data: scrubTexts(data, scrub) }];
  if (entry.kind !== "view") return [];
  return [{ timestamp, category: "navigation", level: "info", data: { screen: scrub(entry.screen) } }];
}

// The Runtime's log

const LogLineSchema = z.looseObject({
  ts: z.iso.datetime({ offset: true }),
  level: z.enum(["debug", "info", "warn", "error", "fatal"]),
  msg: z.string(),
});

export async function runtimeLogBreadcrumbs(
  attachments: readonly Attachment[],
  scrub: TextScrub,
): Promise<readonly Breadcrumb[]> {
  const log = attachments.find(({ filename }) => filename === "runtime.log")?.data;
  const lines = typeof log === "string" ? log.split("\n") : [];
  const entries = lines.flatMap((line) => readLogLine(line) ?? []).slice(-MOST_BREADCRUMBS);
  return mapInPieces(entries, ({ ts, level, msg, ...data }) => {
    const shownLevel = level === "warn" ? "warning" : level;
    const timestamp = Date.parse(ts) / 1000;
    return scrubBreadcrumb(
      { category: "runtime.log", timestamp, level: shownLevel, message: msg, data },
      scrub,
    );
  });
}

function readLogLine(line: string): z.infer<typeof LogLineSchema> | undefined {
  try {
    return LogLineSchema.safeParse(JSON.parse(line)).data;
  } catch {
    return undefined;
  }
}

// The chat that the person reports from

const ChatEventSchema = z.object({
  at: z.number().min(0),
  type: SafeTokenSchema,
  payload: z.record(z.string(), z.unknown()),
});
type ChatEvent = z.infer<typeof ChatEventSchema>;

/** Tools may take and give whole documents. */
const SHOWN_LENGTH = 500;

const REQUEST_STATUS: ReadonlyMap<string, string> = new Map([
  ["tool_call", "started"],
  ["permission_request", "waiting"],
  ["tool_refused", "refused"],
]);
const UNASKED_MODES: readonly unknown[] = ["auto", "yolo"];

export async function chatEventBreadcrumbs(
  events: readonly unknown[],
  redact: TextScrub,
  engine: string | null,
): Promise<readonly Breadcrumb[]> {
  const calls = new Map<string, { readonly tool: string | null; readonly at: number }>();
  const token = (value: unknown) => safeToken(redact(safeToken(value) ?? ""));
  const excerpt = (name: "input" | "output", text: unknown) =>
    typeof text === "string" && { [name]: scrubbedStart(text, SHOWN_LENGTH, redact) };

  const requestData = ({ type, at, payload }: ChatEvent) => {
    const tool = token(payload.tool);
    if (type === "tool_call" && typeof payload.call_id === "string") calls.set(payload.call_id, { tool, at });
    // Of a command that was held back only this is told: who held it back, and under which mode.
    const { mode, origin } = payload;
    const isUnasked = UNASKED_MODES.includes(mode);
    if (type === "permission_request" && tool === "Bash" && (engine === "claude" || isUnasked))
      return {
        tool,
        ...(isUnasked && { mode }),
        ...((origin === "engine" || origin === "limit") && { origin }),
        ...(origin === "limit" && token(payload.limit_id) !== null && { limit_id: token(payload.limit_id) }),
      };
    return { tool, ...excerpt("input", payload.input_full ?? payload.input) };
  };

  const resultData = ({ at, payload }: ChatEvent) => {
    const call = calls.get(String(payload.call_id));
    return {
      tool: call?.tool ?? null,
      status: payload.is_error === true ? "error" : "ok",
      ...(call && { duration_ms: Math.max(0, at - call.at) }),
      ...excerpt("output", payload.output),
    };
  };

  const crumbs = await mapInPieces(events, (value): readonly Breadcrumb[] => {
    const event = ChatEventSchema.safeParse(value).data;
    if (!event) return [];
    const { at, type, payload } = event;
    const status = REQUEST_STATUS.get(type);
    const isError = type === "tool_refused" || (type === "tool_result" && payload.is_error === true);
    const data = {
      kind: type,
      ...(status && { status, ...requestData(event) }),
      ...(type === "tool_result" && resultData(event)),
    };
    return [{ timestamp: at / 1000, category: "chat", level: isError ? "error" : "info", data }];
  });
  return crumbs.flat();
}
