import { describe, expect, it } from "vitest";
import { fieldFates } from "../values/field-fates";
import { CHANNELS, REQUEST_CHANNELS } from "./channels";
import { CodeTerminalRequestSchema, CodeTerminalResultSchema } from "./code-terminal";
import { ComputerUseRequestSchema, MacPermissionsStatusSchema } from "./computer-use";
import {
  AppVersionSchema,
  ConnectionResultSchema,
  ConnectionSchema,
  RailSchema,
  UpdateStatusSchema,
  WindowStateSchema,
} from "./contract";
import { BadgeRequestSchema, NotificationRequestSchema } from "./desktop";
import { FolderReplySchema, LocalPathRequestSchema, PickDocumentsReplySchema } from "./folders";
import { PowerStampsSchema } from "./power-stamps";
import { ViewFrameRegisterSchema, ViewFrameReplySchema } from "./view-frames";

const connection = { url: "http://127.0.0.1:4100", token: "t" };

it("gives every bridge member one channel", () => {
  const members = Object.values(CHANNELS).flatMap((use) => Object.values(use));
  expect(new Set(members).size).toBe(members.length);
  expect(REQUEST_CHANNELS).toContain("mivo:dictation");
  expect(REQUEST_CHANNELS).not.toContain("mivo:power-event");
});

it.each([
  ["connection", ConnectionSchema, { ...connection, computer: { id: "a", name: "b" } }, "dropped"],
  ["rail", RailSchema, { rail: true }, "dropped"],
  ["update", UpdateStatusSchema, { state: "manual", path: "/a", command: "install /a" }, "dropped"],
  ["power stamps", PowerStampsSchema, { suspend: null, resume: 1 }, "dropped"],
  ["terminal reply", CodeTerminalResultSchema, { status: "paste" }, "dropped"],
  ["terminal request", CodeTerminalRequestSchema, { command: "ls" }, "refused"],
  ["view frame", ViewFrameRegisterSchema, { mount_id: "m", origin: "http://127.0.0.1:1" }, "refused"],
  ["view frame reply", ViewFrameReplySchema, { ok: true, frame_id: "f" }, "refused"],
  ["folder", FolderReplySchema, { path: "/a", fileCount: 0 }, "refused"],
  ["documents", PickDocumentsReplySchema, { ok: true, documents: [{ path: "/a", kind: "file" }] }, "refused"],
  ["badge", BadgeRequestSchema, { count: 0 }, "refused"],
  ["computer use", ComputerUseRequestSchema, { action: "prepare", locale: "en" }, "refused"],
  [
    "macOS permissions",
    MacPermissionsStatusSchema,
    {
      notifications: "granted",
      microphone: "restricted",
      computer: { accessibility: true, screenRecording: true, restart: false },
    },
    "refused",
  ],
])("knows what becomes of an undeclared field: %s", (_name, schema, sample, fate) => {
  expect(new Set(Object.values(fieldFates(schema, sample)))).toEqual(new Set([fate]));
});

describe("the Runtime connection", () => {
  it.each([
    ["http://127.0.0.1:4100", true],
    ["https://127.0.0.1/mcp", true],
    ["http://127.0.0.1:4100/", false],
    ["http://127.0.0.1", false],
    ["http://localhost:4100", false],
    ["https://127.0.0.1:4100", false],
    ["http://127.0.0.1:4100@example.org", false],
  ])("may be at %s: %s", (url, accepted) => {
    expect(ConnectionSchema.safeParse({ ...connection, url }).success).toBe(accepted);
  });

  it("reads a failure with its resource before one without", () => {
    const exhausted = { error: "full", code: "out_of_resources", resource: "disk" };
    expect(ConnectionResultSchema.parse(exhausted)).toEqual(exhausted);
    expect(ConnectionResultSchema.safeParse({ error: "full", code: "out_of_resources" }).success).toBe(false);
  });
});

it("fills in what an older main process leaves out of the window state", () => {
  expect(WindowStateSchema.parse({ maximised: true })).toEqual({
    maximised: true,
    fullScreen: false,
    zoom: 1,
    naturalScrolling: true,
  });
});

it.each([
  ["1.2.3", true],
  ["1.2.3-beta.4", true],
  ["1.2.3+build", true],
  ["1.2", false],
  ["v1.2.3", false],
])("takes %s for a version: %s", (version, accepted) => {
  expect(AppVersionSchema.safeParse(version).success).toBe(accepted);
});

it.each([
  ["https://127.0.0.1/Mivo-win-x64.exe", true],
  ["https://127.0.0.1/beta/Mivo-linux-x64.AppImage", true],
  ["https://127.0.0.1/stable/Mivo-linux-x64.deb", false],
  ["https://127.0.0.1/Mivo-win-x64.exe?a", false],
  ["https://example.org/Mivo-win-x64.exe", false],
  ["https://127.0.0.1.example.org/Mivo-win-x64.exe", false],
  ["http://127.0.0.1/Mivo-win-x64.exe", false],
])("offers %s as a download: %s", (downloadUrl, accepted) => {
  const failed = { state: "failed", stage: "download", failureId: 1, downloadUrl };
  expect(UpdateStatusSchema.safeParse(failed).success).toBe(accepted);
});

it.each([
  ["http://127.0.0.1:8000", true],
  ["http://127.0.0.1:8000/", false],
  ["http://127.0.0.1", false],
  ["http://127.0.0.1:80", false],
  ["https://127.0.0.1:8000", false],
  ["http://localhost:8000", false],
  ["http://a@127.0.0.1:8000", false],
  ["nowhere", false],
])("embeds a view from %s: %s", (origin, accepted) => {
  expect(ViewFrameRegisterSchema.safeParse({ mount_id: "m", origin }).success).toBe(accepted);
});

it.each([
  ["an ordinary command", "git log --oneline | head", true],
  ["the longest command", "a".repeat(32768), true],
  ["a longer command", "a".repeat(32769), false],
  ["nothing", "", false],
  ["a tab", "a\tb", false],
  ["a line break", "a\nb", false],
  ["a no-break space", "a\u00a0b", false],
  ["a zero-width joiner", "a\u200db", false],
  ["reversed writing", "a\u202eb", false],
  ["a Hangul filler", "a\u3164b", false],
  ["half a surrogate pair", "a\ud83d", false],
  ["an emoji", "echo 🎉", true],
])("opens a terminal with %s: %s", (_name, command, accepted) => {
  expect(CodeTerminalRequestSchema.safeParse({ command }).success).toBe(accepted);
});

it("refuses what a notification, a badge or a path cannot hold", () => {
  const notification = { kind: "result", title: "", body: "", sessionId: "s" };
  expect(NotificationRequestSchema.safeParse(notification).success).toBe(false);
  expect(BadgeRequestSchema.safeParse({ count: 2.5 }).success).toBe(false);
  expect(LocalPathRequestSchema.safeParse({ path: "/a\0b" }).success).toBe(false);
});
