import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sameElements } from "@mivo/shared/values/equality";
import type {
  PermissionRecord,
  TranscriptItem,
  TranscriptModel,
  TranscriptTurn,
} from "../chat/transcript/model/model";
import { memoizeByObject } from "../stores/memo";
import type { WaitingSession } from "./approvals-of-chats";

// In which order a chat's own requests and those of its helpers are answered.

export const statusTime = ({ last_event_at, started_at }: SessionStatus): number =>
  last_event_at ?? started_at;

/** What a helper of a chat asks. */
export interface HelperPermission {
  readonly sessionId: string;
  readonly permission: PermissionRecord;
}

/** By chat: the first request of each helper that waits, with the number of those behind it. */
export function helperPermissionsByChat(
  waiting: readonly WaitingSession[],
): Readonly<Record<string, readonly HelperPermission[]>> {
  const byChat: Record<string, HelperPermission[]> = {};
  for (const { sessionId, requests, owner } of waiting) {
    const [first, ...others] = requests;
    if (!first || sessionId === owner.activeSessionId) continue;
    const permission = { ...first.permission, helper: true, waiting: others.length };
    byChat[owner.chatId] = [...(byChat[owner.chatId] ?? []), { sessionId, permission }];
  }
  return byChat;
}

export interface PermissionQueue {
  /** The chat's transcript, in which its own request shows only when it comes first. */
  readonly model: TranscriptModel;
  /** A helper's request that comes first. */
  readonly helper: HelperPermission | null;
  /** The other helpers that ask. */
  readonly later: readonly string[];
}

const firstOpenPermission = ({ turns }: TranscriptModel): PermissionRecord | undefined => {
  for (const { permissions } of turns) {
    const found = permissions.find(({ pending }) => pending);
    if (found) return found;
  }
  return undefined;
};

/** Whoever asked first is answered first, the chat's own session or a helper. */
export function mergeHelperPermissionQueue(
  model: TranscriptModel,
  sessionId: string,
  helpers: readonly HelperPermission[],
): PermissionQueue {
  const own = firstOpenPermission(model);
  const queue = [...(own ? [{ sessionId, permission: own }] : []), ...helpers].toSorted(
    (a, b) => a.permission.at - b.permission.at,
  );
  const [first, ...others] = queue;
  const behind = queue.reduce((sum, { permission }) => sum + 1 + permission.waiting, 0) - 1;
  const later = others.flatMap((each) => (each.permission === own ? [] : [each.sessionId]));
  if (!first || first.permission === own)
    return { model: withPermissionQueue(model, behind), helper: null, later };
  const helper = { ...first, permission: { ...first.permission, waiting: behind } };
  return { model: withPermissionQueue(model, null), helper, later };
}

/** The model with this many requests behind the one that is open; with null, nothing in it is open. */
export function withPermissionQueue(model: TranscriptModel, waiting: number | null): TranscriptModel {
  const turns = model.turns.map((turn) => {
    const isAsking = turn.permissions.some(({ pending }) => pending);
    return waiting === null || isAsking ? rewrittenTurns(turn)(waiting) : turn;
  });
  return turns.every((turn, index) => turn === model.turns[index]) ? model : { ...model, turns };
}

/** Each turn as it was shown last, so that it stays the same object while nothing in it changes. */
const rewrittenTurns = memoizeByObject((turn: TranscriptTurn) => {
  const known = new Map<number | null, TranscriptTurn>();
  return (waiting: number | null): TranscriptTurn => {
    const next = known.get(waiting) ?? rewriteTurn(turn, waiting);
    known.set(waiting, next);
    return next;
  };
});

function rewriteTurn(turn: TranscriptTurn, waiting: number | null): TranscriptTurn {
  const rewrite = (record: PermissionRecord): PermissionRecord => {
    if (!record.pending || record.waiting === waiting) return record;
    return waiting === null ? { ...record, pending: false } : { ...record, waiting };
  };
  const items = rewriteItems(turn.items, waiting, rewrite);
  const permissions = turn.permissions.map(rewrite);
  const isSame =
    items === turn.items && permissions.every((record, index) => record === turn.permissions[index]);
  return isSame ? turn : { ...turn, permissions, items };
}

function rewriteItems(
  items: readonly TranscriptItem[],
  waiting: number | null,
  rewrite: (record: PermissionRecord) => PermissionRecord,
): readonly TranscriptItem[] {
  const next = items.flatMap((item): readonly TranscriptItem[] => {
    if (item.type === "permission") {
      if (waiting === null && item.permission.pending) return [];
      const permission = rewrite(item.permission);
      return [permission === item.permission ? item : { ...item, permission }];
    }
    if (item.type === "step") {
      const permission = item.permission && rewrite(item.permission);
      return [permission === item.permission ? item : { ...item, permission }];
    }
    if (item.type !== "helper") return [item];
    const nested = rewriteItems(item.helper.items, waiting, rewrite);
    const ask = waiting === null ? null : item.helper.ask && rewrite(item.helper.ask);
    const isSame = nested === item.helper.items && ask === item.helper.ask;
    return [isSame ? item : { ...item, helper: { ...item.helper, items: nested, ask } }];
  });
  return sameElements(next, items) ? items : next;
}

/** Whether more than the request that is being answered waits for the person. */
export function somethingElseWaits({ helper, model }: PermissionQueue, requestId: string | null): boolean {
  const open = helper?.permission ?? firstOpenPermission(model);
  return open !== undefined && (open.requestId !== requestId || open.waiting > 0);
}
