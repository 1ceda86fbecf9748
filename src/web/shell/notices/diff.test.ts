import { expect, it } from "vitest";
import type { NeedsYouBoard } from "../../needs-you/board";
import { newNotificationMemory, newNotifications } from "./diff";

interface Moment {
  readonly badge?: "working" | "done" | "stopped" | "paused" | null;
  readonly task?: "scheduled" | "manual";
  readonly helping?: "session" | "learning";
  readonly asks?: readonly (readonly [id: string, at: number, type?: "removal"])[];
}

const boardAt = ({ badge = null, task, helping, asks = [] }: Moment) =>
  ({
    approvals: asks.map(([requestId, at, type]) => ({
      requestId,
      at,
      type,
      sessionId: "s",
      agent: "Ana",
      chat: "Trip",
    })),
    coworkers: [{ id: "ana", name: "Ana" }],
    chats: [
      {
        id: "chat",
        title: "Trip",
        archived: false,
        coworkerId: "ana",
        task: task ?? null,
        badge: badge && { key: `status.${badge}` },
      },
    ],
    helpers: helping ? { chat: [{ kind: helping }] } : {},
  }) as unknown as NeedsYouBoard;

/** What is told while the moments follow one another; watching begins at 100. */
function toldOf(moments: readonly Moment[]): readonly string[] {
  const memory = newNotificationMemory(100);
  return moments.flatMap((moment) => newNotifications(memory, boardAt(moment)).map(({ kind }) => kind));
}

const run = (...badges: readonly Moment["badge"][]) =>
  badges.map((badge) => ({ badge, task: "scheduled" }) as const);

it.each<[name: string, moments: readonly Moment[], told: readonly string[]]>([
  ["a request, once", [{}, { asks: [["a", 100]] }, {}, { asks: [["a", 100]] }], ["approval"]],
  [
    "each time that a limit's removal is asked for",
    [{ asks: [["l", 100, "removal"]] }, {}, { asks: [["l", 200, "removal"]] }],
    ["approval", "approval"],
  ],
  ["nothing of what waited before", [{ asks: [["a", 99]] }], []],
  ["a stop", [{ badge: "working" }, { badge: "stopped" }, { badge: "stopped" }], ["stopped"]],
  ["nothing of a stop that it finds", [{ badge: "stopped" }], []],
  ["a stop of which the reason came later", [{ badge: "working" }, {}, { badge: "stopped" }], ["stopped"]],
  ["nothing of a pause", [{ badge: "working" }, {}, { badge: "paused" }], []],
  ["a scheduled result, once", run("working", "done", "working", "done"), ["result"]],
  [
    "a result when the last helper is done",
    [...run("working"), { badge: "done", task: "scheduled", helping: "session" }, ...run("done")],
    ["result"],
  ],
  [
    "each result of a task that the person runs",
    run("working", "done", "working", "done").map((moment) => ({ ...moment, task: "manual" })),
    ["result", "result"],
  ],
  [
    "no second result when the coworker has learned from the work",
    (["working", "done", "learning", "done"] as const).map((step) => ({
      task: "manual",
      ...(step === "learning" ? { badge: "done", helping: step } : { badge: step }),
    })),
    ["result"],
  ],
  ["nothing of an answer in a chat", [{ badge: "working" }, { badge: "done" }], []],
])("tells of %s", (_name, moments, told) => expect(toldOf(moments)).toEqual(told));
