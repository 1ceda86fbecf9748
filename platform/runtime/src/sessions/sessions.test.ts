import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SessionEvent } from "@mivo/shared/runtime/events";
import { StatusOutputSchema } from "@mivo/shared/runtime/status";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { Notice } from "../context";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { installScriptedApps } from "../harness/testing";
import { connectClient, type TestClient } from "../testing";

let home: string;
let environment: Record<string, string>;
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "mivo-apps-"));
  environment = await installScriptedApps(home);
}, 60_000);
afterAll(() => rmSync(home, { recursive: true, force: true }));

let directory: string;
let daemon: Daemon;
let client: TestClient;
let notices: Notice[];

async function start() {
  const started = await startDaemon({ directory, environment });
  if (!started) throw new Error("The folder has a daemon");
  daemon = started;
  daemon.context.notices.subscribe((notice) => notices.push(notice));
  client = await connectClient(daemon);
}

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), "mivo-sessions-"));
  notices = [];
  await start();
});
afterEach(async () => {
  await daemon.stop();
  rmSync(directory, { recursive: true, force: true });
});

const spawn = async (prompt: string, more: Record<string, unknown> = {}) => {
  const answer = await client.call("spawn", { cwd: directory, harness: "claude", prompt, ...more });
  return String(answer.session_id);
};
const statusOf = async (session_id: string) =>
  StatusOutputSchema.parse(await client.call("status", { session_id }));
const eventsOf = async (session_id: string) =>
  (await client.call("events", { session_id })).events as SessionEvent[];
const typesOf = async (id: string) => (await eventsOf(id)).map(({ type }) => type);
const untilState = (id: string, state: string) =>
  vi.waitFor(async () => expect((await statusOf(id)).state).toBe(state), { timeout: 15_000, interval: 20 });

describe("a session", () => {
  it("streams a text, keeps it as a whole and goes on with the next message", async () => {
    const id = await spawn("say good morning to everybody");
    await untilState(id, "done");
    const events = await eventsOf(id);
    expect(events.map(({ type }) => type)).toEqual(["user_message", "message_delivery", "text", "done"]);
    const text = events.find((event) => event.type === "text");
    const deltas = notices.filter((notice) => notice.type === "text_delta");
    expect(deltas.map(({ index }) => index)).toEqual(deltas.map((_, index) => index));
    expect(deltas.map(({ delta }) => delta).join("")).toBe(text?.payload.text);
    expect(new Set(deltas.map(({ message_id }) => message_id))).toEqual(new Set([text?.payload.message_id]));
    expect(await client.call("send", { session_id: id, message: "say again" })).toEqual({});
    await vi.waitFor(async () =>
      expect((await typesOf(id)).filter((type) => type === "done")).toHaveLength(2),
    );
    expect(await statusOf(id)).toMatchObject({ turns: 2, model: "sonnet" });
  });
});
