/*
 * Runs one real broker on a socket in a temporary folder and talks to it as a client would, with
 * stub handlers behind it. Helpers send raw text or a well-formed request and collect what comes
 * back until the connection closes. The tests share the broker and its mocks, and one-time
 * behaviour is used up within the test that sets it.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { type CuaBroker, startCuaBroker } from "./broker";

const SECRET = "a".repeat(64);
const folder = mkdtempSync(join(tmpdir(), "mivo-broker-"));
const reported = vi.fn(async () => {});
const request = vi.fn(async (method: string): Promise<unknown> => method);
const typeSecret = vi.fn(async (): Promise<"typed"> => "typed");
let broker: CuaBroker;

beforeAll(async () => {
  observeHandledErrors(reported);
  const prepare = async () => ({ ready: true, explained: false });
  const resetSessions = async () => {};
  broker = await startCuaBroker(join(folder, "s"), SECRET, { prepare, resetSessions, request, typeSecret });
});
// Clears the recorded calls but keeps the implementations, so the stubs still answer.
beforeEach(() => void vi.clearAllMocks());
afterAll(async () => {
  await broker.stop();
  rmSync(folder, { recursive: true });
});

const send = (text: string): Promise<string> =>
  new Promise((resolve, reject) => {
    let answer = "";
    const socket = connect(broker.path).setEncoding("utf8").on("error", reject);
    // The answer is complete only at the close, since it may come in several parts.
    socket.on("data", (part) => (answer += part)).on("close", () => resolve(answer));
    socket.write(text);
  });
const ask = async (method: string, more: object = { channel: randomUUID() }): Promise<unknown> =>
  JSON.parse(await send(`${SECRET}\n${JSON.stringify({ method, ...more })}\n`));
const secretFor = (text: string) => ({ channel: randomUUID(), params: { text } });
const FAILED = { error: "Computer-use bridge request failed" };

// 129 characters without a line break are one more than the broker waits for. The second text has
// a complete first line of the right length, but not the right secret.
it.each([
  ["a text without an end", "a".repeat(129)],
  ["another secret", `${"b".repeat(64)}\n{"method":"native/reset"}\n`],
])("turns away %s", async (_name, text) => {
  expect(await send(text)).toBe("error\n");
  expect(request).not.toHaveBeenCalled();
});

it("serves the application's Runtime, and each conversation by its name", async () => {
  expect(await ask("native/reset", {})).toEqual({ result: {} });
  expect(await ask("tools/list")).toEqual({ result: "tools/list" });
  // Without a channel the request is parsed but never reaches the handler. Its method is known by
  // then, so the error is reported, once.
  expect(await ask("tools/list", {})).toEqual(FAILED);
  expect(reported).toHaveBeenCalledTimes(1);
});

it("types a password only while nothing else happens, and tells no report of it", async () => {
  let finish = (_: unknown) => {};
  // Holds the click open, so that it still counts as in flight when the password comes.
  request.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  const click = ask("tools/call");
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
  expect(await ask("session/type-secret", secretFor("x"))).toEqual({ result: "computer_use_unavailable" });
  finish("clicked");
  expect(await click).toEqual({ result: "clicked" });

  let typed = (_: "typed") => {};
  typeSecret.mockImplementationOnce(() => new Promise((resolve) => (typed = resolve)));
  const typing = ask("session/type-secret", secretFor("x"));
  await vi.waitFor(() => expect(typeSecret).toHaveBeenCalled());
  expect(await ask("tools/call")).toEqual({ error: "Computer-use bridge is busy" });
  // Closing a session is let through even during the typing.
  expect(await ask("session/close")).toEqual({ result: "session/close" });
  typed("typed");
  expect(await typing).toEqual({ result: "typed" });

  typeSecret.mockRejectedValueOnce(new Error("x"));
  expect(await ask("session/type-secret", secretFor("x"))).toEqual(FAILED);
  // Neither the busy reply nor the failed typing was reported.
  expect(reported).not.toHaveBeenCalled();
});
