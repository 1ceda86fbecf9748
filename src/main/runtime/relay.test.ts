import { afterEach, beforeEach, expect, it } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { createLineRunner } from "../process/line-runner";
import { createProcessRunner } from "../process/runner";
import { registerRelayIpc, relayCommands } from "./relay";
import { testChannels, testWindow } from "./testing";

const env = { PATH: process.env.PATH };
let reports: string[];

beforeEach(() => {
  reports = [];
  observeHandledErrors(async (_, { site }) => reports.push(site));
});
afterEach(() => observeHandledErrors(async () => {}));

/** The relay commands over a tool that is a script. */
function relay(script: string) {
  const opened: string[] = [];
  const bash = ["--norc", "-c", script, "mivo"];
  const commands = relayCommands(
    "mivo",
    (_, args, options) => createProcessRunner(env)("bash", [...bash, ...args], options),
    (_, args, onLine) => createLineRunner(env)("bash", [...bash, ...args], onLine),
    async (url) => void opened.push(url),
  );
  const { channels, call } = testChannels();
  const [first, second] = [testWindow(), testWindow()];
  registerRelayIpc(channels, commands, () => [first.window, second.window]);
  return { call, opened, first, second };
}

const verification = (complete: string | null, uri = "https://relay.test/device") =>
  `echo '${JSON.stringify({ type: "verification", verification_uri: uri, verification_uri_complete: complete, user_code: "AB-12" })}'; echo please confirm;`;

it("signs in once for all who ask, and takes the relay over when the person says so", async () => {
  const { call, opened, first, second } = relay(`${verification("https://relay.test/device?code=AB-12")}
    echo '{"type":"replacement","runtime":{"runtime_id":"r1"}}'; read answer
    [ "$answer" = '{"replace":true}' ] && echo '{"type":"result","state":"online"}'`);
  expect(await call("mivo:relay-login", { replace: true })).toEqual({ ok: false, error: "failed" });
  const logins = [call("mivo:relay-login"), call("mivo:relay-login")];
  while (first.pushed.length < 2) await new Promise((resolve) => setTimeout(resolve, 5));
  // Somebody who comes back to the settings has missed the question.
  logins.push(call("mivo:relay-login"));
  expect(await call("mivo:relay-login", { replace: "yes" })).toEqual({ ok: false, error: "failed" });
  expect(await call("mivo:relay-login", { replace: true })).toEqual({ ok: true, state: "connecting" });
  expect(await Promise.all(logins)).toEqual(Array(3).fill({ ok: true, state: "online" }));
  expect(opened).toEqual(["https://relay.test/device?code=AB-12"]);
  const question = ["mivo:relay-verification", { type: "replacement", runtime: { runtime_id: "r1" } }];
  expect(first.pushed).toEqual([["mivo:relay-verification", { userCode: "AB-12" }], question, question]);
  expect(second.pushed).toEqual(first.pushed);
});

it.each([
  ["an address that is no web page", `${verification(null, "file:///etc/passwd")} exit 1`, "failed", 1],
  ["a refusal", `${verification(null)} echo '{"type":"error","code":"access_denied"}'; exit 1`, "denied", 0],
  ["a code that ran out", `echo '{"type":"error","code":"expired_token"}'; exit 1`, "expired", 0],
  ["a result and a crash", `echo '{"type":"result","state":"online"}'; exit 1`, "failed", 1],
])("says how signing in failed: %s", async (name, script, error, reported) => {
  const { call, opened } = relay(script);
  expect(await call("mivo:relay-login")).toEqual({ ok: false, error });
  expect(reports).toEqual(Array(reported).fill("main.relay.login"));
  expect(opened).toEqual(name === "a refusal" ? ["https://relay.test/device"] : []);
});

it.each([
  [`echo '{"state":"online","since":3}'`, { ok: true, state: "online" }, []],
  ["exit 1", { ok: false }, []],
  ["echo online", { ok: false }, ["main.relay.status"]],
])("reads the relay's status from %s", async (script, reply, reported) => {
  const { call } = relay(script);
  expect(await call("mivo:relay-status")).toEqual(reply);
  expect(reports).toEqual(reported);
});
