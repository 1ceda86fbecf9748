import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { ReadMessage, SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { ProjectCandidate } from "@mivo/shared/runtime/protocol/tools/folders";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { type Backoff, createBackoff } from "@mivo/shared/values/backoff";
import { featureOff } from "../device/bridge";
import { addPendingInteractions, hasPendingInteraction } from "../stores/session-messages";
import {
  copiedSessionEvents,
  keepCopiedEvents,
  keepCopiedMessages,
  readSavedMessage,
} from "./copied-sessions";

// What the Runtime is asked about sessions.

export const sessionStatus = (tools: RuntimeCaller, sessionId: string) =>
  tools.call(sessionTools.status, { session_id: sessionId });

export const listSessionStatuses = (tools: RuntimeCaller, signal?: AbortSignal) =>
  tools.call(sessionTools.list_session_statuses, {}, signal && { signal });

/** Has the AI app behind a session start before the next message comes. */
export const resumeWarm = (tools: RuntimeCaller, sessionId: string) =>
  tools.call(sessionTools.resume, { session_id: sessionId, warm: true });

export interface SessionPage {
  readonly sessions: readonly SessionListEntry[];
  /** Where the next, older page begins; null after the last one. */
  readonly nextBefore: string | null;
}

/** The newest sessions, or those before `before`. A Runtime elsewhere lists none. */
export async function listRuntimeSessions(
  tools: RuntimeCaller,
  part: { readonly before?: string; readonly limit?: number } = {},
): Promise<RuntimeCallResult<SessionPage>> {
  if (featureOff("localHost")) return { ok: true, data: { sessions: [], nextBefore: null } };
  const answer = await tools.call(sessionTools.runtime_admin.sessions, { state: "all", ...part });
  if (!answer.ok) return answer;
  const { sessions, next_before } = answer.data;
  return { ok: true, data: { sessions, nextBefore: next_before } };
}

export async function listAllRuntimeSessions(
  tools: RuntimeCaller,
): Promise<RuntimeCallResult<readonly SessionListEntry[]>> {
  const sessions: SessionListEntry[] = [];
  const asked = new Set<string>();
  let before: string | undefined;
  while (true) {
    const page = await listRuntimeSessions(tools, before === undefined ? {} : { before });
    if (!page.ok) return page;
    sessions.push(...page.data.sessions);
    const next = page.data.nextBefore;
    if (next === null || asked.has(next)) return { ok: true, data: sessions };
    asked.add(next);
    before = next;
  }
}

const CANDIDATES_TIMEOUT_MS = 120_000;

/** The folders in which earlier sessions ran. Finding them can take a while. */
export async function listProjectCandidates(
  tools: RuntimeCaller,
  signal?: AbortSignal,
): Promise<RuntimeCallResult<readonly ProjectCandidate[]>> {
  if (featureOff("localHost")) return { ok: true, data: [] };
  const options = { timeout: CANDIDATES_TIMEOUT_MS, ...(signal && { signal }) };
  const answer = await tools.call(folderTools.runtime_admin.project_candidates, {}, options);
  return answer.ok ? { ok: true, data: answer.data.candidates } : answer;
}

/** The folders in a folder; null lists the top level. */
export const listFolders = (tools: RuntimeCaller, path: string | null, canDispatch?: () => boolean) =>
  tools.call(folderTools.folders_list, path === null ? {} : { path }, canDispatch && { canDispatch });

/** All events of a session, or those after `sinceSeq`. What this computer keeps of them is not read again. */
export async function readSessionEvents(
  tools: RuntimeCaller,
  sessionId: string,
  sinceSeq?: number,
): Promise<RuntimeCallResult<readonly SessionEvent[]>> {
  const events: SessionEvent[] = [];
  if (sinceSeq === undefined) {
    const copied = await copiedSessionEvents(sessionId);
    if (copied.every(({ seq }, index) => seq === index + 1)) events.push(...copied);
  }
  let since = sinceSeq ?? events.at(-1)?.seq ?? 0;
  while (true) {
    const args = { session_id: sessionId, since_seq: since, wait_s: 0 };
    const page = await tools.call(sessionTools.events, args);
    if (!page.ok) return page;
    events.push(...page.data.events);
    if (page.data.events.length > 0) keepCopiedEvents(sessionId, page.data.events);
    // A page may hold nothing that this version understands; the number tells whether more follows.
    if (page.data.next_seq <= since) return { ok: true, data: events };
    since = page.data.next_seq;
  }
}

const READERS = 6;

/** Reads the events of the failed sessions, which tell why they failed, and hands them over in the sessions' order. */
export async function reloadFailedSessions(
  tools: RuntimeCaller,
  sessions: readonly Pick<SessionListEntry, "session_id" | "state">[],
  isCurrent: () => boolean,
  onEvent: (sessionId: string, event: SessionEvent) => void,
): Promise<void> {
  const ids = sessions.filter(({ state }) => state === "failed").map(({ session_id }) => session_id);
  const read = new Map<string, readonly SessionEvent[]>();
  const queue = ids.values();
  const readNext = async () => {
    for (const id of queue) {
      if (!isCurrent()) return;
      const answer = await readSessionEvents(tools, id);
      if (answer.ok) read.set(id, answer.data);
    }
  };
  await Promise.all(Array.from({ length: READERS }, readNext));
  if (!isCurrent()) return;
  for (const id of ids) for (const event of read.get(id) ?? []) onEvent(id, event);
}

const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 60_000;

const beingRead = new Set<string>();
/** The messages that could not be read through a caller, and when each may be asked for again. */
const retries = new WeakMap<RuntimeCaller, Map<string, { at: number; readonly backoff: Backoff }>>();

/** Reads the messages between sessions that the page does not hold yet. One that fails is left alone for a while. */
export async function readMessagesToCopy(tools: RuntimeCaller, messageIds: Iterable<string>): Promise<void> {
  const ownRetries = retries.get(tools) ?? new Map();
  retries.set(tools, ownRetries);
  const found: ReadMessage[] = [];
  try {
    for (const id of messageIds) {
      const retry = ownRetries.get(id);
      if (hasPendingInteraction(id) || beingRead.has(id) || (retry && retry.at > Date.now())) continue;
      beingRead.add(id);
      try {
        const message = (await readSavedMessage(id)) ?? (await readMessage(tools, id));
        if (message) {
          ownRetries.delete(id);
          found.push(message);
        } else {
          const backoff = retry?.backoff ?? createBackoff(FIRST_RETRY_MS, LAST_RETRY_MS);
          ownRetries.set(id, { at: Date.now() + backoff.next(), backoff });
        }
      } finally {
        beingRead.delete(id);
      }
    }
  } finally {
    addPendingInteractions(found);
  }
}

async function readMessage(tools: RuntimeCaller, id: string): Promise<ReadMessage | null> {
  const answer = await tools.call(sessionTools.read_message, { message_id: id });
  if (!answer.ok) return null;
  keepCopiedMessages([answer.data]);
  return answer.data;
}

/** The words of a message between sessions. */
export function groupMessageText({ subject, body }: Pick<ReadMessage, "subject" | "body">): string {
  if (typeof body === "string") return body || subject;
  return body === null ? subject : JSON.stringify(body);
}
