/*
 * Checks the pure steps from pages of history to the finished table: merging pages, heading them
 * with newer sessions, then filtering, grouping and sorting the chats. Most table tests share
 * `RECORDS` and change only the filters or a few sessions, so a change to that data shifts several
 * expectations at once.
 */
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { PERSONAL_GROUP_ID } from "@mivo/shared/runtime/protocol/tools/chats";
import { expect, it } from "vitest";
import {
  type ActivityFilters,
  type ActivityRecords,
  type ActivitySession,
  buildActivityTable,
  emptyActivityPages,
  mergeActivityPage,
  withNewSessions,
} from "./model";

const entry = (session_id: string) => ({ session_id }) as SessionListEntry;

it("reads each page of the history once, and ends where a cursor comes back", () => {
  const first = mergeActivityPage(emptyActivityPages, {
    sessions: [entry("d"), entry("c")],
    nextBefore: "c",
  });
  // The second page repeats "c", which is dropped by its id.
  const second = mergeActivityPage(first, { sessions: [entry("c"), entry("b")], nextBefore: "b" });
  expect(second.rows.map(({ session_id }) => session_id)).toEqual(["d", "c", "b"]);
  expect(second).toMatchObject({ nextBefore: "b", ended: false });
  // The cursor "c" was already used after the first page. Following it again would go round in
  // circles, so it ends the history just as null does.
  expect(mergeActivityPage(second, { sessions: [], nextBefore: "c" })).toMatchObject({
    nextBefore: null,
    ended: true,
  });
});

it("takes in the sessions that began after the history was read, and none of its further pages", () => {
  const at = (session_id: string, created_at: number) => ({ session_id, created_at }) as SessionListEntry;
  const listed = [at("old", 1), at("known", 5), at("new", 6), at("newest", 7)];
  const rowsOf = (pages: Partial<typeof emptyActivityPages>) =>
    withNewSessions({ ...emptyActivityPages, ...pages }, listed).map(({ session_id }) => session_id);
  // The newest row read began at 5, so 6 and 7 are put on top, the latest first. "old" began at 1
  // and is left to a further page.
  expect(rowsOf({ rows: [at("known", 5)] })).toEqual(["newest", "new", "known"]);
  // With no rows and no end, nothing can be told apart as newer, so nothing is taken in; once the
  // history has ended empty, all that is listed counts.
  expect(rowsOf({})).toEqual([]);
  expect(rowsOf({ ended: true })).toEqual(["newest", "new", "known", "old"]);
});

const session = (id: string, createdAt: number, more: Partial<ActivitySession> = {}): ActivitySession => ({
  id,
  parentId: null,
  state: "done",
  pending: false,
  createdAt,
  endedAt: null,
  lastEventAt: null,
  ...more,
});
const chat = (id: string, projectId: string | null, coworkerId = "ada", archived = false) => ({
  id,
  projectId,
  coworkerId,
  archived,
  title: `Über ${id}`,
});

/**
 * Three entries must never make a row: "helper" has a parent, "no chat" has no chat record, and
 * the project of "orphan" is not listed. "lost" has no session and gets its row through `gone`.
 */
const RECORDS: ActivityRecords = {
  sessions: [
    session("run", 60, { state: "running", pending: true }),
    session("old", 50),
    session("helper", 45, { parentId: "run" }),
    session("no chat", 44),
    session("plan", 40, { lastEventAt: 41 }),
    session("mine", 20, { state: "failed", lastError: "daemon restarted" }),
  ],
  chats: [
    chat("run", "shop"),
    chat("old", "site", "ada", true),
    chat("helper", "shop"),
    chat("plan", "site", "leo"),
    chat("mine", null),
    chat("lost", "shop"),
    chat("orphan", "nowhere"),
  ],
  projects: [
    { id: "shop", name: "Shop" },
    { id: "site", name: "Site" },
  ],
  coworkers: [
    { id: "ada", name: "Ada" },
    { id: "leo", name: "Leo" },
  ],
  scheduledIds: new Set(["plan"]),
  gone: ["lost", "orphan"],
  waiting: new Set(["plan", "mine"]),
};

const ALL: ActivityFilters = { query: "", projectId: null, coworkerId: null, state: null, locale: "en" };
const table = (filters: Partial<ActivityFilters> = {}, records = RECORDS) =>
  buildActivityTable(records, { ...ALL, ...filters }, "Personal");
const lines = (filters?: Partial<ActivityFilters>) =>
  table(filters).lines.map((line) => (line.kind === "group" ? `# ${line.label}` : line.id));

// Site stands at 50 through its archived chat "old", not at the 41 of "plan". Under `needsYou`,
// "run" is found by its pending session, while "plan" and "mine" are found by the waiting set,
// whatever their sessions do.
it.each<[name: string, filters: Partial<ActivityFilters>, lines: readonly string[]]>([
  ["everything", {}, ["# Shop", "run", "lost", "# Site", "plan", "# Personal", "mine"]],
  ["a title in any case", { query: " über PLAN " }, ["# Site", "plan"]],
  ["a project", { projectId: "site" }, ["# Site", "plan"]],
  ["the personal chats", { projectId: PERSONAL_GROUP_ID }, ["# Personal", "mine"]],
  ["a teammate", { coworkerId: "leo" }, ["# Site", "plan"]],
  [
    "what waits for the person",
    { state: "needsYou" },
    ["# Shop", "run", "# Site", "plan", "# Personal", "mine"],
  ],
  ["what a restart stopped", { state: "paused" }, ["# Personal", "mine"]],
  ["the archive", { state: "archived" }, ["# Site", "old"]],
])("lists %s", (_, filters, expected) => {
  expect(lines(filters)).toEqual(expected);
});

it("sorts a project by its latest work, also where that was put away", () => {
  // At 99 the archived "old" lifts Site above Shop, whose "run" stands at 60, though "old" itself
  // is not shown.
  const sessions = RECORDS.sessions.map((own) => (own.id === "old" ? { ...own, endedAt: 99 } : own));
  expect(table({}, { ...RECORDS, sessions }).lines[0]).toMatchObject({ kind: "group", id: "site" });
});

it("lists the chats of a project by their latest work, to the minute", () => {
  const working = (id: string, lastEventAt: number) => session(id, 0, { lastEventAt });
  // In whole minutes these are 2, 2 and 3. "mine" comes first, and "plan" and "run" tie, so they
  // keep the order they were given in although "run" is later.
  const sessions = [working("plan", 130_000), working("run", 170_000), working("mine", 180_000)];
  const chats = sessions.map(({ id }) => chat(id, "shop"));
  const sorted = table({}, { ...RECORDS, sessions, chats, gone: [] }).lines.map(({ id }) => id);
  expect(sorted).toEqual(["shop", "mine", "plan", "run"]);
});

it("offers every project with chats, and keeps what is chosen among the options", () => {
  const names = ({ projects }: ReturnType<typeof table>) => projects.map(({ name }) => name);
  // The options are gathered before the project filter applies, so choosing Site does not hide the
  // others.
  expect(names(table({ projectId: "site" }))).toEqual(["Shop", "Site", "Personal"]);
  // Only Site has an archived chat; Personal is added at the end because it is chosen.
  expect(names(table({ state: "archived", projectId: PERSONAL_GROUP_ID }))).toEqual(["Site", "Personal"]);
});

it("tells of a chat what is known of it", () => {
  const found = new Map(table().lines.map((line) => [line.id, line]));
  // The time is the latest of start 40, no end and last event 41.
  expect(found.get("plan")).toMatchObject({ at: 41, scheduled: true, coworker: "Leo", href: "#/chat/plan" });
  expect(found.get("lost")).toMatchObject({ badge: null, scheduled: false });
  expect(table({ state: "archived" }).lines[1]).toMatchObject({ badge: { state: "archived" } });
});
