/*
 * Turns three inputs into flat Sentry breadcrumbs: the request's activity or timeline, the lines
 * of the attachment runtime.log, and the events of a chat. Activity and log texts go through the
 * scrub function that the caller hands in, whereas a chat event is reduced to a few chosen facts.
 * Times end up in seconds, so millisecond times are divided by 1000. Tool calls are remembered
 * during one run only, so chat events must come oldest first for a result to find its call. Chat
 * and log trails come back unsorted; whoever joins them sorts with byTime.
 */
import { type ToldCommand, tellToolInput } from "@mivo/shared/redaction/told-command";
import type { ActivityBreadcrumb } from "@mivo/shared/report/activity";
import type { FeedbackRequest } from "@mivo/shared/report/telemetry";
import { isKnownTool } from "@mivo/shared/tools/classify";
import type { Attachment, Breadcrumb } from "@sentry/core";
import { z } from "zod";
import { scrubBreadcrumb, type TextScrub } from "../client/privacy";
import { mapInPieces } from "../pieces";
import { errorNames } from "./told-errors";

// What led up to a problem report: what the person did, what the chat did, what the Runtime logged.

const MOST_BREADCRUMBS = 100;

/**
 * A letter or digit first, then up to 127 more from a small set: no blank, slash, @ or bracket
 * fits. So a sentence, a path or a mark like [redacted] fails as a whole instead of being trimmed.
 */
const SafeTokenSchema = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/);
/** A value that names something and can hold nothing else, or null. */
export const safeToken = (value: unknown): string | null => SafeTokenSchema.safeParse(value).data ?? null;

/**
 * Takes activity as the main trail and adds only those breadcrumbs that it lacks. The timeline
 * stands in when activity is absent; an empty activity list still counts as present and keeps the
 * timeline out.
 */
export function activityTrail(request: FeedbackRequest, scrub: TextScrub): readonly Breadcrumb[] {
  const { activity, breadcrumbs = [], timeline = [] } = request;
  const scrubbed = ({ timestamp, category, data }: ActivityBreadcrumb, level: Breadcrumb["level"]) =>
    withLevel({ timestamp, category, data: scrubTexts(data, scrub) }, level);
  // Crumbs are compared before scrubbing and without their category. The key is JSON text, so the
  // same data with its fields in another order counts as different.
  const keyOf = ({ timestamp, data }: ActivityBreadcrumb) => JSON.stringify([timestamp, data]);
  const known = new Set(activity?.map(keyOf));
  const trail = [
    ...(activity?.map((crumb) => scrubbed(crumb, hasFailed(crumb) ? "error" : "info")) ?? []),
    ...breadcrumbs.filter((crumb) => !known.has(keyOf(crumb))).map((crumb) => scrubbed(crumb, "error")),
    ...(activity ? [] : timeline.flatMap((entry) => timelineBreadcrumb(entry, scrub))),
  ];
  // Sorts before it cuts, since the sources stand one after another in the list: of 130 crumbs the
  // 30 oldest go, wherever they came from.
  return byTime(trail).slice(-MOST_BREADCRUMBS);
}

const withLevel = (crumb: Breadcrumb, level: Breadcrumb["level"]): Breadcrumb => ({
  ...crumb,
  ...(level && { level }),
});

/**
 * A crumb without a time sorts as 0, to the front. The sort is stable and works on a copy, so
 * crumbs of the same time keep the order in which the caller joined them.
 */
export const byTime = (crumbs: readonly Breadcrumb[]): readonly Breadcrumb[] =>
  crumbs.toSorted((one, other) => (one.timestamp ?? 0) - (other.timestamp ?? 0));

/**
 * A runtime crumb fails on whatever is not "ok", a missing code included.
 */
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
  // Unreadable lines go before the cut, so they use up none of the hundred places. Scrubbing comes
  // after it and touches only what is kept.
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

const REQUEST_STATUS = {
  tool_call: "started",
  permission_request: "waiting",
  tool_refused: "refused",
} as const;
/**
 * Own keys only: a type such as "constructor" passes as a token, and the in operator would find it
 * on the prototype.
 */
const isRequest = (type: string): type is keyof typeof REQUEST_STATUS => Object.hasOwn(REQUEST_STATUS, type);
const UNASKED_MODES: readonly unknown[] = ["auto", "yolo"];

/** What a report tells of an event. Nothing that was said, written or run fits in here. */
interface ChatFacts {
  readonly kind: string;
  readonly status?: (typeof REQUEST_STATUS)[keyof typeof REQUEST_STATUS] | "ok" | "error";
  readonly tool?: string | null;
  readonly command?: ToldCommand;
  readonly input_length?: number;
  readonly mode?: string;
  readonly origin?: "engine" | "limit";
  readonly limit_id?: string;
  readonly duration_ms?: number;
  readonly exit_code?: number;
  readonly errors?: string;
  readonly output_length?: number;
}

export async function chatEventBreadcrumbs(
  events: readonly unknown[],
  redact: TextScrub,
  engine: string | null,
): Promise<readonly Breadcrumb[]> {
  // Filled by tool_call events and read by results. A call with an unknown tool is kept as well,
  // with null, so that its result still gets a duration.
  const calls = new Map<string, { readonly tool: string | null; readonly at: number }>();

  const requestFacts = ({ type, at, payload }: ChatEvent): Partial<ChatFacts> => {
    // Some apps have no names for their tools, but title a call with its command.
    const tool = typeof payload.tool === "string" && isKnownTool(payload.tool) ? payload.tool : null;
    if (type === "tool_call" && typeof payload.call_id === "string") calls.set(payload.call_id, { tool, at });
    // Of a command that was held back only this is told: who held it back, and under which mode.
    const { mode, origin } = payload;
    const isUnasked = UNASKED_MODES.includes(mode);
    // Returns early, so neither the command nor its length gets out. With the engine claude this
    // holds in any mode, with others only under auto or yolo.
    if (type === "permission_request" && tool === "Bash" && (engine === "claude" || isUnasked)) {
      // Checked twice: redaction may put a mark such as ‹secret› into the id, and that is no
      // token, so the id is left out.
      const limit_id = origin === "limit" ? safeToken(redact(safeToken(payload.limit_id) ?? "")) : null;
      return {
        tool,
        ...(isUnasked && { mode: String(mode) }),
        ...((origin === "engine" || origin === "limit") && { origin }),
        ...(limit_id !== null && { limit_id }),
      };
    }
    const input = payload.input_full ?? payload.input;
    if (typeof input !== "string") return { tool };
    const command = tool?.startsWith("mcp__") ? undefined : tellToolInput(input);
    return { tool, ...(command && { command }), input_length: input.length };
  };

  // A result whose call was not seen has tool null and no duration. A call at 0 and its result at
  // 2500 give 2500; a result dated before its call gives 0.
  const resultFacts = ({ at, payload }: ChatEvent): Partial<ChatFacts> => {
    const call = calls.get(String(payload.call_id));
    return {
      tool: call?.tool ?? null,
      status: payload.is_error === true ? "error" : "ok",
      ...(call && { duration_ms: Math.max(0, at - call.at) }),
      ...(typeof payload.output === "string" && outputFacts(payload.output)),
    };
  };

  const crumbs = await mapInPieces(events, (value): readonly Breadcrumb[] => {
    const event = ChatEventSchema.safeParse(value).data;
    if (!event) return [];
    const { at, type, payload } = event;
    const isError = type === "tool_refused" || (type === "tool_result" && payload.is_error === true);
    const data: ChatFacts = {
      kind: type,
      ...(isRequest(type) && { status: REQUEST_STATUS[type], ...requestFacts(event) }),
      ...(type === "tool_result" && resultFacts(event)),
    };
    return [{ timestamp: at / 1000, category: "chat", level: isError ? "error" : "info", data: { ...data } }];
  });
  return crumbs.flat();
}

/**
 * Matches "exit code 1", "exited with code: 127" and "exit_code=2", but no number of four digits.
 */
const EXIT_CODE = /\bexit(?:ed with)?[ _]?code\W{1,3}(\d{1,3})\b/i;
/** Both ends of an output: there stands how it began and how it ended. */
const SEARCHED_LENGTH = 10_000;

/** Of what a tool gave back only what went wrong is told, by the system's own names of errors. */
function outputFacts(output: string): Partial<ChatFacts> {
  // Of 25,000 characters the middle 5,000 are not searched. The line break keeps the two ends from
  // forming a word together.
  const ends =
    output.length > 2 * SEARCHED_LENGTH
      ? `${output.slice(0, SEARCHED_LENGTH)}\n${output.slice(-SEARCHED_LENGTH)}`
      : output;
  const exitCode = EXIT_CODE.exec(ends)?.[1];
  const errors = errorNames(ends);
  return {
    ...(exitCode !== undefined && { exit_code: Number(exitCode) }),
    ...(errors !== "" && { errors }),
    output_length: output.length,
  };
}
