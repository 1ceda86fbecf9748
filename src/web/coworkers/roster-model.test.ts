/*
 * Tests the roster from raw records to filtered rows, with small hand-made data cast to the
 * model's types. One test builds five coworkers at once, so that order, task summaries and
 * projects are checked together. The others feed sessionActivity with different mixes of list
 * entry and status, and try the filters on both sides of the size limit.
 */
import { expect, it } from "vitest";
import {
  buildRosterRows,
  filterRosterRows,
  type RosterData,
  type RosterRow,
  type SessionActivity,
  sessionActivity,
} from "./roster-model";

const named = (id: string, more: object = {}) => ({ id, value: { name: id, ...more } });
const chat = (id: string, coworker_id: string, more: object = {}) => ({
  id,
  value: { coworker_id, project_id: null, archived: false, session_ids: [id], training: null, ...more },
});
const task = (id: string, coworker_id: string, ...schedules: object[]) => ({
  id,
  value: { coworker_id, schedules },
});

it("tells who works where and knows what, whoever worked last first", () => {
  const data = {
    coworkers: ["Zoe", "Åse", "Ola", "Ada", "Bo"].map((name) => named(name)),
    projects: [named("Shop", { lead_coworker_id: "Zoe" }), named("Site"), named("Plans")],
    chats: [
      chat("old", "Ada", { project_id: "Site", archived: true }),
      chat("run", "Bo", { project_id: "Plans", session_ids: ["run", "next"] }),
      chat("lesson", "Ola", { training: "teach" }),
    ],
    tasks: [
      task("1", "Ada", { paused: true, project_id: "Shop" }),
      task("2", "Bo", { paused: true, project_id: null }, { paused: false, project_id: "Site" }),
      // That project was put away.
      task("3", "Bo", { paused: false, project_id: "Attic" }),
    ],
  } as unknown as RosterData;
  // Only `next`, the second session of Bo's chat, is at work, so looking at the chat's own id
  // would not be enough. Other sessions are idle since 5.
  const activities: Record<string, SessionActivity> = { next: { working: true, at: 7 } };
  // The 100 is the present moment: Bo gets it instead of the session's own 7, because Bo is
  // working. The Norwegian locale puts Åse after Zoe.
  const rows = buildRosterRows(data, (id) => activities[id] ?? { working: false, at: 5 }, 100, "nb-NO");
  expect(rows).toEqual([
    {
      id: "Bo",
      name: "Bo",
      working: true,
      scheduled: true,
      lastActive: 100,
      tasks: { kind: "scheduled", count: 2, scheduled: 1 },
      projects: ["Site", "Plans"].map((name) => ({ id: name, name })),
    },
    {
      id: "Ada",
      name: "Ada",
      working: false,
      scheduled: false,
      lastActive: 5,
      tasks: { kind: "tasks", count: 1 },
      // An archived chat no longer ties anybody to its project.
      projects: [{ id: "Shop", name: "Shop" }],
    },
    ...["Ola", "Zoe", "Åse"].map((name) => expect.objectContaining({ name, lastActive: null })),
  ]);
  // Zoe has neither chats nor tasks, and is tied to Shop by leading it.
  expect(rows[3]?.projects).toEqual([{ id: "Shop", name: "Shop" }]);
});

/**
 * The first twelve hex digits hold the time, as in a version 7 UUID. Here they make 5, the `at`
 * expected where nothing but the id is known.
 */
const SESSION = "ses_00000000-0005-7000-8000-000000000000";
const running = { state: "running", last_event_at: 9, pending_permission: null, pending_question: null };

it.each([
  ["known by its id alone", undefined, undefined, { working: false, at: 5 }],
  ["listed only", { state: "running", created_at: 6, ended_at: null }, undefined, { working: true, at: 6 }],
  ["at work", { state: "done", created_at: 6, ended_at: 8 }, running, { working: true, at: 9 }],
  ["waiting for a yes", undefined, { ...running, pending_permission: {} }, { working: false, at: 9 }],
])("reads the activity of a session that is %s", (_, session, status, activity) => {
  expect(sessionActivity(SESSION, session as never, status as never)).toEqual(activity);
});

it("filters only where there are many", () => {
  // Seven rows are just enough for the filters to apply. The first three are working, and none is
  // scheduled.
  const rows = ["Ada", "Ina", "Ivar", "Bo", "Ola", "Per", "Kari"].map(
    (name, index) =>
      ({
        id: name,
        name,
        working: index < 3,
        scheduled: false,
        projects: [{ id: `p${index}` }],
      }) as unknown as RosterRow,
  );
  // The query " I" is trimmed and lowercased to "i". Kari contains it too, but is not working and
  // so stays out.
  const names = (list: readonly RosterRow[], filter: object) =>
    filterRosterRows(list, { query: " I", show: "working", projectId: null, ...filter }, "en").map(
      ({ name }) => name,
    );
  expect(names(rows, {})).toEqual(["Ina", "Ivar"]);
  expect(names(rows, { projectId: "p2" })).toEqual(["Ivar"]);
  expect(names(rows, { show: "scheduled" })).toEqual([]);
  // Six rows are below the limit, so they come back whole although none is scheduled.
  expect(names(rows.slice(1), { show: "scheduled" })).toHaveLength(6);
});
