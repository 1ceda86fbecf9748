import {
  chmodSync,
  linkSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { EditPublishReply, EditSnapshotReply, ViewMount, ViewsStatus } from "@mivo/shared/runtime/views";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { chooseFolder, removeFolder } from "../daemon/testing";

let home: string;
let root: string;
let daemon: Daemon;
const ownerKey = "the application's";
const start = async () => {
  daemon = (await startDaemon({ directory: join(home, "runtime"), ownerKey })) as Daemon;
};
beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-views-")));
  root = mkdtempSync(join(home, "project-"));
  await start();
  chooseFolder(join(home, "runtime"), root);
});
afterEach(async () => {
  await daemon.stop();
  await removeFolder(home);
});

const write = (name: string, text: string | Uint8Array) => writeFileSync(join(root, name), text);
async function ask<T>(body: object): Promise<{ status: number; body: T }> {
  const response = await fetch(`${daemon.url}/views`, {
    method: "POST",
    headers: { authorization: `Bearer ${daemon.token}` },
    body: JSON.stringify(body),
  });
  return { status: response.status, body: (await response.json()) as T };
}
const open = async (entry: string) => (await ask<ViewMount>({ action: "open", root, entry })).body;
const read = (mount: ViewMount, path: string) =>
  fetch(`${mount.local_origin}/views/${mount.capability}/p/${path}`, { headers: { origin: "null" } });

it("serves a page with what lies in its folder, and nothing else", async () => {
  write("page.html", "<!-- mine --><!doctype html><title>Sales</title><script>");
  write("data.csv", "a,b");
  writeFileSync(join(home, "secret.txt"), "secret");
  symlinkSync(join(home, "secret.txt"), join(root, "link.txt"));
  symlinkSync(join(home, "runtime"), join(root, "runtime"));
  const mount = await open("page.html");
  expect(mount.capability).toMatch(/^[a-f0-9]{64}$/);
  const page = await read(mount, "page.html");
  expect(await page.text()).toMatch(/^<!-- mine --><!doctype html><script>.*<\/script><title>Sales/s);
  const base = `${mount.local_origin}/views/${mount.capability}/p/`;
  expect(page.headers.get("content-security-policy")).toContain(`connect-src ${base};`);
  expect(await (await read(mount, "data.csv")).text()).toBe("a,b");
  for (const path of ["link.txt", "runtime/log", "..%2Fsecret.txt", "gone.txt", "%ff"])
    expect((await read(mount, path)).status, path).toBe(404);
  await ask({ action: "close", mount_id: mount.mount_id });
  expect((await read(mount, "data.csv")).status).toBe(404);
});

it("refuses what cannot be shown, with the reason", async () => {
  write("large.html", Buffer.alloc(2_097_153));
  write("script.js", "");
  const refused = async (asked: object) => {
    const { status, body } = await ask<{ code: string; details?: { view_error: string } }>(asked);
    return [status, body.details?.view_error ?? body.code];
  };
  const opened = (entry: string, folder = root) => refused({ action: "open", root: folder, entry });
  expect(await opened("gone.md")).toEqual([422, "not_found"]);
  expect(await opened("../a.md")).toEqual([422, "outside_root"]);
  expect(await opened("script.js")).toEqual([422, "unsupported_type"]);
  expect(await opened("large.html")).toEqual([422, "too_large"]);
  expect(await opened("a.md", join(root, "gone"))).toEqual([422, "root_removed"]);
  // The person never chose this one.
  expect(await opened("secret.md", home)).toEqual([422, "root_removed"]);
  expect(await refused({ action: "reload", mount_id: "invented" })).toEqual([422, "revoked"]);
  expect(await refused({ action: "paint" })).toEqual([422, "invalid_params"]);
});

it("tells of changes, and keeps the id of a view that is loaded again", async () => {
  write("note.md", "one");
  const mount = await open("note.md");
  const status = async () =>
    (await ask<ViewsStatus>({ action: "status", mount_ids: [mount.mount_id] })).body.mounts[0];
  const before = await status();
  write("note.md", "two");
  const after = await status();
  expect([before?.state, after?.state]).toEqual(["available", "available"]);
  expect(after).not.toEqual(before);
  const again = (await ask<ViewMount>({ action: "reload", mount_id: mount.mount_id })).body;
  expect(again.mount_id).toBe(mount.mount_id);
  expect((await read(mount, "note.md")).status).toBe(404);
  expect(await (await read(again, "note.md")).text()).toBe("two");
  rmSync(join(root, "note.md"));
  expect(await status()).toMatchObject({ state: "unavailable", error: "not_found" });
});

it("counts a page as changed with the data that it has read, and with nothing else", async () => {
  for (const name of ["page.html", "data.csv", "other.csv"]) write(name, "1");
  const mount = await open("page.html");
  const revision = async () =>
    JSON.stringify((await ask<ViewsStatus>({ action: "status", mount_ids: [mount.mount_id] })).body);
  const first = await revision();
  await read(mount, "data.csv");
  write("other.csv", "changed");
  expect(await revision()).toBe(first);
  write("data.csv", "changed");
  const second = await revision();
  expect(second).not.toBe(first);
  expect(await revision()).toBe(second);
});

const encode = (text: string) => Buffer.from(text).toString("base64");
const snapshot = async (mount_id: string) =>
  (await ask<EditSnapshotReply>({ action: "edit_snapshot", mount_id })).body;
const publish = async (mount_id: string, version: string, text: string) =>
  (await ask<EditPublishReply>({ action: "edit_publish", mount_id, version, text_base64: encode(text) }))
    .body;

it("saves a text over the version it was made from, also after the Runtime has died", async () => {
  write("note.md", "\ufeffone\r\n");
  chmodSync(join(root, "note.md"), 0o640);
  const { mount_id } = await open("note.md");
  const first = await snapshot(mount_id);
  if (first.state !== "ready") throw new Error(first.reason);
  expect(first.snapshot).toMatchObject({ bytes: 8, line_ending: "crlf", bom: true });
  await daemon.stop();
  await start();
  expect(await publish(mount_id, first.snapshot.version, "two\n")).toMatchObject({
    state: "saved",
    written: true,
  });
  expect(readFileSync(join(root, "note.md"), "utf8")).toBe("two\n");
  expect(await publish(mount_id, first.snapshot.version, "three")).toEqual({
    state: "refused",
    reason: "changed",
  });
  expect(await publish(mount_id, first.snapshot.version, "two\n")).toMatchObject({
    state: "saved",
    written: false,
  });
  expect(readFileSync(join(root, "note.md"), "utf8")).toBe("two\n");
});

it.each([
  ["a mix of line endings", "unsupported_line_endings", () => write("note.md", "a\nb\r\n")],
  ["another encoding", "unsupported_encoding", () => write("note.md", Buffer.from([0xe9]))],
  [
    "two names",
    "unsupported_file",
    () => {
      write("note.md", "a");
      linkSync(join(root, "note.md"), join(root, "other.md"));
    },
  ],
  [
    "a link in its place",
    "unsupported_file",
    () => {
      write("other.md", "a");
      symlinkSync(join(root, "other.md"), join(root, "note.md"));
    },
  ],
])("does not edit a file with %s", async (_what, reason, make) => {
  make();
  expect(await snapshot((await open("note.md")).mount_id)).toEqual({ state: "unavailable", reason });
});
