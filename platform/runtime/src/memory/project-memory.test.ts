import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { memoryNoteLine, type ProjectMemoryReply } from "@mivo/shared/runtime/project-memory";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, insertSession, removeFolder, type TestClient } from "../daemon/testing";
import { takeMemoryNote } from "./project-memory";

let home: string;
let folder: string;
let daemon: Daemon;
let call: TestClient["call"];
const owner = { version: 1, organization_id: "o", user_id: "u" } as const;
const at = "2026-05-04T10:00:00.000Z";

beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-memory-")));
  folder = join(home, "plans");
  mkdirSync(folder);
  daemon = (await startDaemon({ directory: join(home, "runtime"), now: () => Date.parse(at) })) as Daemon;
  daemon.context.workFolders.choose(folder);
  ({ call } = await connectClient(daemon));
  for (const [id, at] of [
    ["plans", folder],
    ["gone", join(home, "gone")],
  ] as const)
    daemon.context.records.write("projects", id, { ...owner, name: id, folder: at, group_id: null });
});
afterAll(async () => {
  await daemon.stop();
  await removeFolder(home);
});

const file = () => join(folder, "MEMORY.md");
const ask = async (request: object) =>
  (await call("project_memory_write", { project_id: "plans", ...request })).result as ProjectMemoryReply;

it("reads and changes the file in the project's folder, and no other", async () => {
  expect(await ask({ action: "read" })).toEqual({ ok: true, memory: { text: "", sections: [] } });
  const note = { text: "Tea at four", source: "person", at };
  expect(await ask({ edit: { section: "Habits", note } })).toMatchObject({
    memory: { sections: [{ heading: "Habits", notes: [note] }] },
  });
  chmodSync(file(), 0o640);
  const previous = memoryNoteLine(note);
  await ask({ edit: { section: "Habits", note: null, previous } });
  expect(readFileSync(file(), "utf8")).toBe("## Habits\n\n");
  expect(statSync(file()).mode & 0o777).toBe(0o640);

  expect(await ask({ project_id: "gone", action: "read" })).toEqual({ ok: false, error: "cwd_missing" });
  rmSync(file());
  writeFileSync(join(home, "private"), "words");
  symlinkSync(join(home, "private"), file());
  expect(await ask({ action: "read" })).toEqual({ ok: false, error: "refused" });
  expect(await ask({ edit: { section: "Habits", note } })).toEqual({ ok: false, error: "refused" });
  expect(readFileSync(join(home, "private"), "utf8")).toBe("words");
  rmSync(file());
});

it("writes the notes of a thread's lead, and keeps those of others for the person", async () => {
  const { database, records } = daemon.context;
  const thread = { ...owner, project_id: "plans", group_id: `grp_${newUuidV7()}`, title: "T" };
  records.put("threads", "t", { ...thread, lead_coworker_id: "ada", archived: false, last_read_at: null });
  const sessionOf = (coworker_id: string) => {
    const session = insertSession(database);
    records.put("chats", session, {
      ...owner,
      active_session_id: session,
      session_ids: [session],
      pending_continuation: null,
      project_id: "plans",
      thread_id: "t",
      coworker_id,
      title: "T",
      archived: false,
    });
    return session;
  };
  const note = { section: "Habits", text: "Tea at four" };
  const [ada, bob] = [sessionOf("ada"), sessionOf("bob")];
  for (const id of ["1", "2"]) {
    expect(takeMemoryNote(daemon.context, ada, { id, ...note })).toEqual({ id, status: "applied" });
    expect(takeMemoryNote(daemon.context, bob, { id, ...note })).toEqual({ id, status: "stored" });
  }
  expect(readFileSync(file(), "utf8")).toBe(
    `## Habits\n\n${memoryNoteLine({ text: note.text, source: "ada", at })}\n`,
  );
  const suggestions = records.list("memory_suggestions", { limit: 9 });
  expect(suggestions.map(({ value }) => value)).toEqual([
    { ...owner, project_id: "plans", ...note, source: "bob", at },
  ]);
  const elsewhere = takeMemoryNote(daemon.context, insertSession(database), { id: "3", ...note });
  expect(elsewhere).toMatchObject({ status: "rejected" });
});
