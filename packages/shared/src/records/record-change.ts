import type { RecordConflict } from "../report/contract";
import type { Moment } from "../runtime/protocol/events";
import { structurallyEqual } from "../values/equality";
import { type Chat, ChatSchema } from "./chat";
import { DEFAULT_FIRST_RUN } from "./first-run";
import {
  CHAT_BINDING_FIELDS,
  isSettledMarkWrite,
  mergeChatBinding,
  mergeChatTitle,
  mergeOnboardingUsage,
  mergeRecordValue,
  type RecordFields,
  sameFields,
  THREAD_BINDING_FIELDS,
} from "./merge";
import { mergeReadMark, readMark } from "./read-mark";
import type { ConflictExit } from "./record-conflict";
import { DEFAULT_SETTINGS } from "./settings";
import type { Table } from "./tables";
import { mergeTaskValue } from "./task-schedules";
import { type Thread, ThreadSchema } from "./thread";
import { validateRecord } from "./validate";

// What a write wants of a record: the value to write first, and what to write after others changed it.

export type WriteOperation = RecordConflict["operation"];

export type Merged =
  | { readonly write: RecordFields }
  /** The stored value already says what the write wanted. */
  | { readonly settled: RecordFields }
  | { readonly exit: ConflictExit };

export interface RecordChange {
  /** The value to write on top of the one last known. */
  start(known: RecordFields | undefined): Merged;
  /** The value to write on top of what is stored now, or null where the record is gone. */
  merge(stored: RecordFields | null): Merged | Promise<Merged>;
  /** Whether a value that `merge` gave and that breaks its schema ends the write; otherwise the first one is written. */
  readonly needsValidMerge?: boolean;
  /** Whether the write moves a chat to another session or place, which is merged only once. */
  movesChat?(): boolean;
}

export interface SaveRequest {
  readonly collection: Table;
  readonly id: string;
  readonly value: RecordFields;
  /** The value that the writer started from. */
  readonly base: RecordFields | undefined;
  readonly operation: WriteOperation;
  /** The newest read mark wanted, which may have moved on since the write began. */
  readonly readPosition?: () => Moment;
  /** Whether the continuation that moves the chat between these sessions is complete. */
  readonly confirmMove: (base: Chat | undefined, from: string, to: string) => Promise<ConflictExit | null>;
}

export function saveChange(request: SaveRequest): RecordChange {
  if (request.collection === "chats") return saveChat(request);
  if (request.collection === "threads" && request.operation === "thread-read") return markThreadRead(request);
  let { base, value } = request;
  const mergeValue = request.collection === "trained_tasks" ? mergeTaskValue : mergeRecordValue;
  return {
    start(known) {
      if (known && base) value = mergeValue(base, value, known);
      if (known && request.collection === "first_run") value = mergeOnboardingUsage(value, known);
      base = known ?? base;
      return { write: value };
    },
    merge(stored) {
      if (!stored) return { write: value };
      // What a newer version wrote stays as it is.
      if (!validateRecord(request.collection, request.id, stored)) return { exit: "invalid-merge" };
      return { write: mergeValue(base, value, stored) };
    },
  };
}

function saveChat({ base: given, value, operation, readPosition, confirmMove }: SaveRequest): RecordChange {
  let base = given as Chat | undefined;
  let local = value as Chat;
  const movesChat = () => base !== undefined && !sameFields(local, base, CHAT_BINDING_FIELDS);

  /** The local chat on top of the other one, with the sessions and the place that were settled for both. */
  const mergeInto = (other: Chat, binding: Chat): Chat => ({
    ...(mergeRecordValue(base, local, other) as Chat),
    ...mergeChatTitle(base, local, other),
    // Only the Runtime adds to these.
    limit_resume_keys: other.limit_resume_keys ?? local.limit_resume_keys,
    ...(operation === "thread-read" && mergeReadMark(local, other)),
    ...Object.fromEntries(CHAT_BINDING_FIELDS.map((field) => [field, binding[field]])),
  });

  return {
    needsValidMerge: true,
    movesChat,
    start(knownFields) {
      const known = knownFields as Chat | undefined;
      if (known) {
        base ??= known;
        const binding = mergeChatBinding(base, local, known);
        if (!binding) return { exit: "binding-conflict" };
        local = mergeInto(known, binding);
        base = known;
      }
      return { write: local };
    },
    async merge(stored) {
      const server = ChatSchema.safeParse(stored).data;
      if (!server) return { exit: "invalid-chat" };
      if (readPosition) local = { ...local, ...mergeReadMark(local, readMark(readPosition())) };
      const binding = !base || movesChat() ? mergeChatBinding(base, local, server) : server;
      if (!binding) return { exit: "binding-conflict" };
      if (binding.active_session_id !== server.active_session_id) {
        const exit = await confirmMove(base, server.active_session_id, binding.active_session_id);
        if (exit) return { exit };
      }
      if (isSettledMarkWrite(operation, base, local, server)) return { settled: server };
      return { write: mergeInto(server, binding) };
    },
  };
}

function markThreadRead({ base: given, value, readPosition }: SaveRequest): RecordChange {
  let base = given as Thread | undefined;
  let local = value as Thread;
  return {
    start(known) {
      if (known && base) local = mergeRecordValue(base, local, known) as Thread;
      base = (known as Thread | undefined) ?? base;
      return { write: { ...local, ...(known && mergeReadMark(local, known)) } };
    },
    merge(stored) {
      if (!base) return { exit: "read-refused" };
      const server = ThreadSchema.safeParse(stored).data;
      if (!server) return { exit: "invalid-merge" };
      if (!sameFields(server, local, THREAD_BINDING_FIELDS)) return { exit: "binding-conflict" };
      const wanted = { ...local, ...(readPosition && mergeReadMark(local, readMark(readPosition()))) };
      const merged = { ...mergeRecordValue(base, wanted, server), ...mergeReadMark(wanted, server) };
      return structurallyEqual(merged, server) ? { settled: server } : { write: merged };
    },
  };
}

/** What a person has who has no such record yet. */
const INITIAL: { readonly [T in Table]?: RecordFields } = {
  settings: DEFAULT_SETTINGS,
  first_run: DEFAULT_FIRST_RUN,
};

/** Makes a change on the record as it stands, and makes it anew on what others have written meanwhile. */
export function valueChange(
  collection: Table,
  id: string,
  change: (value: RecordFields) => RecordFields,
): RecordChange {
  const apply = (value: RecordFields | undefined): Merged => {
    if (!value) return { exit: "read-refused" };
    const changed = change(value);
    return structurallyEqual(changed, value) ? { settled: value } : { write: changed };
  };
  return {
    needsValidMerge: true,
    start: (known) => apply(known ?? INITIAL[collection]),
    merge(stored) {
      if (!stored) return apply(INITIAL[collection]);
      const record = validateRecord(collection, id, stored);
      return record ? apply(record.value) : { exit: "invalid-merge" };
    },
  };
}
