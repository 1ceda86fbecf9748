import type { NeedsYouBoard } from "../../needs-you/board";
import { type NOTIFICATION_TITLE_KEYS, shouldNotify } from "../../needs-you/notification-rules";

// What a person is told of while they do something else: each thing once, and nothing that was there before.

/** What was seen before; each look adds to it. */
interface NotificationMemory {
  readonly startedAt: number;
  /** What was asked, each as `askMark` tells it from the others. */
  readonly approvals: Set<string>;
  /** Whether each chat had stopped before it was finished, and whether its task was done. */
  readonly stopped: Map<string, boolean>;
  readonly finished: Map<string, boolean>;
}

export interface NotificationItem {
  readonly kind: keyof typeof NOTIFICATION_TITLE_KEYS;
  readonly sessionId: string;
  /** The coworker's name. */
  readonly agent: string;
  /** The chat's title. */
  readonly chat: string;
}

export const newNotificationMemory = (startedAt: number): NotificationMemory => ({
  startedAt,
  approvals: new Set(),
  stopped: new Map(),
  finished: new Map(),
});

/** A coworker may ask again to have the same limit removed. */
const askMark = ({ type, requestId, at }: NeedsYouBoard["approvals"][number]): string =>
  type === "removal" ? `${requestId} ${at}` : requestId;

/** What is new since the last look. */
export function newNotifications(
  { startedAt, approvals: seen, stopped, finished }: NotificationMemory,
  {
    approvals,
    chats,
    coworkers,
    helpers,
  }: Pick<NeedsYouBoard, "approvals" | "chats" | "coworkers" | "helpers">,
): readonly NotificationItem[] {
  const raise: NotificationItem[] = [];
  for (const approval of approvals) {
    const mark = askMark(approval);
    if (seen.has(mark)) continue;
    seen.add(mark);
    const { sessionId, agent, chat, at: askedAt } = approval;
    const request = { askedAt, observingFrom: startedAt, eligible: true };
    if (shouldNotify({ kind: "approval", ...request }))
      raise.push({ kind: "approval", sessionId, agent, chat });
  }

  const names = new Map(coworkers.map(({ id, name }) => [id, name]));
  for (const { id, title, archived, coworkerId, task, badge } of chats) {
    const agent = names.get(coworkerId);
    // A chat without a badge is not at work, or why it failed is still being found out.
    if (archived || agent === undefined || badge === null) continue;
    const item = { sessionId: id, agent, chat: title };
    const hasStopped = badge.key === "status.stopped";
    if (shouldNotify({ kind: "stopped", previouslyStopped: stopped.get(id), stopped: hasStopped }))
      raise.push({ kind: "stopped", ...item });
    stopped.set(id, hasStopped);

    const previouslyDone = finished.get(id);
    if (task === null || (task === "scheduled" && previouslyDone)) continue;
    // What the coworker learns from the work comes after it.
    const isHelped = helpers[id]?.some(({ kind }) => kind !== "learning");
    const isDone = badge.key === "status.done" && !isHelped;
    if (shouldNotify({ kind: "result", scheduled: true, previouslyDone, state: isDone ? "done" : "running" }))
      raise.push({ kind: "result", ...item });
    finished.set(id, isDone);
  }
  return raise;
}
