import { randomUUID } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { LimitPolicySchema } from "@mivo/shared/records/hard-limit";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import {
  connectClient,
  readEvents,
  startTestDaemon,
  type TestClient,
  type TestDaemon,
} from "../daemon/testing";

const OWNER = { organization_id: "o", user_id: "u" };
const SCOPE = JSON.stringify([OWNER.organization_id, OWNER.user_id, "local"]);

let runtime: TestDaemon;
/** The file whose lines are the processes of Claude that were started in a test. */
let log: string;
/** Has the next one of them end at once. */
let fault: string;
let plans: string;
let key: string;

beforeAll(async () => {
  runtime = await startTestDaemon();
  const { home, daemon } = runtime;
  [log, fault, plans] = [join(home, "state/started"), join(home, "state/fault"), join(home, "plans")];
  const app = join(home, "commands/claude-agent-acp");
  const first = `\nrm "${fault}" 2>/dev/null && exit 1\necho "$$ $(readlink /proc/self/ns/pid)" >>"${log}"\n`;
  writeFileSync(
    app,
    readFileSync(app, "utf8").replace("\n", () => first),
  );
  const project = { version: 1, ...OWNER, name: "Plans", group_id: null, folder: plans };
  daemon.context.records.put("projects", "plans", project);
  const ada = { version: 1, ...OWNER, name: "Ada", engine: "claude", model: null };
  daemon.context.records.put("coworkers", "ada", ada);
});
afterAll(() => runtime.stop());
beforeEach(() => {
  key = randomUUID();
  rmSync(log, { force: true });
  rmSync(plans, { recursive: true, force: true, maxRetries: 10 });
  mkdirSync(plans);
});

const started = () => (existsSync(log) ? (readFileSync(log, "utf8").match(/.+/g) ?? []) : []);

/** Behind a fence a process has another number than outside. */
function numberOf(line = ""): number {
  const [own, fence] = line.split(" ");
  const isIt = (pid: string) => {
    try {
      const numbers = /^NSpid:.*$/m.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[0] ?? "";
      return readlinkSync(`/proc/${pid}/ns/pid`) === fence && numbers.endsWith(`\t${own}`);
    } catch {
      return false;
    }
  };
  return Number(fence ? readdirSync("/proc").find(isIt) : own);
}
const untilStarted = (count: number) =>
  vi.waitFor(() => {
    expect(started()).toHaveLength(count);
    const number = numberOf(started().at(-1));
    // Its place among all others may not be told yet.
    expect(number).toBeGreaterThan(0);
    return number;
  });
const untilEnded = (pid: number) => vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));

const write = (project_id: string | null, more: object = {}, { call }: Pick<TestClient, "call"> = runtime) =>
  call("get_ready", { key, harness: "claude", coworker_id: "ada", project_id, app_scope: SCOPE, ...more });

/** Sends the message as the page does; gives what the coworker says to it. */
async function send(project_id: string | null): Promise<readonly string[]> {
  const { call } = runtime;
  const about = { coworker_id: "ada", project_id, thread_id: project_id && key, title: "Hi" };
  const { session_id } = await call("spawn", {
    key,
    harness: "claude",
    model: "opus",
    app_scope: SCOPE,
    first_delivery: { ...about, message: "say Hello" },
  });
  return vi.waitFor(async () => {
    const said = await readEvents(call).saidIn(String(session_id));
    expect(said).not.toEqual([]);
    return said;
  });
}

describe("an AI app that gets ready while the first message is written", () => {
  it.each([null, "plans"])(
    "is taken by it, and nothing else is there before (project: %s)",
    async (project) => {
      const { context } = runtime.daemon;
      const conversations = join(runtime.home, "state/sessions/claude");
      const all = () => [
        context.records.list("chats", { limit: 100 }).length,
        context.sessions.list({ open: false, limit: 100 }).sessions.length,
        existsSync(conversations) && readdirSync(conversations).length,
        readdirSync(plans),
      ];
      const before = all();
      await write(project);
      await untilStarted(1);
      expect(all()).toEqual(before);
      expect(await send(project)).toEqual(["Hello"]);
      expect(started()).toHaveLength(1);
    },
  );

  const changes: readonly (readonly [string, () => () => unknown])[] = [
    [
      "a limit was set",
      () => {
        const { records } = runtime.daemon.context;
        const policy = LimitPolicySchema.parse({ commands: ["touch"] });
        const about = { version: 1, ...OWNER, coworker_id: "ada", project_id: null };
        records.put("hard_limits", "touch", { ...about, text: "Touch nothing", mode: "enforced", policy });
        return () => records.remove("hard_limits", "touch");
      },
    ],
    [
      "the project has another secret",
      () => {
        const secrets = vi.spyOn(runtime.daemon.context.projectSecrets, "variables");
        secrets.mockResolvedValue({ KEY: "another" });
        return () => secrets.mockRestore();
      },
    ],
    [
      "the AI app has another account",
      () => {
        runtime.daemon.context.harnesses.forget("claude");
        return () => {};
      },
    ],
  ];
  it.each(changes)("is ended and never used once %s", async (_, change) => {
    await write("plans");
    const early = await untilStarted(1);
    const undo = change();
    expect(await send("plans")).toEqual(["Hello"]);
    expect(started()).toHaveLength(2);
    await untilEnded(early);
    undo();
  });

  it.each([
    ["the page goes", ({ client }: TestClient) => client.close()],
    [
      "the person signs out",
      () => runtime.daemon.context.notices.publish({ type: "account", account: null, isAnother: true }),
    ],
    ["the person writes to somebody else", () => write("plans", { key: randomUUID(), harness: "codex" })],
  ])("ends when %s, and leaves no folder", async (_, end) => {
    const page = await connectClient(runtime.daemon);
    const chats = () => readdirSync(join(runtime.home, "runtime/scratch"));
    const before = chats();
    await write(null, {}, page);
    const early = await untilStarted(1);
    expect(chats()).toHaveLength(before.length + 1);
    await end(page);
    await untilEnded(early);
    expect(chats()).toEqual(before);
    page.client.close();
    expect(await send(null)).toEqual(["Hello"]);
  });

  it("leaves the folder of a message that is on its way", async () => {
    await write(null);
    const early = await untilStarted(1);
    const { folder } = await runtime.call("prepare_chat", { key });
    runtime.daemon.context.notices.publish({ type: "account", account: null, isAnother: true });
    await untilEnded(early);
    expect(existsSync(String(folder))).toBe(true);
  });

  it("says nothing of its own failures", async () => {
    writeFileSync(fault, "");
    await write(null);
    await vi.waitFor(() => expect(existsSync(fault)).toBe(false));
    expect(await send(null)).toEqual(["Hello"]);

    key = randomUUID();
    await write(null);
    process.kill(await untilStarted(2), "SIGKILL");
    expect(await send(null)).toEqual(["Hello"]);
  });
});
