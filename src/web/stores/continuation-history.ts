import {
  callRuntimeTool,
  type RuntimeCaller,
  type RuntimeCallPolicy,
  type RuntimeCallResult,
} from "@mivo/shared/runtime/calling/call";
import type { ToolArguments } from "@mivo/shared/runtime/calling/history-provenance";
import {
  type ContinuationSummary,
  ContinuationSummarySchema,
} from "@mivo/shared/runtime/protocol/continuation-status";
import { type SessionEvent, SessionEventSchema } from "@mivo/shared/runtime/protocol/events";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { utf8Length } from "@mivo/shared/values/utf8";
import { z } from "zod";

// A chat that moved from one session to the next has its history in parts. The Runtime sends them in pieces of a
// bounded size, each event with a digest by which it is known to be whole.

const PAGE_ENTRIES = 200;
const PAGE_BYTES = 262_144;
const FRAGMENT_BYTES = 16_384;

const CountSchema = z.int().min(0);
const PositiveSchema = z.int().min(1);
const CursorSchema = z.string().regex(/^[A-Za-z0-9_-]{1,2048}$/);

const SegmentSchema = z.strictObject({
  kind: z.literal("segment"),
  session_id: SessionIdSchema,
  through_seq: CountSchema,
  /** The event that carried the earlier work over; it is no part of the history. */
  opener_seq: PositiveSchema.nullable(),
  complete_from_start: z.boolean(),
});

const FragmentSchema = z.strictObject({
  kind: z.literal("event"),
  session_id: SessionIdSchema,
  seq: PositiveSchema,
  at: CountSchema,
  type: z.enum([
    "message_delivery",
    "user_message",
    "text",
    "tool_call",
    "tool_result",
    "file_change",
    "done",
    "error",
    "warning",
    "interrupted",
    "tool_refused",
    "permission_request",
    "permission_resolved",
    "question",
    "question_resolved",
    "message",
    "rate_limited",
    "resumed_fresh",
    "workspace_result",
    "continuation_changed",
  ]),
  /** Where this piece of the payload begins, in bytes. */
  payload_offset: CountSchema,
  /** The size of the whole payload. */
  payload_bytes: PositiveSchema,
  payload_sha256: z.string().regex(/^[0-9a-f]{64}$/),
  payload_json: z
    .string()
    .min(1)
    .refine((json) => utf8Length(json) <= FRAGMENT_BYTES),
});
type Fragment = z.infer<typeof FragmentSchema>;

/** `continuation_history` */
export const ContinuationHistoryPageSchema = z.strictObject({
  root_session_id: SessionIdSchema,
  entries: z
    .array(z.discriminatedUnion("kind", [SegmentSchema, ContinuationSummarySchema, FragmentSchema]))
    .max(PAGE_ENTRIES),
  next_cursor: CursorSchema.nullable(),
});
type Entry = z.infer<typeof ContinuationHistoryPageSchema>["entries"][number];

/** The part of a session that belongs to the chat. */
export type HistorySegment = z.infer<typeof SegmentSchema>;

/** The history of a chat over all its sessions. */
export interface ContinuationHistory {
  /** The chat's first session. */
  readonly root: string;
  readonly segments: readonly HistorySegment[];
  readonly operations: readonly ContinuationSummary[];
  readonly logs: ReadonlyMap<string, readonly SessionEvent[]>;
}

/** Asked before each page whether the history is still wanted and allowed. */
export type HistoryGate = () => boolean | Promise<boolean>;

const SOURCE_GONE = {
  ok: false,
  error: { code: "session_not_found", message: "The retained source is unavailable" },
} as const;

/** Reads the whole history that the session belongs to. Throws when the Runtime sends one that does not add up. */
export async function readContinuationHistory(
  tools: RuntimeCaller,
  sessionId: string,
  policy: RuntimeCallPolicy = {},
  gate: HistoryGate = () => true,
): Promise<RuntimeCallResult<ContinuationHistory>> {
  const assembly = assembleHistory();
  const seenCursors = new Set<string>();
  let root: string | undefined;
  let cursor: string | null = null;
  do {
    if (!(await gate())) return SOURCE_GONE;
    const args: ToolArguments = {
      session_id: sessionId,
      limit: PAGE_ENTRIES,
      max_bytes: PAGE_BYTES,
      ...(cursor && { cursor }),
    };
    const page: RuntimeCallResult<z.infer<typeof ContinuationHistoryPageSchema>> = await callRuntimeTool(
      tools,
      "continuation_history",
      args,
      ContinuationHistoryPageSchema,
      {},
      policy,
    );
    if (!page.ok) return page;
    root ??= page.data.root_session_id;
    if (root !== page.data.root_session_id) throw new Error("History root changed");
    for (const entry of page.data.entries) await assembly.add(entry);
    cursor = page.data.next_cursor;
    if (cursor !== null && seenCursors.has(cursor)) throw new Error("Repeated history cursor");
    if (cursor !== null) seenCursors.add(cursor);
  } while (cursor !== null);
  return { ok: true, data: { root, ...assembly.end() } };
}

/** Puts a history together from its entries. At most one event is held in pieces. */
function assembleHistory() {
  const segments = new Map<string, HistorySegment>();
  const operations: ContinuationSummary[] = [];
  const logs = new Map<string, SessionEvent[]>();
  let open: { readonly first: Fragment; readonly pieces: string[]; bytes: number } | null = null;

  async function addFragment(fragment: Fragment) {
    if (!open && fragment.payload_offset !== 0) throw new Error("Missing history fragment");
    open ??= { first: fragment, pieces: [], bytes: 0 };
    const { first, pieces } = open;
    if (!isSameEvent(first, fragment) || fragment.payload_offset !== open.bytes)
      throw new Error("Invalid history fragment");
    pieces.push(fragment.payload_json);
    open.bytes += utf8Length(fragment.payload_json);
    if (open.bytes > first.payload_bytes) throw new Error("History payload overflow");
    if (open.bytes < first.payload_bytes) return;
    open = null;
    const json = pieces.join("");
    if ((await sha256(json)) !== first.payload_sha256) throw new Error("History payload integrity failure");
    addEvent(first.session_id, eventOf(first, json));
  }

  function addEvent(sessionId: string, event: SessionEvent) {
    const segment = segments.get(sessionId);
    if (!segment || event.seq > segment.through_seq || event.seq === segment.opener_seq)
      throw new Error("Invalid history boundary");
    const log = logs.get(sessionId);
    if (log) log.push(event);
    else logs.set(sessionId, [event]);
  }

  return {
    async add(entry: Entry): Promise<void> {
      if (entry.kind === "event") return addFragment(entry);
      if (open) throw new Error("Incomplete history payload");
      if (entry.kind === "continuation") operations.push(entry);
      else if (segments.has(entry.session_id)) throw new Error("Duplicate history segment");
      else segments.set(entry.session_id, entry);
    },
    end(): Omit<ContinuationHistory, "root"> {
      if (open) throw new Error("Incomplete history payload");
      return { segments: [...segments.values()], operations, logs };
    },
  };
}

const isSameEvent = (a: Fragment, b: Fragment): boolean =>
  a.session_id === b.session_id &&
  a.seq === b.seq &&
  a.type === b.type &&
  a.at === b.at &&
  a.payload_sha256 === b.payload_sha256 &&
  a.payload_bytes === b.payload_bytes;

const eventOf = ({ seq, at, type }: Fragment, json: string): SessionEvent =>
  SessionEventSchema.parse({ seq, at, type, payload: JSON.parse(json) });

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** Reads a chat's history. A Runtime that has to prepare it first refuses once. */
export async function readLineageHistory(
  tools: RuntimeCaller,
  chatId: string,
  gate?: HistoryGate,
): Promise<RuntimeCallResult<ContinuationHistory>> {
  const first = await readContinuationHistory(tools, chatId, { continuationHistoryRestart: true }, gate);
  if (first.ok || first.error.code !== "invalid_state") return first;
  return readContinuationHistory(tools, chatId, {}, gate);
}

const ChatReadSchema = z.object({
  entries: z.array(z.unknown()),
  next_cursor: z.string().max(2048).nullable(),
});
const ReadMessageEntrySchema = z.object({
  kind: z.literal("message"),
  session_id: SessionIdSchema,
  seq: PositiveSchema,
  source: z.string(),
});

/** Whether a link's message is in the chat and may be read. */
export async function readChatPages(
  tools: RuntimeCaller,
  chatId: string,
  sessionId: string,
  seq: number,
): Promise<boolean> {
  const source = `#/chat/${sessionId}/at/${seq}`;
  const isTarget = (entry: unknown) => {
    const { data } = ReadMessageEntrySchema.safeParse(entry);
    return data?.session_id === sessionId && data.seq === seq && data.source === source;
  };
  const seenCursors = new Set<string>();
  let cursor: string | null = null;
  do {
    const args: ToolArguments = {
      chat_id: chatId,
      session_id: sessionId,
      seq,
      ...(cursor !== null && { cursor }),
    };
    const page: RuntimeCallResult<z.infer<typeof ChatReadSchema>> = await callRuntimeTool(
      tools,
      "chat_read",
      args,
      ChatReadSchema,
      {},
      { absentIsAnswer: true },
    );
    if (!page.ok) return false;
    if (page.data.entries.some(isTarget)) return true;
    cursor = page.data.next_cursor;
    if (cursor !== null && seenCursors.has(cursor)) return false;
    if (cursor !== null) seenCursors.add(cursor);
  } while (cursor !== null);
  return false;
}
