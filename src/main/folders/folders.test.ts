/*
 * Drives the folder channels through the page's requests, with real folders in a temporary
 * directory and scripted dialogs, shell and Runtime tools. A test sets `chosen` and `answers`,
 * makes a call, and reads the effects from the recorded lists and counters. beforeEach wires
 * everything anew, so nothing recorded carries over from one test to the next.
 */
import { createHmac } from "node:crypto";
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GRANT_KEY_FILE } from "@mivo/node/folder-proof";
import type { Channel } from "@mivo/shared/bridge/channels";
import { callerOver, type ToolResult } from "@mivo/shared/runtime/calling/call";
import type { ToolArguments } from "@mivo/shared/runtime/calling/history-provenance";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { openRootsDatabase } from "../account/roots-database";
import type { HostWindows, OpenOptions } from "../host";
import { observeHandledErrors } from "../process/errors";
import type { RecordListener } from "../runtime/records-runtime";
import { testChannels } from "../runtime/testing";
import { wireFolderChannels } from "./channels";
import { createPicker } from "./dialogs";
import { wireFolderGrants } from "./grants";

const ADA = { user_id: "ada", organization_id: "org" };

let home: string;
let runtimeDirectory: string;
let call: (channel: Channel, payload?: unknown) => Promise<unknown>;
/** What the person chooses in the next dialog. */
let chosen: readonly string[] | null;
let dialogs: OpenOptions[];
let opened: string[];
let reported: string[];
let toolCalls: [string, ToolArguments][];
/** Answers of the Runtime's tools; without one a tool refuses. */
let answers: Record<string, (args: never) => unknown>;
let roots: ReturnType<typeof openRootsDatabase>;
let reconnected: RecordListener;
let reloads: number;
let departures: number;

beforeEach(async () => {
  // The temporary directory may itself lie behind a link. Grants resolve links, so the expected
  // paths must start from the real one.
  home = await realpath(await mkdtemp(join(tmpdir(), "mivo-folders-")));
  runtimeDirectory = join(home, "runtime");
  [chosen, dialogs, opened, reported, toolCalls, reloads] = [null, [], [], [], [], 0];
  // Only the site of a report is kept; the tests compare sites, not messages.
  observeHandledErrors(async (_, { site }) => void reported.push(site));
  // By default the Runtime accepts a folder under the name it was asked for, and says that its
  // folders changed.
  answers = { workspace_grant: ({ folder }: { folder: string }) => ({ folder, changed: true }) };
  const tools = callerOver({
    connectionEpoch: () => 0,
    async callTool({ name, arguments: args = {} }: { name: string; arguments?: ToolArguments }) {
      toolCalls.push([name, args]);
      // Looked up at each call, so a test can change `answers` halfway through; a tool without an
      // answer gives an error result.
      const answer = answers[name]?.(args as never);
      return (answer ? { structuredContent: answer } : { isError: true, content: [] }) as ToolResult;
    },
  });

  const { channels, call: request } = testChannels();
  call = request;
  const listen = (listener: RecordListener) => {
    // Keeps the listener, so that a test can play a reconnection by calling it.
    reconnected = listener;
  };
  departures = 0;
  roots = openRootsDatabase({ tools, listen }, () => {
    departures += 1;
  });
  // With no window at all, the dialog is shown without a parent.
  const windows = { focused: () => null, all: () => [] } as unknown as HostWindows;
  const showOpen = async (_: unknown, options: OpenOptions) => {
    dialogs.push(options);
    // null plays a cancelled dialog, while an empty list plays one that was confirmed with nothing
    // in it.
    return { cancelled: !chosen, paths: chosen ?? [] };
  };
  wireFolderChannels({
    channels,
    tools,
    runtimeDirectory,
    database: roots.database,
    picker: createPicker(windows, { showOpen }, "linux"),
    shell: {
      async openPath(path) {
        opened.push(path);
        // An empty text means that the folder was opened; any other text is the reason why it was
        // not.
        return path.endsWith("broken") ? "no program" : "";
      },
    },
    grantPickedFolder: wireFolderGrants({
      channels,
      tools,
      runtimeDirectory,
      rootsReloaded: () => {
        reloads += 1;
      },
      // This folder does not exist at first, so a test can see that it gets made.
      documents: () => join(home, "Documents"),
    }),
  });
});
afterEach(async () => {
  observeHandledErrors(async () => {});
  await rm(home, { recursive: true });
});

describe("a picked folder", () => {
  it("is granted as what it really is, with a proof that the Runtime can check", async () => {
    const plans = join(home, "plans");
    // The subfolder "old" is there to show that it is left out of the count of 3.
    await mkdir(join(plans, "old"), { recursive: true });
    for (const name of ["a", "b", "c"]) await writeFile(join(plans, name), "");
    await symlink(plans, join(home, "link"));
    // The link is picked, but the reply and the grant must both name the folder it leads to.
    chosen = [join(home, "link")];

    expect(await call("mivo:pick-folder", home)).toEqual({ path: plans, fileCount: 3 });
    expect(dialogs).toEqual([{ properties: ["openDirectory", "createDirectory"], defaultPath: home }]);
    const [, grant] = toolCalls[0] ?? [];
    const { source, folder, at, proof } = grant as Record<string, unknown>;
    const key = await readFile(join(runtimeDirectory, GRANT_KEY_FILE));
    expect([source, folder]).toEqual(["picker", plans]);
    // The proof is computed here a second time, without the code under test: an HMAC with SHA-256
    // over the JSON list of source, folder and time, in that order, keyed with the bytes of the
    // key file.
    expect(proof).toBe(
      createHmac("sha256", key)
        .update(JSON.stringify([source, folder, at]))
        .digest("hex"),
    );
    expect(reloads).toBe(1);
  });

  // Each row holds a title, the name picked inside the home folder, the Runtime's answer, the
  // expected reply and the expected reports. The empty name in the last row picks the home folder
  // itself, so the path is fine and the refusal comes from the Runtime naming "/" instead.
  it.each<[string, string, (args: never) => unknown, unknown, readonly string[]]>([
    ["that is a file", "file", () => ({}), { ok: false, error: "not_folder" }, []],
    ["that is gone", "gone", () => ({}), { ok: false, error: "unreadable" }, []],
    [
      "that the Runtime answers with another one",
      "",
      () => ({ folder: "/", changed: true }),
      { ok: false, error: "unreadable", reported: true },
      ["main.folder.grant"],
    ],
  ])("%s is refused", async (_, name, answer, reply, sites) => {
    await writeFile(join(home, "file"), "");
    answers = { workspace_grant: answer };
    chosen = [join(home, name)];
    expect(await call("mivo:pick-folder")).toEqual(reply);
    // No refusal may announce a reload, as the Runtime's folders have not changed.
    expect([reported, reloads]).toEqual([sites, 0]);
  });

  it("may have been dropped, which a script cannot say", async () => {
    for (const name of ["dropped", "named"]) await mkdir(join(home, name));
    expect(await call("mivo:dropped-folder", join(home, "dropped"))).toMatchObject({ fileCount: 0 });
    // Both folders exist, so what tells them apart is whether the page was given the path.
    expect(await call("mivo:dropped-folder", join(home, "named"))).toEqual({ ok: false, error: "invalid" });
    // Only the dropped folder reached the Runtime.
    expect(toolCalls).toHaveLength(1);
  });

  it("is none when the person closes the dialog", async () => {
    expect(await call("mivo:pick-folder")).toBe(null);
    // An empty start path is refused as a request. That is the one report expected below; closing
    // the dialog is no error and adds none.
    expect(await call("mivo:pick-folder", "")).toEqual({ ok: false, error: "invalid" });
    expect(reported).toEqual(["main.folder.pick.request"]);
  });
});

it("makes the folder for documents when it is needed", async () => {
  const documents = join(home, "Documents");
  expect(await call("mivo:documents-folder")).toEqual({ ok: true, folder: documents });
  expect(toolCalls[0]?.[1]).toMatchObject({ source: "documents", folder: documents });
  // Now the grant itself fails, although the folder was made by the call before.
  answers = {};
  expect(await call("mivo:documents-folder")).toEqual({ ok: false, error: "unavailable" });
});

it("tells what was picked to be shared", async () => {
  await writeFile(join(home, "a.txt"), "");
  // The picker drops the empty path, so three chosen paths give two documents.
  chosen = [join(home, "a.txt"), "", home];
  expect(await call("mivo:pick-documents")).toEqual({
    ok: true,
    documents: [
      { path: join(home, "a.txt"), kind: "file" },
      { path: home, kind: "folder" },
    ],
  });
  // A missing file is an ordinary refusal here, without the details of the error.
  chosen = [join(home, "gone")];
  expect(await call("mivo:pick-documents")).toEqual({ ok: false, error: "unreadable" });
  chosen = [];
  expect(await call("mivo:pick-documents")).toBe(null);
});

describe("opening a folder", () => {
  // Plays one tool with two uses: a question for folders gets the list, and any other action gets
  // version 7 and no account.
  const accountFolders = (folders: readonly string[]) => (args: { action: { kind: string } }) => ({
    result: args.action.kind === "folders" ? { folders } : { version: 7, account: null },
  });
  const open = (path: string) => call("mivo:open-folder", path);

  it("is for those of the signed-in account", async () => {
    answers = { local_account: accountFolders(["/plans", "/broken"]) };
    // The tool would already list "/plans", but no account has been selected yet.
    expect(await open("/plans")).toEqual({ ok: false, error: "refused" });
    // Selecting an equal copy of the account gives false, so accounts are compared by their
    // content and not by identity.
    expect([roots.select(ADA), roots.select({ ...ADA }), roots.select(null)]).toEqual([true, false, false]);
    expect(departures).toBe(1);
    roots.select(ADA);
    // Waits for the selection to come through before the recorded calls are read.
    expect(await roots.owner()).toEqual(ADA);
    // The version 7 from the tool's answer comes back as if_version in the selection.
    expect(toolCalls.findLast(([name]) => name === "local_account")).toEqual([
      "local_account",
      { action: { kind: "select", account: ADA, if_version: 7 } },
    ]);

    expect(await open("/plans")).toEqual({ ok: true });
    expect(await open("/plans/")).toEqual({ ok: false, error: "refused" });
    expect(await open("/broken")).toEqual({ ok: false, error: "failed", reported: true });
    // The two refused requests never reached the shell, while the one that failed did.
    expect(opened).toEqual(["/plans", "/broken"]);
    answers.runtime_admin = () => ({ network: true });
    // "/plans" was opened before the tool began to answer that folders are on the network, and it
    // still opens. "/mounted" is asked about for the first time after that, and is refused.
    expect(await open("/plans")).toEqual({ ok: true });
    answers.local_account = accountFolders(["/mounted"]);
    expect(await open("/mounted")).toEqual({ ok: false, error: "refused" });

    // Cleared so that only the calls caused by the reconnection are counted.
    toolCalls.length = 0;
    reconnected(null);
    await roots.owner();
    expect(toolCalls.filter(([name]) => name === "local_account")).toHaveLength(2);
  });

  it("is for a chat's own folder, unless that leads somewhere else", async () => {
    // Five ids for four allocations: `other` has no folder of its own and is paired with the one
    // named after `foreign`.
    const [real, linked, foreign, pending, other] = Array.from({ length: 5 }, () => `ses_${newUuidV7()}`);
    const folderOf = (chat?: string) => join(runtimeDirectory, "scratch", chat ?? "");
    // This also makes the "scratch" folder, which must exist before the link can be put in it.
    for (const chat of [real, foreign, pending]) await mkdir(folderOf(chat), { recursive: true });
    await symlink(home, folderOf(linked));
    const allocations = [
      { chat_id: real, folder: folderOf(real), pending: false },
      { chat_id: linked, folder: folderOf(linked), pending: false },
      { chat_id: other, folder: folderOf(foreign), pending: false },
      { chat_id: pending, folder: folderOf(pending), pending: true },
    ];
    answers = { chat_scratch: () => ({ allocations }) };
    const replies = await Promise.all(allocations.map(({ folder }) => open(folder)));
    const refused = { ok: false, error: "refused" };
    // In order: a chat's own folder opens; a link to elsewhere, a folder named after another chat
    // and an allocation still pending are refused.
    expect(replies).toEqual([{ ok: true }, refused, refused, refused]);
  });
});
