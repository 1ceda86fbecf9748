import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { getFormatLocale } from "../i18n/region";
import { getTextLocale } from "../i18n/store";
import { navigate } from "../router/router";
import { EMPTY_LOG, mergeEvents } from "../stores/event-log";
import { describeSchedule } from "../tasks/describe-schedule";
import { arrangeChats, type ChatRow } from "./chat-tree";
import { createRequestReader } from "./open-requests";
import { type NeedsPreview, needsPreviewStore, type PreviewResult } from "./preview";
import { createFactsReader } from "./session-facts";

// The samples that show what waits without anything waiting.

const PROJECT = { id: "preview-website", name: "Website" };
const EDITED = ["index.html", "about.html", "style.css"].map((name) => `/garden/website/${name}`);

interface Sample {
  readonly coworker: { readonly id: string; readonly name: string };
  readonly title: string;
  readonly scheduled: boolean;
  readonly ask: { readonly tool: string; readonly input: object; readonly ago: number };
}

const SAMPLES: readonly Sample[] = [
  {
    coworker: { id: "preview-ada", name: "Ada" },
    title: "Refresh the landing page",
    scheduled: false,
    ask: { tool: "Edit", input: { files: EDITED }, ago: 120_000 },
  },
  {
    coworker: { id: "preview-leo", name: "Leo" },
    title: "Weekly status report",
    scheduled: true,
    ask: {
      tool: "Write",
      input: { file_path: "/garden/website/status.md", content: "# This week" },
      ago: 60_000,
    },
  },
];

function sampleChat({ coworker, title, scheduled }: Sample, id: string): ChatRow {
  return {
    id,
    threadId: null,
    activeSessionId: id,
    coworkerId: coworker.id,
    projectId: PROJECT.id,
    title,
    archived: false,
    place: null,
    pinnedAt: null,
    startedForTeammate: false,
    schedule: null,
    ranAt: null,
    unread: false,
    unreadSessionIds: [],
    badge: null,
    task: scheduled ? "scheduled" : null,
  };
}

function buildScene(now: number, isWaiting: boolean): NeedsPreview {
  const group_id = `grp_${newUuidV7(now)}`;
  const sessions = SAMPLES.map((sample) => {
    const id = `ses_${newUuidV7(now)}`;
    const at = now - sample.ask.ago;
    const request = {
      request_id: `req_${newUuidV7(at)}`,
      tool: sample.ask.tool,
      input: JSON.stringify(sample.ask.input),
      kind: null,
    };
    const events: readonly SessionEvent[] = isWaiting
      ? [{ type: "permission_request", seq: 1, at, payload: request }]
      : [];
    const status: SessionStatus = {
      session_id: id,
      state: "running",
      harness: "claude",
      mode: "auto",
      model: null,
      group_id,
      cwd: "/garden/website",
      isolation: "worktree",
      parent_session_id: null,
      depth: 0,
      turns: 1,
      started_at: at,
      last_event_at: at,
      pending_permission: isWaiting ? request : null,
    };
    return { id, sample, status, log: mergeEvents(EMPTY_LOG, events).log };
  });
  const byId = new Map(sessions.map((session) => [session.id, session]));
  const factsOf = createFactsReader({
    statusOf: (id) => byId.get(id)?.status,
    logOf: (id) => byId.get(id)?.log ?? EMPTY_LOG,
    requestsOf: createRequestReader({ decisionsOf: () => new Map(), projectOf: () => PROJECT.name }),
  });
  const scheduled = sessions.filter(({ sample }) => sample.scheduled);
  const chats = sessions.map(({ id, sample }) => sampleChat(sample, id));
  const projects = [PROJECT];
  const coworkers = SAMPLES.map(({ coworker }) => ({ ...coworker, projectIds: [PROJECT.id] }));
  const parentOf = () => null;
  return {
    board: {
      projects,
      shownProjects: projects,
      coworkers,
      parentOf,
      arrangement: arrangeChats({ projects, coworkers, chats, parentOf }),
      chats: new Map(chats.map((chat) => [chat.id, chat])),
      changedChats: [],
      busy: [...byId.keys()],
      factsOf,
      listedState: () => undefined,
      compiling: new Map(),
      unfinished: new Map(),
      proposals: {},
      limitProposals: [],
      notes: [],
      lateRuns: [],
      removals: [],
      todos: [],
    },
    results: isWaiting ? scheduled.map(({ id, sample }) => sampleResult(sample, id, now)) : [],
  };
}

const HOUR = 3_600_000;

function sampleResult({ coworker, title }: Sample, sessionId: string, now: number): PreviewResult {
  const monday = { weekday: "monday", hour: 9, minute: 0 } as const;
  return {
    sessionId,
    task: title,
    agent: coworker.name,
    project: PROJECT.name,
    at: now - HOUR,
    late: false,
    schedule: {
      cron: "0 9 * * 1",
      label: describeSchedule(monday, getTextLocale(), getFormatLocale()),
      paused: false,
      project_id: PROJECT.id,
      last_run_at: new Date(now - HOUR).toISOString(),
    },
    summary: "Three pages changed, and nothing is open.",
  };
}

export const NEEDS_PREVIEW_SCENES: Readonly<Record<string, (now: number) => NeedsPreview>> = {
  list: (now) => buildScene(now, true),
  empty: (now) => buildScene(now, false),
};

/** Shows a scene by its name; false where none has that name. */
export function applyNeedsPreview(name: string): boolean {
  if (!Object.hasOwn(NEEDS_PREVIEW_SCENES, name)) return false;
  needsPreviewStore.set(NEEDS_PREVIEW_SCENES[name]?.(Date.now()) ?? null);
  navigate("#/needs-you");
  return true;
}

export const clearNeedsPreview = (): void => needsPreviewStore.set(null);

declare global {
  interface Window {
    /** For whoever looks at the application's design. */
    applyNeedsPreview?: typeof applyNeedsPreview;
    clearNeedsPreview?: typeof clearNeedsPreview;
  }
}

export const installNeedsPreview = (): void =>
  void Object.assign(window, { applyNeedsPreview, clearNeedsPreview });
