import type { FeedbackRequest, ReportChat, ReportSession } from "@mivo/shared/report/telemetry";
import { fullToolInput } from "@mivo/shared/runtime/protocol/events";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { toolInputPaths } from "../../chat/tools/facts";
import { getHarnesses } from "../../stores/harnesses";
import { activeSessionOf, findChat, getSettings } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { anyAncestor } from "../../stores/session-parents";
import { getSessionStatuses, getSessions } from "../../stores/sessions";
import { reportTimeline } from "../timeline";

// What the page adds to a report. Nothing of it may be longer than a report can carry: it would not go at all.

export const REPORT_EVENT_LIMIT = 200;
const SESSION_LIMIT = 500;
const HARNESS_LIMIT = 64;
const PATH_LIMIT = 20;

type KnownSession = SessionListEntry | SessionStatus;
type SessionMap = ReadonlyMap<string, KnownSession>;

/** Every session that the page knows, with the newest that it knows of each. */
export const reportSessionMap = (): SessionMap =>
  new Map<string, KnownSession>([
    ...getSessions().map((entry) => [entry.session_id, entry] as const),
    ...getSessionStatuses(),
  ]);

/** All that work for one of the roots, however far down. */
export function descendantSessions(roots: Iterable<string>, sessions: SessionMap): readonly KnownSession[] {
  const isRoot = new Set(roots);
  const parentOf = (id: string) => sessions.get(id)?.parent_session_id ?? null;
  return [...sessions.values()].filter(({ session_id, parent_session_id: parent }) => {
    if (parent === null || isRoot.has(session_id)) return false;
    return anyAncestor(parent, (id) => isRoot.has(id), parentOf);
  });
}

const pendingPermission = (session: KnownSession) =>
  "pending_permission" in session ? session.pending_permission : null;

function waitingSummary(session: KnownSession): ReportSession["waiting"] {
  const request = pendingPermission(session);
  if (!request) return null;
  const { request_id, tool, kind, origin = null } = request;
  const paths = toolInputPaths(tool, fullToolInput(request)).slice(0, PATH_LIMIT);
  return {
    request_id,
    tool: tool.slice(0, 128),
    kind: kind?.slice(0, 64) ?? null,
    origin,
    paths: paths.map((path) => path.slice(0, 1024)),
  };
}

const usageOf = (session: KnownSession | undefined) =>
  session && "usage" in session && session.usage ? { usage: session.usage } : {};

const modelOf = (session: KnownSession | undefined) => session?.model?.slice(0, 128) ?? null;

function reportSession(session: KnownSession): ReportSession {
  const { session_id, parent_session_id, state, mode, harness } = session;
  const isolation = "isolation" in session ? session.isolation : null;
  return {
    session_id,
    parent_session_id,
    state,
    mode,
    isolation,
    harness,
    model: modelOf(session),
    waiting: waitingSummary(session),
    ...usageOf(session),
  };
}

/** The sessions of the chat with their helpers, then all others that wait for the person. */
export function collectReportSessions(chatId: string | null): readonly ReportSession[] {
  const sessions = reportSessionMap();
  const chat = chatId === null ? undefined : findChat(chatId)?.value;
  const own = chat ? [chat.active_session_id, ...chat.session_ids] : chatId === null ? [] : [chatId];
  const ofChat = new Set([
    ...own.flatMap((id) => sessions.get(id) ?? []),
    ...descendantSessions(own, sessions),
  ]);
  const waiting = [...sessions.values()].filter(
    (session) => !ofChat.has(session) && pendingPermission(session) !== null,
  );
  return [...ofChat, ...waiting].slice(0, SESSION_LIMIT).map(reportSession);
}

/** What a session is, without a word of what was said in it. */
export function chatSummary(sessionId: string): Omit<ReportChat, "events"> {
  const sessions = reportSessionMap();
  const session = sessions.get(sessionId);
  const helpers = descendantSessions([sessionId], sessions).slice(0, SESSION_LIMIT);
  return {
    session_id: sessionId,
    state: session?.state ?? null,
    mode: session?.mode ?? null,
    engine: session?.harness ?? null,
    model: modelOf(session),
    helpers: helpers.map(({ session_id, state }) => ({ session_id, state })),
    ...usageOf(session),
  };
}

function chatSnapshot(chatId: string): ReportChat {
  const sessionId = activeSessionOf(chatId);
  return { ...chatSummary(sessionId), events: [...getSessionEvents(sessionId).slice(-REPORT_EVENT_LIMIT)] };
}

export type DiagnosticSnapshot = Pick<
  FeedbackRequest,
  "chat" | "harnesses" | "settings" | "sessions" | "timeline"
>;

/** Where things stand in the page, with the last that happened in the given chat. */
export function diagnosticSnapshot(chatId: string | null): DiagnosticSnapshot {
  const { organization_id: _organization, user_id: _user, ...settings } = getSettings();
  return {
    ...(chatId !== null && { chat: chatSnapshot(chatId) }),
    harnesses: getHarnesses().slice(0, HARNESS_LIMIT),
    settings,
    sessions: [...collectReportSessions(chatId)],
    timeline: [...reportTimeline()],
  };
}
