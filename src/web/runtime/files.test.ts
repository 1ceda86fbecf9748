import type { MivoBridge } from "@mivo/shared/bridge/members";
import { installHandledReporter } from "@mivo/shared/report/handled";
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { chatsStore, projectsStore } from "../stores/records";
import { readRuntimeFile, workspacePath } from "./agent-files";
import { onFolderPicked } from "./folder-picked";
import { classifyDroppedItem, openFolder, pickDocuments, pickFolder, takeDroppedFolder } from "./folders";

const report = vi.fn();
beforeEach(() => {
  report.mockClear();
  installHandledReporter(report);
  const project = (id: string, folder: string) => ({ id, value: { folder } });
  projectsStore.set([
    project("home", "/home/a/proj"),
    project("drive", "C:\\Work\\"),
  ] as unknown as ReturnType<typeof projectsStore.getSnapshot>);
  chatsStore.set([
    { id: "inner", value: { folder: "/home/a/proj/inner", archived: false } },
    { id: "old", value: { folder: "/home/a/proj/old", archived: true } },
  ] as unknown as ReturnType<typeof chatsStore.getSnapshot>);
});
afterEach(() => {
  projectsStore.set([]);
  chatsStore.set([]);
});

it.each([
  ["coworkers/pim/notes/a.md", "coworker pim notes/a.md"],
  ["/home/a/proj/.mivo/app/coworkers/pim/a.md", "coworker pim /home/a/proj/.mivo/app/coworkers/pim/a.md"],
  ["/home/a/proj/coworkers/pim/a.md", "project home coworkers/pim/a.md"],
  ["/home/a/proj/inner/a.md", "chat inner a.md"],
  ["/home/a/proj/old/a.md", "project home old/a.md"],
  ["c:\\work\\a.md", "project drive a.md"],
  ["/home/A/proj/a.md", null],
  ["/home/a/proj2/a.md", null],
  ["/home/a/proj/", null],
  ["/srv/coworkers/pim/a.md", "coworker pim /srv/coworkers/pim/a.md"],
])("finds where %s belongs", (path, expected) => {
  const found = workspacePath(path);
  expect(found && `${found.workspace.kind} ${found.workspace.id} ${found.path}`).toBe(expected);
});

describe("a file read through the Runtime", () => {
  const page = (bytes: number, next: number | null, revision = "r1") => ({
    text: "x",
    bytes,
    next: next === null ? null : { offset: next, revision },
  });
  const read = async (pages: readonly unknown[], capped = false) => {
    const sent: unknown[] = [];
    const callTool: RuntimeConnection["callTool"] = async ({ arguments: args }) => {
      sent.push(args.agent);
      return { structuredContent: pages[sent.length - 1] };
    };
    const caller = callerOver({ callTool, listTools: async () => ({ tools: [] }) } as never);
    const result = await readRuntimeFile(caller, "/home/a/proj/a.md", capped);
    return { result: result.ok ? result.text : result.error, sent };
  };

  it("goes on where the last page ended", async () => {
    expect(await read([page(9, 9), page(9, 18), page(1, null)])).toEqual({
      result: "xxx",
      sent: [{}, { offset: 9, revision: "r1" }, { offset: 18, revision: "r1" }],
    });
  });

  it.each([
    ["changed meanwhile", [page(9, 9), page(9, 18, "r2")], false, "failed"],
    ["does not go on", [page(9, 9), page(9, 9)], false, "failed"],
    [
      "just fits",
      [...Array.from({ length: 15 }, (_, n) => page(65_536, n + 1)), page(65_536, null)],
      true,
      "x".repeat(16),
    ],
    ["is too large to carry far", Array.from({ length: 16 }, (_, n) => page(65_536, n + 1)), true, "refused"],
  ])("ends when it %s", async (_name, pages, capped, result) => {
    expect((await read(pages, capped)).result).toBe(result);
  });
});

describe("folders", () => {
  const file = new File([], "a");
  const bridge = (members: object) =>
    ({ features: {}, pathForFile: () => "/a", ...members }) as unknown as MivoBridge;
  const fails = () => Promise.reject(new Error("closed"));

  it("tell of each folder that was picked", async () => {
    const picked = vi.fn();
    onFolderPicked(picked);
    const replies = [null, { path: "/a", fileCount: 2 }, { ok: false, error: "unreadable" }, { path: "" }];
    const results = [];
    for (const reply of replies) results.push(await pickFolder(bridge({ pickFolder: async () => reply })));
    expect(results).toEqual([
      { ok: true, path: null },
      { ok: true, path: "/a", fileCount: 2 },
      { ok: false, error: "unreadable" },
      { ok: false, error: "invalid", reported: true },
    ]);
    expect(picked).toHaveBeenCalledOnce();
    expect(report).toHaveBeenCalledOnce();
  });

  it("tell dropped files from dropped folders", async () => {
    const inspect = (reply: unknown) =>
      bridge({ inspectFolder: async () => reply, droppedFolder: async () => reply });
    const notFolder = inspect({ ok: false, error: "not_folder" });
    expect(await classifyDroppedItem(file, inspect({ path: "/b", fileCount: 0 }))).toEqual({
      ok: true,
      kind: "folder",
      path: "/b",
    });
    expect(await classifyDroppedItem(file, notFolder)).toEqual({ ok: true, kind: "file", path: "/a" });
    expect(await takeDroppedFolder(file, notFolder)).toEqual({ ok: false, error: "not_folder" });
    const noPath = bridge({ inspectFolder: fails, pathForFile: () => "" });
    expect(await classifyDroppedItem(file, noPath)).toEqual({ ok: false });
  });

  it("never fail", async () => {
    expect(await openFolder("/a", bridge({}))).toEqual({ ok: false, error: "unavailable" });
    expect(await openFolder("/a", bridge({ openFolder: fails }))).toMatchObject({
      error: "invalid",
      reported: true,
    });
    expect(await pickDocuments(bridge({ pickDocuments: async () => null }))).toEqual({
      ok: true,
      documents: [],
    });
    expect(await pickDocuments(bridge({ pickDocuments: fails }))).toEqual({ ok: false, error: "invalid" });
    expect(report).toHaveBeenCalledTimes(2);
  });
});
