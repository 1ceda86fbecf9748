/*
 * Follows a coworker's request to use the computer through a test daemon and the application's
 * broker and control, with mocks only where the screen would be. The setup starts the broker,
 * binds the control to the daemon, selects an account and then tells the daemon where the broker
 * listens. Tests start sessions whose message names a tool to use, and read the outcome from the
 * session's events. The daemon, the control and the mocks' recorded calls are shared, so the order
 * of steps matters.
 */
import { join } from "node:path";
import type { ConnectorListSchema, ConnectorToggle } from "@mivo/shared/connectors/store";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { z } from "zod";
import { type CuaBroker, startCuaBroker } from "../../../../src/main/computer-use/broker";
import { createComputerUseControl } from "../../../../src/main/computer-use/control";
import { startTestDaemon } from "../daemon/testing";

const OWNER = { organization_id: "o", user_id: "u" };
const BROWSER = { key: "/usr/bin/fox", name: "Fox" };
const { home, daemon, call, stop } = await startTestDaemon();
let broker: CuaBroker;
const control = createComputerUseControl();

// The screen, as far as the Runtime sees it.
const prepare = vi.fn(async ({ explain }: { readonly explain: boolean }) => {
  // A preparation that explains also acknowledges through the control, as if the person had read
  // the explanation.
  if (explain) await control.acknowledge();
  return { ready: true, explained: explain };
});
const resetSessions = vi.fn(async () => {});
const answerOf = (text: string) => ({ content: [{ type: "text", text }] });
/**
 * Listing gives no tools, and every other method succeeds at once with "Clicked." until a test
 * replaces this.
 */
const request = vi.fn(
  async (method: string, _params: unknown, _channel: string): Promise<unknown> =>
    method === "tools/list" ? { tools: [] } : answerOf("Clicked."),
);

/**
 * Keeps the text it was given, so a test can compare what reached the screen with what the
 * coworker was told.
 */
const typeSecret = vi.fn(async (_channel: string, _text: string) => "typed" as const);

beforeAll(async () => {
  // Broker, control and daemon all have to hold this same secret.
  const secret = "a".repeat(64);
  broker = await startCuaBroker(join(home, "s"), secret, { prepare, resetSessions, request, typeSecret });
  const callTool = async ({ name, arguments: args }: { name: string; arguments: object }) => ({
    structuredContent: await call(name, args as Record<string, unknown>),
  });
  control.bind(callerOver({ callTool, connectionEpoch: () => 0 } as never), () => secret);
  await call("local_account", { action: { kind: "select", account: OWNER, if_version: 0 } });
  const host = { computer_use: { path: broker.path, secret, provider: true } };
  const headers = { authorization: `Bearer ${daemon.token}`, "content-type": "application/json" };
  const told = { method: "POST", headers, body: JSON.stringify(host) };
  // Fails the setup at once if the daemon does not accept the broker's address, rather than
  // letting the tests fail later for a less obvious reason.
  expect((await fetch(`${daemon.url}/app/computer-use-host`, told)).status).toBe(204);
});
afterAll(async () => {
  // The broker is still undefined if the setup failed before starting it, and the daemon has to be
  // stopped even then.
  await broker?.stop();
  await stop();
});

const store = async (kind: string, more: object = {}) =>
  (await call("runtime_admin", { action: "connector_store", connector: { kind, ...more } })).result;

/**
 * Starts a new session with its first message and returns the session's id. The scope names the
 * same owner as the account selected in the setup.
 */
async function begin(message: string, project_id: string | null = null): Promise<string> {
  const first_delivery = { coworker_id: "ada", project_id, thread_id: null, title: "Hi", message };
  const app_scope = JSON.stringify([OWNER.organization_id, OWNER.user_id, "local"]);
  const session = { cwd: home, harness: "claude", mode: "auto", app_scope, first_delivery };
  return (await call("spawn", session)).session_id as string;
}
const eventsOf = async (session_id: string) =>
  (await call("events", { session_id })).events as SessionEvent[];
/**
 * waitFor repeats the callback while it throws, so the expectation serves as the condition: the
 * events are returned as text once the turn is done or interrupted.
 */
async function saidIn(session: string): Promise<string> {
  return vi.waitFor(async () => {
    const events = await eventsOf(session);
    expect(events.some(({ type }) => type === "done" || type === "interrupted")).toBe(true);
    return JSON.stringify(events);
  });
}
/**
 * Arrives at the broker as the tool "click" with the arguments x 1 and y 2, as checked further
 * down.
 */
const CLICK = 'use cua-driver click {"x":1,"y":2}';

it("gives the screen to one coworker at a time, where the person turned it on, until they stop it", async () => {
  // Before the connector is turned on, the coworker does not even find the server, and nothing
  // reaches the screen.
  expect(await saidIn(await begin(CLICK))).toContain("No server cua-driver");
  expect(request).not.toHaveBeenCalled();

  const { built_ins } = (await store("list")) as z.output<typeof ConnectorListSchema>;
  const [computer] = built_ins;
  const scope = { kind: "coworker", id: "ada" };
  // The change has to name the version it is based on, so the current one is read first.
  const { version } = (await store("list_scope", { scope })) as ConnectorToggle;
  const change = {
    account_version: 1,
    connector_id: computer?.id,
    scope,
    if_version: version,
    enabled: true,
  };
  await store("set_scope", change);
  // Turning it on tells what it means, once.
  await vi.waitFor(async () => expect(await control.retry()).toBe(true));
  // Turning the connector on led to exactly one preparation, and that one explained itself.
  expect(prepare.mock.calls.map(([{ explain }]) => explain)).toEqual([true]);

  const session = await begin(CLICK);
  // The order counts here: the control prepares for the session that was just begun, hands its id
  // back as the notice, and after that has nothing more to prepare.
  expect(await control.prepare()).toBe(true);
  expect(await control.remember(session)).toBe(session);
  expect(await control.notice()).toBe(session);
  expect(await control.prepare()).toBe(false);
  expect(await saidIn(session)).toContain("Clicked.");
  // The channel is the session's id without its prefix: the session "ses_abc" would use the
  // channel "abc".
  const [, params, channel] = request.mock.calls.find(([method]) => method === "tools/call") ?? [];
  expect([params, `ses_${channel}`]).toEqual([{ name: "click", arguments: { x: 1, y: 2 } }, session]);
  // With the turn, the screen is free again.
  await vi.waitFor(() => expect(resetSessions).toHaveBeenCalledTimes(1));

  // A coworker who waits for the screen is stopped, and the others hear that it is taken.
  let finish = (_: unknown) => {};
  // A tool call now stays open until finish is called, which keeps the coworker's turn going and
  // the screen taken. Listing must still answer, or the turn would not get as far as the click.
  request.mockImplementation((method) =>
    method === "tools/list" ? Promise.resolve({ tools: [] }) : new Promise((resolve) => (finish = resolve)),
  );
  const busy = await begin(CLICK);
  await vi.waitFor(async () =>
    expect(await call("status", { session_id: busy })).toMatchObject({ uses_computer: true }),
  );
  // The second coworker is told at once and its turn ends; it does not queue for the screen.
  expect(await saidIn(await begin(CLICK))).toContain("A teammate is using the computer");

  // They may use a browser that the person allows; a question without an answer ends with their turn.
  const inAMinute = () => Date.now() + 60_000;
  const yes = vi.fn(async () => true);
  expect(await control.authorize(BROWSER, inAMinute(), yes)).toBe(true);
  // The second request is granted from the first answer, which is why the person was asked only
  // once.
  expect(await control.authorize(BROWSER, inAMinute(), yes)).toBe(true);
  expect(yes).toHaveBeenCalledTimes(1);
  expect(await control.browsers()).toEqual([BROWSER]);
  const waiting = control.authorize({ ...BROWSER, key: "/other" }, inAMinute(), () => new Promise(() => {}));
  // Joins the question that is already open for "/other". Its own callback would say yes, so the
  // false expected below shows that it was not used.
  const other = control.authorize({ ...BROWSER, key: "/other" }, inAMinute(), yes);

  await call("cancel", { session_id: busy, origin: "person" });
  // The second reset belongs to the cancelled turn, as the first did to the turn that finished by
  // itself.
  await vi.waitFor(() => expect(resetSessions).toHaveBeenCalledTimes(2));
  expect(await other).toBe(false);
  // Completes the click only after the cancellation; its result must not appear in the events of
  // the session.
  finish(answerOf("Too late."));
  expect(await call("status", { session_id: busy })).not.toHaveProperty("uses_computer");
  expect(JSON.stringify(await eventsOf(busy))).not.toContain("Too late");
  // The earlier yes does not help once nobody uses the computer, although the browser is still on
  // the list until it is removed below.
  expect(await control.authorize(BROWSER, inAMinute(), yes)).toBe(false);
  // Left without waiting on purpose, since the callback behind it never answers.
  void waiting;

  await control.removeBrowser(BROWSER.key);
  expect(await control.browsers()).toEqual([]);
});

it("types a project's password for a coworker, who never sees it", async () => {
  // The project belongs to the selected account, and its id is what begin passes along with the
  // message.
  const value = { version: 1, ...OWNER, name: "Plans", folder: home };
  await call("records_put", { collection: "projects", id: "plans", value });
  const type = 'use mivo_runtime type_secret {"name":"SHOP"}';
  expect(await saidIn(await begin(type, "plans"))).toContain("The project has no such password");
  // Supplies the password inside the daemon, so the same message that was refused before now
  // succeeds.
  vi.spyOn(daemon.context.projectSecrets, "password").mockResolvedValue("geheim");
  const said = await saidIn(await begin(type, "plans"));
  expect(said).toContain("typed");
  expect(said).not.toContain("geheim");
  // One entry proves two things: the password was typed exactly as stored, and the first attempt
  // typed nothing.
  expect(typeSecret.mock.calls.map(([, text]) => text)).toEqual(["geheim"]);
});

it("answers nobody but the application", async () => {
  // As long as the real secret but made of other letters, so the refusal is due to the value and
  // not the length.
  const proof = "b".repeat(64);
  await expect(call("app_computer_use", { action: "acknowledge", proof })).rejects.toThrow(
    "application alone",
  );
});
