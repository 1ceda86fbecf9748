import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type Services, startServices } from "../../../services/src/server";
import { confirmCode } from "../../../services/src/testing";
import { runCommandLine } from "../command-line/command-line";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder } from "../daemon/testing";
import { signInAtRelay } from "./sign-in";

// The service is asked every five seconds; here it is asked at once.
vi.mock("node:timers/promises", async (original) => {
  const timers = await original<typeof import("node:timers/promises")>();
  return { ...timers, setTimeout: () => timers.setTimeout(50) };
});

let home: string;
let services: Services;
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "mivo-relay-"));
  services = await startServices({ folder: join(home, "services") });
});
afterEach(async () => {
  await services.close();
  await removeFolder(home);
});

/** The Runtime's tool on one of the person's computers. */
function computer(name: string, { answer = "", onCode = async (_: string) => {} } = {}) {
  const environment = { MIVO_RUNTIME_DIR: join(home, name) };
  return async (args: string, input = "") => {
    const lines: string[] = [];
    const code = await runCommandLine(args.split(" "), {
      environment,
      readInput: () => input,
      readLine: async () => answer,
      writeError: () => {},
      write(line) {
        lines.push(line);
        const { verification_uri_complete } = line.startsWith("{") ? JSON.parse(line) : {};
        if (verification_uri_complete) void onCode(verification_uri_complete);
      },
    });
    return { code, lines: lines.map((line) => (line.startsWith("{") ? JSON.parse(line) : line)) };
  };
}

/** Follows the address as the person does: confirms the code, or not, and signs in. */
const person =
  (agrees: boolean) =>
  async (address: string): Promise<void> => {
    const done = await confirmCode(services.origin, address, agrees);
    expect(done).toContain(agrees ? "Your computer is signed in" : "Nothing was connected");
  };

const LOGIN = "relay login --json --confirm-replacement";
const stateOf = async (mivo: ReturnType<typeof computer>) =>
  (await mivo("relay status --json")).lines[0].state;

it("signs one computer in at a time, and asks before it takes the place of another", async () => {
  const office = computer("office", { onCode: person(true) });
  expect(await stateOf(office)).toBe("disabled");
  const relay = `${services.origin.replace("http", "ws")}/runtime`;
  expect((await office("__dev-relay", relay)).lines).toEqual(["ok"]);
  expect(await stateOf(office)).toBe("logged_out");
  expect(await office(LOGIN)).toMatchObject({
    code: 0,
    lines: [
      { type: "verification", user_code: expect.any(String) },
      { type: "result", state: "stopped" },
    ],
  });

  const hesitant = computer("home", { onCode: person(true), answer: '{"replace":false}' });
  await hesitant("__dev-relay", relay);
  const runtime = { runtime_id: expect.any(String), last_seen_at: expect.any(String) };
  expect((await hesitant(LOGIN)).lines.slice(1)).toMatchObject([
    { type: "replacement", runtime },
    { type: "kept", runtime },
  ]);
  expect([await stateOf(office), await stateOf(hesitant)]).toEqual(["stopped", "logged_out"]);

  const sure = computer("home", { onCode: person(true), answer: '{"replace":true}' });
  expect((await sure(LOGIN)).lines.at(-1)).toEqual({ type: "result", state: "stopped" });
  expect(await stateOf(office)).toBe("replaced");
  expect(await sure("relay logout")).toEqual({ code: 0, lines: [] });
  expect([await stateOf(office), await stateOf(sure)]).toEqual(["stopped", "logged_out"]);
  await services.close();
  expect(await stateOf(office)).toBe("backoff");
});

/** Ada signs in elsewhere, and is known from then on. */
async function adaElsewhere(): Promise<{ token: string; account: object }> {
  const token = await signInAtRelay(services.origin, (code) => {
    void person(true)(code.verification_uri_complete ?? "");
  });
  const { users } = JSON.parse(readFileSync(join(home, "services", "services.json"), "utf8"));
  return { token, account: { user_id: Object.keys(users)[0], organization_id: "o" } };
}

async function useAccount(daemon: Daemon, account: object | null): Promise<void> {
  const { call } = await connectClient(daemon);
  const { result } = await call("local_account", { action: { kind: "read" } });
  const { version } = result as { version: number };
  await call("local_account", { action: { kind: "select", account, if_version: version } });
}

it("reaches the Runtime of a computer that is signed in, until another takes its place", async () => {
  const relay = `${services.origin.replace("http", "ws")}/runtime`;
  const daemons: Daemon[] = [];
  const { token, account } = await adaElsewhere();
  const withDaemon = async (name: string, answer = "") => {
    const mivo = computer(name, { onCode: person(true), answer });
    await mivo("__dev-relay", relay);
    const daemon = (await startDaemon({ directory: join(home, name) })) as Daemon;
    daemons.push(daemon);
    await useAccount(daemon, account);
    return mivo;
  };
  try {
    const office = await withDaemon("office");
    expect(await stateOf(office)).toBe("logged_out");
    await office(LOGIN);
    await vi.waitFor(async () => expect(await stateOf(office)).toBe("online"));

    const elsewhere = await connectClient({ url: services.origin, token });
    const place = { collection: "marketplace_sources", id: "one" };
    // A text in which a letter may lie on the edge of two pieces.
    const value = { text: "å".repeat(100_000) };
    await elsewhere.call("records_put", { ...place, value });
    expect(await elsewhere.call("records_get", place)).toMatchObject({ value });
    expect(daemons[0]?.context.records.get(place.collection, place.id)?.value).toEqual(value);

    const other = await withDaemon("home", '{"replace":true}');
    await other(LOGIN);
    await vi.waitFor(async () =>
      expect([await stateOf(office), await stateOf(other)]).toEqual(["replaced", "online"]),
    );
    await expect(elsewhere.call("records_get", place)).rejects.toThrow();

    await other("relay logout");
    expect(await stateOf(other)).toBe("logged_out");
    await expect(connectClient({ url: services.origin, token })).rejects.toThrow();
  } finally {
    await Promise.all(daemons.map((daemon) => daemon.stop()));
  }
});

it.each([
  ["nobody", null],
  ["somebody else", { user_id: "bo", organization_id: "o" }],
])("leads from elsewhere to nothing once %s uses the computer", async (_, next) => {
  const { token, account } = await adaElsewhere();
  const office = computer("office", { onCode: person(true) });
  await office("__dev-relay", `${services.origin.replace("http", "ws")}/runtime`);
  const daemon = (await startDaemon({ directory: join(home, "office") })) as Daemon;
  try {
    await useAccount(daemon, account);
    await office(LOGIN);
    await vi.waitFor(async () => expect(await stateOf(office)).toBe("online"));
    const elsewhere = await connectClient({ url: services.origin, token });
    // Whose computer this is can only be said here.
    const select = { action: { kind: "select", account: null, if_version: 1 } };
    await expect(elsewhere.call("local_account", select)).rejects.toThrow("Unknown tool");

    await useAccount(daemon, next);
    await vi.waitFor(async () => expect(await stateOf(office)).toBe("logged_out"));
    await expect(elsewhere.call("records_list", { collection: "chats" })).rejects.toThrow();
    // It is over for good, and not until the person is back.
    await useAccount(daemon, account);
    expect(await stateOf(office)).toBe("logged_out");
    // Nor does the sign-in of somebody else lead here.
    await useAccount(daemon, { user_id: "bo", organization_id: "o" });
    expect((await office(LOGIN)).lines.at(-1)).toEqual({ type: "result", state: "logged_out" });
  } finally {
    await daemon.stop();
  }
});

it("leads from elsewhere to nothing for an account that somebody merely wrote into the store", async () => {
  const { account } = await adaElsewhere();
  const office = computer("office", { onCode: person(true) });
  await office("__dev-relay", `${services.origin.replace("http", "ws")}/runtime`);
  const daemon = (await startDaemon({ directory: join(home, "office") })) as Daemon;
  const ada = `UPDATE app_local_account SET account_json = '${JSON.stringify(account)}'`;
  try {
    daemon.context.database.exec(ada);
    expect((await office(LOGIN)).lines.at(-1)).toEqual({ type: "result", state: "stopped" });
    daemon.context.database.exec(`CREATE TRIGGER hers AFTER UPDATE ON app_local_account BEGIN ${ada}; END`);
    await useAccount(daemon, { user_id: "bo", organization_id: "o" });
    expect((await office(LOGIN)).lines.at(-1)).toEqual({ type: "result", state: "logged_out" });
  } finally {
    await daemon.stop();
  }
});

it("says that the person declined", async () => {
  const office = computer("office", { onCode: person(false) });
  await office("__dev-relay", `${services.origin.replace("http", "ws")}/runtime`);
  const { code, lines } = await office(LOGIN);
  expect([code, lines.at(-1)]).toEqual([1, { type: "error", code: "access_denied" }]);
});
