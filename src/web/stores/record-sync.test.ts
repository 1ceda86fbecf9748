/*
 * Runs the record stores against a simulated Runtime and checks that the project cache ends up
 * equal to what that Runtime holds. Requests, answers and notices wait as steps in one list, and
 * run draws them by a seeded random number, so each seed gives its own order of arrival. The first
 * test mixes local saves, removals, foreign writes, a notice without a record and a reconnection,
 * once over direct tools and once over a local copy. The second changes the account while a write
 * is on its way.
 */
import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import type { Project } from "@mivo/shared/records/project";
import { callerOver, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createLocalCopySync } from "../sync/local-copy-sync";
import { resetAppData } from "./lifecycle";
import { announceRecordChange, setRecordsOwner, setRecordsTools } from "./record-session";
import { startRecordTables } from "./record-tables";
import { removeRecord, saveRecord } from "./record-write";
import { findProject, getProjects } from "./records";
import { seededRandom } from "./sample-random";

const owner: RecordOwner = { user_id: "u1", organization_id: "o1" };
const project = (name: string, folder = "/garden"): Project => ({
  version: 1,
  ...owner,
  name,
  folder,
  group_id: null,
});

/**
 * A Runtime whose every step waits for its turn: a request is handled at one time, its answer arrives at another,
 * and so do the notices, which keep their order.
 */
function createSlowRuntime(random: () => number) {
  const stored = new Map<string, { value: unknown; version: number }>();
  const versions = new Map<string, number>();
  const history = new Map<string, unknown[]>();
  const store_id = crypto.randomUUID();
  const steps: (() => void)[] = [];
  const notices: { id: string; version: number }[] = [];

  // Version numbers outlive the row: a write, a removal and another write of one id get 1, 2 and
  // 3. Removing what is not stored returns 0 and leaves neither history nor a notice.
  function write(id: string, value: unknown): number {
    if (value === null && !stored.has(id)) return 0;
    const version = (versions.get(id) ?? 0) + 1;
    versions.set(id, version);
    history.set(id, [...(history.get(id) ?? []), value]);
    if (value === null) stored.delete(id);
    else stored.set(id, { value, version });
    notices.push({ id, version: value === null ? 0 : version });
    // The step announces the oldest notice still queued, not the one pushed along with it. That
    // keeps notices in order although the steps themselves are drawn at random.
    steps.push(() => {
      const notice = notices.shift();
      if (notice) announceRecordChange({ table: "projects", ...notice });
    });
    return version;
  }

  function handle(tool: string, args: Record<string, unknown>): object {
    // A load lists all tables, so the others have to answer too, as empty. A sync names no
    // collection and goes past this.
    if (tool !== "sync" && args.collection !== "projects")
      return tool === "records_list" ? { records: [], next_after: null } : { value: null, version: 0 };
    const id = String(args.id);
    const row = stored.get(id);
    if (tool === "sync") {
      // Goes through the versions rather than the stored rows, so that a removed record is
      // reported as well, with a null value and the version its removal got.
      const records = [...versions].map(([id, version]) => {
        const value = stored.get(id)?.value ?? null;
        return { collection: "projects", id, version, value };
      });
      const page = { store_id, cursor: 1, reset: true, sessions: [], deleted_sessions: [], next: null };
      return { ...page, records };
    }
    if (tool === "records_list")
      return { records: [...stored].map(([id, found]) => ({ id, ...found })), next_after: null };
    if (tool === "records_get") return row ?? { value: null, version: 0 };
    // Refused before the version is looked at, so this save fails in whatever order it comes and
    // its value never enters the history.
    if ((args.value as { folder?: string } | undefined)?.folder === "/forbidden")
      return {
        error: { code: -32011, message: "forbidden", data: { code: "forbidden", message: "forbidden" } },
      };
    const version = row?.version ?? 0;
    // A record that is not there counts as version 0, even when it was removed at a higher one.
    // Creating it therefore needs if_version 0, and a write based on an outdated version
    // conflicts.
    if (args.if_version !== version) {
      const data = { code: "record_version_conflict", message: "other version", details: { version } };
      return { error: { code: -32047, message: "other version", data } };
    }
    if (tool === "records_put") return { version: write(id, args.value) };
    write(id, null);
    return { deleted: true };
  }

  const connect = (): RuntimeCaller =>
    callerOver({
      callTool: ({ name, arguments: args }) =>
        new Promise((resolve) => {
          // Two steps for one call: the outer one reads or changes the data, the inner one
          // delivers the answer. Other steps can run between them, so an answer may be older than
          // a notice that has already been heard.
          steps.push(() => {
            const answer = handle(name, args as Record<string, unknown>);
            steps.push(() =>
              resolve(
                "error" in answer
                  ? { isError: true, structuredContent: answer }
                  : { structuredContent: answer },
              ),
            );
          });
        }),
    });

  // Promise callbacks that are ready run before setImmediate fires, so the stores have reacted to
  // one step before the next is drawn.
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  return {
    connect,
    stored,
    /** All that the record ever was; null where it was removed. */
    historyOf: (id: string) => history.get(id) ?? [],
    write,
    later: (action: () => void) => steps.push(action),
    // Steps add further steps, such as answers and rereads, so the length is looked at again after
    // each settling. The run ends when a settled page has asked for nothing more.
    async run(): Promise<void> {
      await settle();
      while (steps.length > 0) {
        const [step] = steps.splice(Math.floor(random() * steps.length), 1);
        step?.();
        await settle();
      }
    },
  };
}

let release = () => {};
beforeEach(() => resetAppData());
afterEach(() => {
  release();
  setRecordsTools(null);
  setRecordsOwner(null);
});

/** As the page does it: what it lists comes from its own copy of the records, which outlives each connection. */
function overCopy(): (tools: RuntimeCaller) => void {
  // Made once for each seed, so that the second connection loads into the copy that the first one
  // filled.
  const copy = createLocalCopySync(null, () => {});
  let current: RuntimeCaller;
  return (tools) => {
    current = tools;
    setRecordsTools(null);
    void copy.load(tools, () => current === tools, new AbortController().signal);
  };
}

it.each([
  ["asked for", () => setRecordsTools],
  ["copied", overCopy],
])(
  "shows in the end what the Runtime holds, in whatever order everything arrives (%s)",
  async (_, connect) => {
    for (let seed = 0; seed < 400; seed++) {
      const open = connect();
      const runtime = createSlowRuntime(seededRandom(seed));
      // These writes come before the connection, but their notices are queued like any others and
      // may be heard long after the first listing.
      runtime.write("p1", project("First"));
      runtime.write("p2", project("Second"));
      open(runtime.connect());
      release = startRecordTables(owner);

      const unseen: string[] = [];
      /** Once it is saved, the page shows the change, or what came after it. */
      const save = async (id: string, value: Project, base?: Project) => {
        // A save that did not succeed promises nothing about what is shown, so it is not checked.
        if (!(await saveRecord("projects", id, value, base))) return;
        const held = runtime.historyOf(id);
        // A save with a base may be merged with foreign changes, so its result is recognised by
        // the one field it changed, not by the whole value.
        const field = base ? "group_id" : "name";
        // With a history of First, Mine, Theirs, a finished save of Mine allows Mine or Theirs to
        // be shown; First would be noted as unseen.
        const since = held.slice(
          held.findIndex((each) => (each as Project | null)?.[field] === value[field]),
        );
        const shown = findProject(id)?.value ?? null;
        if (!since.some((each) => structurallyEqual(each, shown))) unseen.push(`${id} ${value[field]}`);
      };

      runtime.later(() => void save("p1", project("Mine")));
      runtime.later(() => void save("p1", { ...project("First"), group_id: "g1" }, project("First")));
      runtime.later(() => runtime.write("p1", project("Theirs", "/elsewhere")));
      runtime.later(() => void removeRecord("projects", "p2"));
      runtime.later(() => void save("p3", project("New")));
      // If this is drawn before the save of p3 is handled, nothing is stored yet and it does
      // nothing; p3 then remains.
      runtime.later(() => runtime.write("p3", null));
      runtime.later(() => void save("p1", project("Refused", "/forbidden")));
      runtime.later(() => announceRecordChange(null));
      // Reconnects at a random point, while answers to calls of the first connection may still be
      // among the steps.
      runtime.later(() => open(runtime.connect()));
      await runtime.run();

      // The order of rows is not compared: both lists are sorted, by id in effect, as the pairs
      // are compared as text that begins with it.
      const shown = getProjects().map(({ id, value }) => [id, value]);
      const held = [...runtime.stored].map(([id, { value }]) => [id, value]);
      expect(shown.sort(), `seed ${seed}`).toEqual(held.sort());
      expect(unseen, `seed ${seed}`).toEqual([]);
      release();
      setRecordsTools(null);
    }
  },
);

it("shows nothing of an account that signed out while its records were on their way", async () => {
  const runtime = createSlowRuntime(seededRandom(1));
  runtime.write("p1", project("First"));
  setRecordsTools(runtime.connect());
  release = startRecordTables(owner);
  const saved = saveRecord("projects", "p2", project("Second"));
  release = startRecordTables({ user_id: "u2", organization_id: "o1" });
  await runtime.run();
  // The Runtime took the write, so it counts as saved, although the page has since turned to the
  // other account and must not show it.
  expect(await saved).toBe(true);
  expect(getProjects()).toEqual([]);
});
