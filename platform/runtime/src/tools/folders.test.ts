import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder, type TestClient } from "../daemon/testing";

let home: string;
let directory: string;
let daemon: Daemon;
let call: TestClient["call"];
beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-folders-")));
  directory = join(home, "runtime");
  const started = await startDaemon({ directory, environment: { PATH: home, HOME: home } });
  if (!started) throw new Error("The folder has a daemon");
  daemon = started;
  ({ call } = await connectClient(daemon));
  daemon.context.workFolders.choose(home);
  const coworker = { version: 1, organization_id: "o", user_id: "u", name: "Ada", engine: null, model: null };
  await call("records_put", { collection: "coworkers", id: "ada", value: coworker });
});
afterAll(async () => {
  await daemon.stop();
  await removeFolder(home);
});

it("makes a coworker's folder and finds the skills in it", async () => {
  await expect(call("resolve_coworker_folder", { coworker_id: "ada" })).rejects.toMatchObject({
    code: -32048,
  });
  const folder = join(directory, "coworkers/ada");
  expect(await call("prepare_coworker_folder", { coworker_id: "ada" })).toEqual({ folder });
  expect(await call("resolve_coworker_folder", { coworker_id: "ada" })).toEqual({ folder });
  const skills = () => call("workspace_skills", { coworker_id: "ada", cwd: home });
  expect(await skills()).toEqual({ skill_dirs: [] });
  mkdirSync(join(folder, "skills/report"), { recursive: true });
  writeFileSync(join(folder, "skills/report/SKILL.md"), "# Report");
  mkdirSync(join(folder, "skills/unfinished"));
  expect(await skills()).toEqual({ skill_dirs: [join(folder, "skills/report")] });
});

it.each([
  ["prepare_coworker_folder", { coworker_id: "nobody" }, "forbidden"],
  ["resolve_coworker_folder", { coworker_id: "../scratch" }, "forbidden"],
  ["resolve_coworker_folder", { coworker_id: ".." }, "forbidden"],
  ["resolve_coworker_folder", { coworker_id: "a\0da" }, "path_not_found"],
  ["workspace_skills", { coworker_id: "ada", cwd: "/nowhere" }, "path_not_found"],
  ["workspace_skills", { coworker_id: "ada", cwd: "/" }, "cwd_not_allowed"],
  ["folders_list", { path: "/nowhere" }, "path_not_found"],
  ["folders_list", { path: "/no\0where" }, "path_not_found"],
  ["folders_list", { path: `/${"x".repeat(300)}` }, "path_not_found"],
  [
    "workspace_inspect",
    { workspace: { kind: "project", id: "none" }, sync_conflicts: true },
    "path_not_found",
  ],
  ["list_supported_models", { harness: "claude" }, "harness_not_installed"],
])("refuses %s %j as %s", async (tool, args, code) => {
  await expect(call(tool, args)).rejects.toMatchObject({ data: { code } });
});

it("reads a coworker's file page by page, and nothing outside its folder", async () => {
  const { folder } = await call("prepare_coworker_folder", { coworker_id: "ada" });
  const text = `a${"ø".repeat(50_000)}`;
  writeFileSync(join(String(folder), "memory.md"), text);
  writeFileSync(join(home, "secret.txt"), "secret");
  symlinkSync(join(home, "secret.txt"), join(String(folder), "link.md"));
  const read = (path: string, agent = {}) =>
    call("file_read", { workspace: { kind: "coworker", id: "ada" }, path, agent });

  const first = await read("memory.md");
  const second = await read("memory.md", first.next as object);
  expect(`${first.text}${second.text}`).toBe(text);
  expect(second.next).toBeNull();
  for (const path of ["AGENTS.md", "memory\0.md", "x".repeat(300)])
    await expect(read(path)).rejects.toMatchObject({ data: { code: "path_not_found" } });
  for (const path of ["link.md", "../../../secret.txt", join(home, "secret.txt"), "."])
    await expect(read(path)).rejects.toMatchObject({ data: { code: "forbidden" } });
});

it("reads no file in a folder that only a record names", async () => {
  const project = { version: 1, organization_id: "o", user_id: "u", name: "Etc", group_id: null } as const;
  daemon.context.records.write("projects", "elsewhere", { ...project, folder: "/etc" });
  const file = { workspace: { kind: "project", id: "elsewhere" }, path: "hosts", agent: {} };
  await expect(call("file_read", file)).rejects.toMatchObject({ data: { code: "forbidden" } });
});

it("finds the second versions that a synced folder keeps of a file", async () => {
  const folder = join(home, "Mobile Documents/plans");
  mkdirSync(join(folder, "old"), { recursive: true });
  for (const name of ["plan.md", "plan 2.md", "Chapter 3.md", "old/notes", "old/notes 4"]) {
    writeFileSync(join(folder, name), "");
  }
  const value = { version: 1, organization_id: "o", user_id: "u", name: "Plans", folder, group_id: null };
  await call("records_put", { collection: "projects", id: "plans", value });
  const inspect = { workspace: { kind: "project", id: "plans" }, sync_conflicts: true };
  expect(await call("workspace_inspect", inspect)).toEqual({
    provider: "icloud",
    conflicts: ["plan 2.md", "old/notes 4"],
  });
});

it("says that no AI app is there when none is", async () => {
  await expect(call("spawn", { cwd: home, prompt: "hi" })).rejects.toMatchObject({
    data: { code: "no_harness_available", details: { candidates: { length: 7 } } },
  });
});
