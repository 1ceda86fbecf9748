/*
 * Gathers contexts, tags, error times and one breadcrumb trail for a report from the request, the
 * runtime's config, the application's log and the attachments. buildReportDiagnostics makes the
 * parts in turn, cutting lists and the config to byte budgets and hiding secrets and file paths on
 * the way. Whatever becomes a tag or the key of a harness has to pass safeToken too. No state
 * outlasts a call except the position in a shared regular expression, which redactPathText resets.
 */
import { setImmediate } from "node:timers/promises";
import { redactJsonText } from "@mivo/shared/redaction/json-redact";
import { headerEnd } from "@mivo/shared/redaction/value-end";
import type { FeedbackRequest, ReportSession } from "@mivo/shared/report/telemetry";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import type { Attachment, Breadcrumb } from "@sentry/core";
import { z } from "zod";
import type { TextScrub } from "../client/privacy";
import { newestWithin } from "../report-budget";
import { activityTrail, byTime, chatEventBreadcrumbs, runtimeLogBreadcrumbs, safeToken } from "./breadcrumbs";
import { tailBytes } from "./file-tail";
import type { ReportSources } from "./sources";

// The picture of the application's state that goes with a problem report.

const HARNESSES_BYTES = 20_000;
const SETTINGS_BYTES = 10_000;
const SESSIONS_BYTES = 30_000;
const CONFIG_BYTES = 15_000;
const RECENT_ERRORS = 5;

interface ReportDiagnostics {
  readonly contexts: Readonly<Record<string, Record<string, unknown>>>;
  readonly tags: Readonly<Record<string, string>>;
  readonly recentErrors: readonly string[];
  readonly breadcrumbs: readonly Breadcrumb[];
}

type DiagnosticSources = Pick<ReportSources, "redact" | "appLog" | "runtimeConfig">;

export async function buildReportDiagnostics(
  sources: DiagnosticSources,
  request: FeedbackRequest,
  contactEmail: string | undefined,
  attachments: readonly Attachment[],
): Promise<ReportDiagnostics> {
  const redact: TextScrub = (text) => sources.redact(text, contactEmail);
  const scrub: TextScrub = (text) => redactPathText(redact(text));
  // Goes through JSON text and back, so the result is a new plain value whose texts have been
  // scrubbed.
  const write = <Value>(value: Value): Value => JSON.parse(redactJsonText(value, scrub));
  const { chat, sessions = [], settings = {} } = request;

  // The main process gets to other work between the parts.
  const harnesses = fitToBudget(readHarnesses(request.harnesses ?? []), "first", HARNESSES_BYTES, write);
  await setImmediate();
  const shownSettings = fitToBudget(entriesOf(settings), "last", SETTINGS_BYTES, write);
  await setImmediate();
  const shownSessions = fitToBudget(sessions.map(sessionFacts), "first", SESSIONS_BYTES, write);
  await setImmediate();
  const config = await sources.runtimeConfig();
  // Paths are hidden before the cut, so the budget applies to the text that is sent, marks
  // included.
  const toml = config === null ? "No runtime.toml" : tailBytes(redactPathText(config), CONFIG_BYTES);
  await setImmediate();
  const { events = [], ...chatFacts } = chat ?? {};
  const chatCrumbs = await chatEventBreadcrumbs(events, redact, chat?.engine ?? null);
  const logCrumbs = await runtimeLogBreadcrumbs(attachments, redact);

  return {
    contexts: {
      harnesses: Object.assign({}, ...harnesses),
      settings: Object.assign({}, ...shownSettings),
      sessions: { count: sessions.length, sessions: shownSessions },
      runtime_config: { toml },
      ...(chat && { chat: write(chatFacts) }),
    },
    tags: chatTags(chat, scrub),
    recentErrors: recentErrors(await sources.appLog()),
    breadcrumbs: byTime([...logCrumbs, ...activityTrail(request, scrub), ...chatCrumbs]),
  };
}

/** The members from one end of a list that fit as JSON into that many bytes, each written once. */
export function fitToBudget<Member>(
  members: readonly Member[],
  end: "first" | "last",
  budget: number,
  write: (member: Member) => Member,
): readonly Member[] {
  if (end === "last") return newestWithin(members, budget, write);
  // newestWithin keeps the end of a list, so for the front the list is turned round, and back
  // again afterwards to restore its order.
  return newestWithin(members.toReversed(), budget, write).toReversed();
}

/**
 * One object for each setting, so the budget drops whole settings: a first one of 20,000
 * characters goes while small ones after it stay.
 */
const entriesOf = (record: Readonly<Record<string, unknown>>) =>
  Object.entries(record).map(([name, value]) => ({ [name]: value }));

/**
 * Fields not listed here are stripped, such as command_path. A missing field rejects the whole
 * entry, except added, which becomes null.
 */
const HarnessFactsSchema = z.object({
  installed: z.boolean().nullable(),
  version: z.string().nullable(),
  enabled: z.boolean(),
  added: z.boolean().nullable().default(null),
  logged_in: z.boolean().nullable(),
  health: z.string(),
  routing_reason: z.string(),
});

/** What the page knows of each AI app, by its id. */
const readHarnesses = (harnesses: readonly unknown[]) =>
  harnesses.flatMap((harness) => {
    const facts = HarnessFactsSchema.safeParse(harness).data;
    // The schema strips the id, so it is read from the raw entry. "my app" has a blank, is no
    // token and drops out.
    const id = facts && safeToken(Object(harness).id);
    return id ? [{ [id]: facts }] : [];
  });

const sessionFacts = ({ session_id, state, harness: engine, usage }: ReportSession) => ({
  session_id,
  state,
  engine,
  ...(usage && { usage }),
});

function chatTags(chat: FeedbackRequest["chat"], scrub: TextScrub): Record<string, string> {
  const facts = {
    session_id: SessionIdSchema.safeParse(chat?.session_id).data,
    mode: chat?.mode,
    engine: chat?.engine,
  };
  const tags: Record<string, string> = {};
  for (const [name, value] of Object.entries(facts)) {
    // Scrubbed first, checked after: a value with [redacted] in it is no token, so its tag is left
    // out rather than sent with the mark.
    const tag = value ? safeToken(scrub(value)) : null;
    if (tag !== null) tags[name] = tag;
  }
  return tags;
}

const LOG_LINE = /^(\S+) (info|warn|warning|error) (.*)$/;

/** When the application's last errors happened, not what they said. */
function recentErrors(appLog: string): readonly string[] {
  const errors = appLog.split("\n").flatMap((line) => {
    // A line of another form, such as the second line of a message, leaves the level undefined and
    // is passed over.
    const [, at = "", level, text = ""] = LOG_LINE.exec(line) ?? [];
    const timestamp = Date.parse(at) / 1000;
    const isError = level === "error" && !text.startsWith("renderer warning:");
    return isError && !Number.isNaN(timestamp) ? [JSON.stringify({ timestamp, level })] : [];
  });
  return errors.slice(-RECENT_ERRORS);
}

// Paths: file names tell about a person

const PATH_START = String.raw`[a-z]:[\\/]|\\\\|~[\\/]|(?<![\p{L}\p{M}\p{N}_.~>-])/(?!/)`;
/**
 * Has no g flag, since test would then start from where the last match ended, in another text. A
 * slash after a letter or digit starts no path, so either/or and 1/2 stay.
 */
const HAS_PATH = new RegExp(PATH_START, "iu");
const QUOTE_OR_PATH = new RegExp(`["']|(?:${PATH_START}).*`, "giu");

/** Hides a quoted text that holds a path, and elsewhere what follows the path's start up to the end of the line. */
export function redactPathText(text: string): string {
  let redacted = "";
  let copied = 0;
  const hide = (start: number, end: number, mark: string) => {
    redacted += text.slice(copied, start) + mark;
    copied = end;
  };
  /** Quotes without a closing one; there is none for those after them, either. */
  const unclosed = new Set<string>();
  QUOTE_OR_PATH.lastIndex = 0;
  for (let match = QUOTE_OR_PATH.exec(text); match; match = QUOTE_OR_PATH.exec(text)) {
    const { 0: piece, index } = match;
    if (piece !== '"' && piece !== "'") {
      hide(index, QUOTE_OR_PATH.lastIndex, "[redacted]");
      continue;
    }
    // Saves a search through the rest of the text for each further quote of that kind.
    if (unclosed.has(piece)) continue;
    const { end, closing } = headerEnd(text, index + 1, piece, 0);
    // A lone apostrophe, as in "it's in /tmp/x", is plain text: the scan goes on right after it
    // and still finds the path.
    if (closing === "") {
      unclosed.add(piece);
      continue;
    }
    // Within quotes a path may hold blanks, and the quote tells where it ends: open '/home/ana/x
    // y' failed becomes open '[redacted]' failed.
    if (HAS_PATH.test(text.slice(index, end))) hide(index, end, `${piece}[redacted]${piece}`);
    // Goes on behind the closing quote, hidden or not; otherwise that one would be taken for an
    // opening quote.
    QUOTE_OR_PATH.lastIndex = end;
  }
  return redacted + text.slice(copied);
}
