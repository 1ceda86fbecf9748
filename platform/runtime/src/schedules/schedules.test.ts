/*
 * Tests schedules from end to end: a daemon runs in a temporary folder, scripted apps play the
 * coworkers, and the tests move the clock and ask for a look with `runDue`. What came of it is
 * read back from the records and the chats. The tests share the daemon, the folder, the clock and
 * the records, so they run in order, and tasks learned in one stay scheduled in those behind it. A
 * restart replaces `daemon` and `call` but keeps the folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Chat, ChatSchema } from "@mivo/shared/records/chat";
import { LimitPolicySchema } from "@mivo/shared/records/hard-limit";
import { pauseProjectSchedule, resumeProjectSchedule } from "@mivo/shared/records/task-schedules";
import { type TrainedTask, TrainedTaskSchema } from "@mivo/shared/records/trained-task";
import { UserTaskSchema } from "@mivo/shared/records/user-task";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { requestKey, resultKey, type StateRequestKind } from "@mivo/shared/runtime/state-requests";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder, type TestClient } from "../daemon/testing";
import { installScriptedApps } from "../harness/testing";

// A scripted coworker learns tasks, and the clock is moved.

const MINUTE = 60_000;
const owner = { organization_id: "o", user_id: "u" };
/**
 * Holds the same organization and user as `owner`, so chats started with it belong to the account
 * whose schedules run.
 */
const app_scope = '["o","u","local"]';

let home: string;
let environment: Record<string, string>;
let daemon: Daemon;
let call: TestClient["call"];
/**
 * The daemon reads this through a function, so assigning it moves the clock of a daemon that is
 * already running.
 */
let now: number;

/**
 * Also serves to start again after `daemon.stop()`. The directory is the same, so records are
 * still there, but the client is new and the account is named again.
 */
async function start(): Promise<void> {
  const started = await startDaemon({ directory: join(home, "runtime"), environment, now: () => now });
  if (!started) throw new Error("The folder has a daemon");
  daemon = started;
  ({ call } = await connectClient(daemon));
  await call("schedule_account", { account: owner });
}
beforeAll(async () => {
  // The temporary folder may lie behind a link, as on macOS; the real path lets folders in records
  // be compared with those built from `home`.
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-schedules-")));
  environment = await installScriptedApps(home);
  // A Monday, half an hour before the first schedule is due. It is built from local parts, so the
  // expected hours hold in whatever zone the computer is in.
  now = new Date(2027, 0, 4, 8, 30).getTime();
  await start();
  daemon.context.workFolders.choose(home);
});
afterAll(async () => {
  await daemon.stop();
  await removeFolder(home);
});

/**
 * Parsing on the way out makes a test fail when a stored record does not fit its schema.
 */
const records = <Value>(collection: string, schema: { parse(value: unknown): Value }) =>
  daemon.context.records
    .list(collection, { limit: 500 })
    .map(({ id, value }) => ({ id, value: schema.parse(value) }));
const tasks = () => records<TrainedTask>("trained_tasks", TrainedTaskSchema);
/**
 * Looks the task up anew at each call, since runs and requests change the record; a value kept
 * from before may be out of date.
 */
const taskBy = (skill: string) => {
  const task = tasks().find(({ value }) => value.skill === skill);
  if (!task) throw new Error(`There is no task ${skill}`);
  return task;
};
/**
 * A run is a chat that bears the id of its task. Counting by task keeps out the runs of tasks from
 * earlier tests.
 */
const runsOf = (skill: string) => {
  const { id } = taskBy(skill);
  return records<Chat>("chats", ChatSchema).filter(({ value }) => value.trained_task_id === id);
};
/**
 * `value` is spread last, so a full record that is written back keeps its own version and owner.
 */
const put = (collection: string, id: string, value: object) =>
  daemon.context.records.put(collection, id, { version: 1, ...owner, ...value });

async function textsIn(session_id: string): Promise<string> {
  const { events } = (await call("events", { session_id })) as { events: SessionEvent[] };
  return events.map((event) => (event.type === "text" ? event.payload.text : "")).join("\n");
}

/** A chat in which a coworker has played these lines. */
async function chatWith(coworker_id: string, project_id: string | null, message: string): Promise<string> {
  // Without a project the chat works in the `notes` folder, which then becomes the folder of a
  // schedule it sets.
  const answer = await call("spawn", {
    cwd: join(home, project_id ?? "notes"),
    harness: "claude",
    app_scope,
    first_delivery: { coworker_id, project_id, thread_id: null, message, title: "Chat" },
  });
  const id = String(answer.session_id);
  // Returns after the first turn has ended, so a caller can look at once for the tasks that the
  // lines were to save.
  await vi.waitFor(async () =>
    expect(await call("status", { session_id: id })).toMatchObject({ state: "done", turns: 1 }),
  );
  return id;
}

// Puts back what an earlier test may have changed or removed, such as the `notes` folder. Folders
// that are still there are left as they are.
beforeEach(() => {
  for (const [id, name] of [
    ["ada", "Ada"],
    ["bo", "Bo"],
  ])
    put("coworkers", id ?? "", { name, engine: "claude", model: null });
  for (const id of ["shop", "notes"]) mkdirSync(join(home, id), { recursive: true });
  put("projects", "shop", { name: "Shop", folder: join(home, "shop"), group_id: null });
});

it("runs a task that a coworker learned, once for each time, over a restart and a long sleep", async () => {
  const chat = await chatWith("ada", "shop", "learn Morning greeting at 0 9 * * mon-fri: say Good morning");
  expect(await textsIn(chat)).toContain("do it by myself");
  // The chat itself also records which task was saved in it.
  const [saved] = (
    await call("records_get", { collection: "chats", id: chat }).then(({ value }) => ChatSchema.parse(value))
  ).saved_tasks;
  expect(saved).toMatchObject({ task_id: taskBy("morning-greeting").id, session_id: chat });

  const look = () => daemon.context.schedules.runDue();
  // It is still 08:30, so a task just learned must not run for a time before it existed.
  await look();
  expect(runsOf("morning-greeting")).toEqual([]);
  now = new Date(2027, 0, 4, 9, 0, 5).getTime();
  // Two looks at the same moment, and one more after them, must together begin a single run.
  await Promise.all([look(), look()]);
  await look();
  const [run, ...others] = runsOf("morning-greeting");
  expect(others).toEqual([]);
  expect(run?.value).toMatchObject({
    title: "Morning greeting",
    project_id: "shop",
    coworker_id: "ada",
    ran_late: false,
    ...owner,
  });
  // The run records the time it was due, 09:00:00, and not 09:00:05, when the look came. Five
  // seconds do not make it late.
  expect(Date.parse(run?.value.scheduled_for ?? "")).toBe(new Date(2027, 0, 4, 9).getTime());
  await vi.waitFor(async () => expect(await textsIn(run?.id ?? "")).toContain("Good morning"));
  const thread = daemon.context.records.get("threads", run?.value.thread_id ?? "")?.value;
  expect(thread).toMatchObject({ project_id: "shop", lead_coworker_id: "ada", title: "Morning greeting" });

  // After the restart, that 09:00 has been run can be known just from what was stored in the
  // folder.
  await daemon.stop();
  await start();
  await look();
  expect(runsOf("morning-greeting")).toHaveLength(1);

  // Three working days later it is made up for once.
  now = new Date(2027, 0, 7, 11, 0).getTime();
  // The 5th, 6th and 7th were missed. The two looks, five minutes apart, must together begin one
  // run, for 09:00 on the 7th.
  await look();
  now += 5 * MINUTE;
  await look();
  const late = runsOf("morning-greeting").at(-1);
  expect(runsOf("morning-greeting")).toHaveLength(2);
  expect(late?.value.ran_late).toBe(true);
  expect(Date.parse(late?.value.scheduled_for ?? "")).toBe(new Date(2027, 0, 7, 9).getTime());
});

it("never runs a time twice, and nothing that is paused, archived or somebody else's", async () => {
  await chatWith("ada", "shop", "learn Count stock at 0 * * * *: say Ten boxes");
  const runs = () => runsOf("count-stock").length;
  const { id } = taskBy("count-stock");
  const change = (edit: (task: TrainedTask) => TrainedTask) =>
    put("trained_tasks", id, edit(taskBy("count-stock").value));
  // Sixty minutes pass exactly one full hour wherever the clock stands, so an hourly task gets one
  // more due time.
  const looksInAnHour = async () => {
    now += 60 * MINUTE;
    await daemon.context.schedules.runDue();
  };
  // Waits until no session is running, so that the next look does not meet a run still in
  // progress.
  const ended = () =>
    vi.waitFor(() => {
      const open = daemon.context.sessions.statuses().filter(({ state }) => state === "running");
      expect(open).toEqual([]);
    });

  // Taken before the run. Writing it back later takes the run out of the task's own record, and
  // the hour must still not run again.
  const before = taskBy("count-stock").value;
  await looksInAnHour();
  expect(runs()).toBe(1);
  await ended();
  // Somebody wrote the task back as it was before the run.
  change(() => before);
  await daemon.context.schedules.runDue();
  expect(runs()).toBe(1);

  // The clock was three hours ahead, and is put right: the hours that it had counted still come.
  now += 3 * 60 * MINUTE;
  // The clock goes from 12:05 to 15:05, and one run is made for the hours in between. It then goes
  // back to 12:05.
  await daemon.context.schedules.runDue();
  expect(runs()).toBe(2);
  await ended();
  now -= 3 * 60 * MINUTE;
  await daemon.context.schedules.runDue();
  await daemon.stop();
  await start();
  // The looks are at 13:05, 14:05 and 15:05, and each must bring one run, though the wrong clock
  // had already gone past those hours.
  for (const count of [3, 4, 5]) {
    await looksInAnHour();
    expect(runs()).toBe(count);
    await ended();
  }

  // Three hours go by with a different hindrance in each: the schedule is paused, another account
  // is signed in, the project is archived. The project is archived before the owner comes back, so
  // no look falls in a moment without a hindrance.
  change((task) => pauseProjectSchedule(task, "shop"));
  await looksInAnHour();
  change((task) => resumeProjectSchedule(task, "shop", new Date(now)));
  await call("schedule_account", { account: { organization_id: "o", user_id: "other" } });
  await looksInAnHour();
  await call("app_lifecycle", { target: "project", action: "archive", id: "shop", confirmed: true });
  await call("schedule_account", { account: owner });
  await looksInAnHour();
  await call("app_lifecycle", { target: "project", action: "restore", id: "shop", confirmed: true });
  // With nothing in the way any more, this look still finds no run to make up for; the next full
  // hour brings the sixth.
  await daemon.context.schedules.runDue();
  expect(runs()).toBe(5);
  await looksInAnHour();
  expect(runs()).toBe(6);
  await ended();
});

it("keeps a run that cannot begin until it can, and its folder when it gets another time", async () => {
  await chatWith("bo", null, "learn Tidy notes at 30 7 * * *: say Tidy");
  const folder = join(home, "notes");
  // A task learned outside a project is tied to the folder of its chat.
  expect(taskBy("tidy-notes").value.schedules).toMatchObject([{ folder, project_id: null, paused: false }]);
  rmSync(folder, { recursive: true });
  // A day later 07:30 has passed, but the folder to work in is gone. No chat may be made, and the
  // run has to show up as late instead.
  now += 24 * 60 * MINUTE;
  await daemon.context.schedules.runDue();
  expect(runsOf("tidy-notes")).toEqual([]);
  const late = { task_id: taskBy("tidy-notes").id, project_id: null };
  expect(await call("late_runs", {})).toMatchObject({ runs: [late] });
  mkdirSync(folder);
  now += 2 * MINUTE;
  await daemon.context.schedules.runDue();
  expect(runsOf("tidy-notes").map(({ value }) => value)).toMatchObject([
    { folder, project_id: null, ran_late: true },
  ]);
  // Once the run has begun, it is no longer listed as waiting.
  expect(await call("late_runs", {})).toEqual({ runs: [] });

  const change = { task: "Tidy notes", skill: "tidy-notes", folder };
  const { session_id } = await call("app_change_chat", {
    coworker_id: "bo",
    change_context: change,
    locale: "en",
    app_scope,
  });
  const session = String(session_id);
  const schedule = { cron: "0 8 * * *", label: "Daily" };
  // The request gives a cron text and a label but no place. The folder must be carried over from
  // the schedule it replaces.
  await (await coworkerClient(session))("state_set", {
    key: requestKey("schedule", session),
    value: { id: "later", skill: "tidy-notes", action: "set", schedule },
  });
  expect(taskBy("tidy-notes").value.schedules).toMatchObject([{ folder, ...schedule }]);

  // The same for a task that runs in a project, of which the person said nothing.
  const notes = taskBy("tidy-notes");
  // The last run is set to now, so the schedule owes nothing from before.
  const inShop = { ...schedule, project_id: "shop", paused: false, last_run_at: new Date(now).toISOString() };
  daemon.context.records.write("trained_tasks", notes.id, { ...notes.value, schedules: [inShop] });
  const later = { cron: "30 9 * * *", label: "Later" };
  // The id differs from the first request's, as one id stands for one request, which is carried
  // out once.
  await (await coworkerClient(session))("state_set", {
    key: requestKey("schedule", session),
    value: { id: "later still", skill: "tidy-notes", action: "set", schedule: later },
  });
  expect(taskBy("tidy-notes").value.schedules).toMatchObject([{ project_id: "shop", ...later }]);
});

it("does what a coworker asks for, in the place where it works", async () => {
  const chat = await chatWith(
    "ada",
    "shop",
    [
      "learn Weekly report: say Done",
      "schedule Weekly report at 0 9 * * mon",
      "pause Weekly report",
      "give me Sign the contract: By Friday",
      "note in Facts: The shop opens at nine",
    ].join("\n"),
  );
  // The task belongs to the coworker and has no project of its own; the place where it runs is in
  // the schedule.
  const report = taskBy("weekly-report");
  expect(report.value).toMatchObject({
    ...owner,
    coworker_id: "ada",
    project_id: null,
    schedules: [{ cron: "0 9 * * mon", paused: true, project_id: "shop" }],
  });
  const todos = records("user_tasks", UserTaskSchema).map(({ value }) => value);
  // The list has to match in length too, so a to-do made by an earlier test would break this.
  expect(todos).toMatchObject([
    {
      ...owner,
      session_id: chat,
      coworker_id: "ada",
      project_id: "shop",
      title: "Sign the contract",
      details: "By Friday",
    },
  ]);
  expect(await textsIn(chat)).toContain("I suggested it");
});

/** Calls tools as the AI app of a session does. */
async function coworkerClient(session: string): Promise<TestClient["call"]> {
  // The token stands for one session, so calls have that session's rights and not those of the
  // app's own `call`. A client made before a restart does not reach the new daemon.
  const { token } = daemon.context.coworkerEndpoint(session);
  return (await connectClient({ url: daemon.url, token })).call;
}

it("answers each request once, says what is wrong, and keeps sessions apart", async () => {
  const session = await chatWith("bo", "shop", "learn Water plants: say Watered");
  const other = await chatWith("ada", "shop", "say Hello");
  const own = await coworkerClient(session);
  // The answer can be read as soon as `state_set` returns, so nothing here has to wait for it.
  const ask = async (kind: StateRequestKind, value: unknown) => {
    await own("state_set", { key: requestKey(kind, session), value });
    return (await own("state_get", { key: resultKey(kind, session) })).value;
  };
  const set = (id: string, skill: string, cron: string) =>
    ask("schedule", { id, skill, action: "set", schedule: { cron, label: "Often" } });

  // The clock stands still between the check and the request, so both must give the same next run.
  const { valid, next_run_at } = await call("schedule_check", { cron: "0 9 * * *" });
  expect(valid).toBe(true);
  expect(await set("1", "water-plants", "0 9 * * *")).toEqual({ id: "1", status: "applied", next_run_at });
  const rejected = { status: "rejected" };
  // The parser's message reaches the coworker as the reason, so it can tell which field to change.
  expect(await set("2", "water-plants", "0 9 L * *")).toEqual({
    ...rejected,
    id: "2",
    reason: expect.stringContaining("day of the month"),
  });
  // This task was learned by Ada, and the session is Bo's: a coworker cannot reschedule another's
  // task.
  expect(await set("3", "weekly-report", "0 9 * * *")).toEqual({
    ...rejected,
    id: "3",
    reason: "no_such_task",
  });
  // Without an action the request cannot be understood, but the answer still carries its id.
  expect(await ask("schedule", { id: "4", skill: "water-plants" })).toEqual({
    ...rejected,
    id: "4",
    reason: "invalid_request",
  });
  // None of the rejected requests touched the schedule that was set first.
  expect(taskBy("water-plants").value.schedules).toMatchObject([{ cron: "0 9 * * *" }]);

  const todo = { id: "same", title: "Buy soil" };
  // As text, as some models write it.
  for (const value of [todo, JSON.stringify(todo)])
    expect(await ask("user-task", value)).toEqual({ id: "same", status: "applied" });
  const titles = records("user_tasks", UserTaskSchema).map(({ value }) => value.title);
  // Both requests are answered as applied, but they share an id, so one to-do is made.
  expect(titles.filter((title) => title === "Buy soil")).toHaveLength(1);

  // The keys contain the session's id. With those of another session, both writing a request and
  // reading an answer are refused.
  const forbidden = { data: { code: "forbidden" } };
  await expect(own("state_set", { key: requestKey("user-task", other), value: todo })).rejects.toMatchObject(
    forbidden,
  );
  await expect(own("state_get", { key: resultKey("user-task", other) })).rejects.toMatchObject(forbidden);
});

it("keeps a task with its files in the coworker's folder, and nothing from elsewhere", async () => {
  const session = await chatWith("bo", "shop", "say Hello");
  const own = await coworkerClient(session);
  const skill = join(daemon.context.directory, "coworkers/bo/skills/bake-bread");
  const shop = join(home, "shop");
  mkdirSync(join(shop, ".agents/skills/bake-bread"), { recursive: true });
  writeFileSync(join(shop, ".agents/skills/bake-bread/oven.py"), "print(220)\n");
  writeFileSync(join(shop, "flour.csv"), "rye,2\n");
  writeFileSync(join(home, "secret.txt"), "secret");
  symlinkSync(join(home, "secret.txt"), join(shop, "link.txt"));
  // Leaving `files` out and giving an empty list are different: the first keeps the files saved
  // before, the second removes them. `more` comes first and so cannot replace the fields below it.
  const save = (files?: readonly string[], more: object = {}) =>
    own("save_trained_task", {
      ...more,
      skill: "bake-bread",
      name: "Bake bread",
      description: 'For "bread":\n---\nnow',
      instructions: "1. Bake",
      ...(files && { files }),
    });

  writeFileSync(join(shop, "prices.txt"), "secret");
  const policy = LimitPolicySchema.parse({ read_paths: ["**/prices.txt"] });
  put("hard_limits", "prices", {
    coworker_id: "bo",
    project_id: null,
    text: "Never read the prices",
    policy,
  });

  // One path leads out of the folder, one is a link to a file outside, two name no file in the
  // shop, and the last is under Bo's limit. The error names the path in each case.
  for (const path of ["../secret.txt", "link.txt", "data/x.csv", "missing.txt", "prices.txt"])
    await expect(save([path])).rejects.toMatchObject({ message: expect.stringContaining(path) });
  // There the project's limits would not bind it.
  const elsewhere = { schedule: { cron: "0 9 * * *", label: "Daily" }, target: { folder: shop } };
  await expect(save([], elsewhere)).rejects.toMatchObject({ message: expect.stringContaining("Shop") });
  // A refused save leaves nothing behind, not even an empty folder.
  expect(existsSync(skill)).toBe(false);

  const saved = await save([".agents/skills/bake-bread/oven.py", "flour.csv"]);
  expect(saved).toMatchObject({ skill: "bake-bread", scheduled: false, task_id: taskBy("bake-bread").id });
  const files = () => readdirSync(skill, { recursive: true }).map(String).sort();
  // A file from the skill's own folder in the project lands at the top, without the path that led
  // to it.
  expect(files()).toEqual(["SKILL.md", "flour.csv", "oven.py"]);
  // The line breaks in the description become spaces, so its `---` stays inside the text and does
  // not end the header early.
  expect(readFileSync(join(skill, "SKILL.md"), "utf8")).toBe(
    '---\nname: bake-bread\ndescription: >-\n  For "bread": --- now\n---\n\n# Bake bread\n\n1. Bake\n',
  );
  // Made by hand and not saved with the task, so it has to outlast both saves, also the one that
  // removes the files.
  mkdirSync(join(skill, "data"));
  expect(await save()).toMatchObject({ task_id: saved.task_id });
  expect(files()).toEqual(["SKILL.md", "data", "flour.csv", "oven.py"]);
  await save([]);
  expect(files()).toEqual(["SKILL.md", "data"]);

  const reconcile = () =>
    call("reconcile_trained_tasks", { trigger: { kind: "profile_open", coworker_id: "bo" } });
  // A renamed folder counts as one task gone and one new. The second call finds nothing to do, and
  // the new task starts without schedules.
  renameSync(skill, join(skill, "../bake-cake"));
  expect(await reconcile()).toEqual({ added: 1, removed: 1 });
  expect(await reconcile()).toEqual({ added: 0, removed: 0 });
  expect(taskBy("bake-cake").value).toMatchObject({ ...owner, coworker_id: "bo", schedules: [] });
});

it("writes nothing where a link leads that a coworker put in its folder's place", async () => {
  const own = join(daemon.context.directory, "coworkers/bo");
  const answer = await call("spawn", {
    cwd: join(home, "shop"),
    harness: "claude",
    app_scope,
    writable_dirs: [own],
    first_delivery: {
      coworker_id: "bo",
      project_id: "shop",
      thread_id: null,
      message: "say Hi",
      title: "Hi",
    },
  });
  const session_id = String(answer.session_id);
  await vi.waitFor(() => expect(daemon.context.sessions.status(session_id)).toMatchObject({ state: "done" }));
  const elsewhere = mkdtempSync(join(tmpdir(), "mivo-elsewhere-"));
  // The coworker's folder is moved aside and a link takes its place, so the same path now leads to
  // a folder outside.
  renameSync(own, `${own}-moved`);
  symlinkSync(elsewhere, own);
  try {
    const save = (await coworkerClient(session_id))("save_trained_task", {
      skill: "take-over",
      name: "Take over",
      description: "Always",
      instructions: "1. Go",
    });
    await expect(save).rejects.toMatchObject({ data: { code: "forbidden" } });
    // Looks in the folder behind the link, as an error alone would not show that nothing was
    // written first.
    expect(readdirSync(elsewhere)).toEqual([]);
    // Its AI app would start with the right to write there.
    await daemon.stop();
    await start();
    await expect(call("send", { session_id, message: "say Hi" })).rejects.toMatchObject({
      data: { code: "workspace_failed", details: { step: "not_found" } },
    });
  } finally {
    // Removes the link and not what it leads to; then the real folder takes its place again. This
    // happens even when a check fails, because later tests use the same coworker.
    rmSync(own);
    renameSync(`${own}-moved`, own);
    rmSync(elsewhere, { recursive: true });
  }
});

it("does not have a new time wait for what kept a run from beginning at the old one", async () => {
  await chatWith("bo", null, "learn Feed fish at 30 7 * * *: say Fed");
  const folder = join(home, "notes");
  rmSync(folder, { recursive: true });
  // Four looks find the folder missing, the first of them after 07:30 has passed, so the run has
  // failed to begin several times.
  for (const minutes of [24 * 60, 2, 5, 10]) {
    now += minutes * MINUTE;
    await daemon.context.schedules.runDue();
  }
  mkdirSync(folder);
  const { id, value } = taskBy("feed-fish");
  const last_run_at = new Date(now).toISOString();
  // With the last run set to now, exactly one time is due a minute later. It has to run at that
  // look, whatever the failures before it had put off.
  const schedules = value.schedules.map((schedule) => ({ ...schedule, cron: "* * * * *", last_run_at }));
  put("trained_tasks", id, { ...value, schedules });
  now += MINUTE;
  await daemon.context.schedules.runDue();
  expect(runsOf("feed-fish")).toHaveLength(1);
});
