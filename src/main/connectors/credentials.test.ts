/*
 * Checks over the two request channels that a copied secret gets where it belongs and turns up
 * nowhere else. Each test sets up its own handlers with serve, where the command-line tool is a
 * small shell script that keeps its input and arguments in a temporary folder, and the Runtime is
 * a function whose calls are recorded. The clipboard is a plain variable that is read at the time
 * of a request, so a test can change it between two requests. Reports and log lines gather in one
 * list, which is then searched for the secret.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { callerOver, type ToolResult } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { setLogLineSink } from "../process/log";
import { createProcessRunner } from "../process/runner";
import { testChannels } from "../runtime/testing";
import { registerCredentialsIpc } from "./credentials";

const SECRET = "s3cret-value-Xy";
/**
 * The Runtime's answer to "prepare" hands this out, and the tool must get it back unchanged, as an
 * argument for a secret or inside the JSON message for a password.
 */
const INTAKE = `intake_${"0".repeat(52)}`;
const ENTRY = { id: "0190c5a4-7d5e-7000-8000-000000000001" };

let folder: string;
let clipboard: string;
/** Everything that this process tells: reports, log lines, arguments, replies. */
let told: unknown[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-credentials-"));
  clipboard = SECRET;
  told = [];
  // Message and stack are copied by hand because JSON.stringify leaves out these fields of an
  // Error. A secret quoted there would otherwise escape the search.
  observeHandledErrors(async (error, context) => {
    const { message, stack, cause } = error as Error;
    told.push({ message, stack, cause, context });
  });
  setLogLineSink((line) => told.push(line));
});
// The observer and the sink belong to their modules and outlive a test, so both are replaced with
// ones that do nothing. Real timers come back even if the test that fakes them fails halfway.
afterEach(() => {
  vi.useRealTimers();
  observeHandledErrors(async () => {});
  setLogLineSink(() => {});
  rmSync(folder, { recursive: true, force: true });
});

/** Both channels over a tool that writes down its input and its arguments, and answers as told. */
function serve(answer: (args: Record<string, unknown>) => ToolResult | Promise<ToolResult>, script = "true") {
  const command = join(folder, "mivo");
  // The input is written down before the script of the case runs, so that script can read it back
  // and quote it. The arguments are joined by spaces and end in one line break, which the expected
  // text has to include.
  writeFileSync(command, `#!/bin/bash\ncat > ${folder}/stdin; echo "$*" >> ${folder}/arguments; ${script}\n`);
  chmodSync(command, 0o755);
  const calls: Record<string, unknown>[] = [];
  const { channels, call } = testChannels();
  const rememberSecret = vi.fn();
  registerCredentialsIpc(channels, {
    database: {
      // Only "p1" has a record. Another id still gives a successful read, but with an empty list,
      // which counts as no such project.
      get: async (_, id) => ({
        ok: true,
        records: id === "p1" ? [{ table: "projects", id, value: {} } as never] : [],
      }),
    },
    tools: callerOver({
      async callTool(request) {
        calls.push(request.arguments as Record<string, unknown>);
        return answer(request.arguments as Record<string, unknown>);
      },
    }),
    command,
    run: createProcessRunner({ PATH: process.env.PATH }, { logger: { debug() {}, warn() {} } }),
    rememberSecret,
    // A function and not the value itself, so that a change of the variable after serve still
    // counts.
    readClipboard: () => clipboard,
  });
  return {
    calls,
    rememberSecret,
    secrets: (request: object) => call("mivo:project-secrets", request),
    connector: (request: object) => call("mivo:connector-clipboard", request),
  };
}

describe("a project's secrets", () => {
  const names = { ok: true, names: ["API_KEY"] };
  // Answers "prepare" with an intake and everything else, here the "commit", with the list of
  // names.
  const runtime = ({ project_secret }: Record<string, unknown>): ToolResult => {
    const { action } = project_secret as { readonly action: string };
    return { structuredContent: { result: action === "prepare" ? { ok: true, intake: INTAKE } : names } };
  };
  const add = { action: "add", projectId: "p1", name: "API_KEY" };

  // Each row holds the title, extra request fields, the script's last command, the expected reply,
  // and optionally the exact input and arguments. Rows without the last two only have to show that
  // the secret came in by standard input.
  it.each<[string, object, string, object, string?, string?]>([
    ["a secret", {}, "true", names, `${SECRET}\r\n`, `secret set ${INTAKE}`],
    [
      "a password",
      { use: "sign_in" },
      "echo ok",
      names,
      JSON.stringify({ action: "set", reference: INTAKE, value: SECRET }),
      "__project-password",
    ],
    [
      "a password that the keychain refuses",
      { use: "sign_in" },
      "echo keychain",
      { ok: false, error: "keychain" },
    ],
    [
      "a crash that quotes the value",
      {},
      "cat $(dirname $0)/stdin >&2; exit 1",
      { ok: false, error: "failed" },
    ],
    ["a strange answer", { use: "sign_in" }, "cat $(dirname $0)/stdin", { ok: false, error: "failed" }],
  ])("reach the tool's standard input and nothing else: %s", async (_, more, script, reply, stdin, args) => {
    const { secrets, calls, rememberSecret } = serve(runtime, script);
    const answer = await secrets({ ...add, ...more });
    expect(answer).toEqual(reply);
    expect(rememberSecret).toHaveBeenCalledWith(SECRET);
    const input = readFileSync(join(folder, "stdin"), "utf8");
    const given = readFileSync(join(folder, "arguments"), "utf8");
    expect(input).toContain(SECRET);
    if (stdin) expect([input, given]).toEqual([stdin, `${args}\n`]);
    // The input is left out of this search on purpose, as it is the one place where the secret
    // must be.
    expect(JSON.stringify([told, calls, given, answer])).not.toContain(SECRET);
  });

  // The last column counts calls to the Runtime. An empty clipboard still costs one, since
  // "prepare" comes before the clipboard is read; the other two requests end before any call.
  it.each([
    ["a name that the Runtime keeps for itself", { ...add, name: "mivo_log" }, "invalid", 0],
    ["a project that is not there", { ...add, projectId: "p2" }, "refused", 0],
    ["an empty clipboard", add, "empty", 1],
  ])("are refused: %s", async (_, request, error, asked) => {
    clipboard = "";
    const { secrets, calls } = serve(runtime);
    expect(await secrets(request)).toEqual({ ok: false, error });
    expect(calls).toHaveLength(asked);
  });

  // A "forbidden" answer becomes the reply "refused" and leaves no report, whereas other errors
  // become "failed" with one.
  it("tell a refusal by the Runtime from a failure", async () => {
    const refusal = { code: "forbidden", message: "no" };
    const { secrets } = serve(() => ({ isError: true, structuredContent: refusal }));
    expect(await secrets({ action: "list", projectId: "p1" })).toEqual({ ok: false, error: "refused" });
    expect(told).toEqual([]);
  });
});

describe("a connector's secret", () => {
  const stored = (): ToolResult => ({ structuredContent: { result: { entry: ENTRY } } });
  const connector = { kind: "add", account_version: 2, definition: { name: "Mail" } };
  const key = { mode: "key", name: "API_KEY" };
  const capture = { kind: "capture", account_version: 2, mode: "key" };
  const save = { kind: "save", source: "captured", target: key, connector };
  const address = "https://mcp.test/?api_key=abcdef0123456789";

  // The first save fails because nothing was captured yet. The save for account version 3 fails
  // against a capture for version 2 but does not use it up, so the next one succeeds and still
  // sends the value from before the clipboard changed. That success drops the capture, and the
  // last save finds none.
  it("goes to the Runtime alone, from a capture that is used once", async () => {
    const { connector: request, calls } = serve(stored);
    expect(await request(save)).toBe(false);
    expect(await request(capture)).toBe(true);
    clipboard = "something else";
    expect(await request({ ...save, connector: { ...connector, account_version: 3 } })).toBe(false);
    expect(await request({ ...save, receipt: true })).toEqual(ENTRY);
    expect(calls).toEqual([
      { action: "connector_store", connector: { ...connector, keys: { API_KEY: SECRET } } },
    ]);
    expect(await request(save)).toBe(false);
  });

  it("is forgotten after a minute, and when it is discarded", async () => {
    // This has to come before the capture, or its timer would be a real one that the advanced
    // clock does not reach. 61 seconds lie just past the limit of 60.
    vi.useFakeTimers();
    const { connector: request } = serve(stored);
    await request(capture);
    vi.advanceTimersByTime(61_000);
    expect(await request(save)).toBe(false);
    await request(capture);
    expect(await request({ kind: "discard" })).toBe(true);
    expect(await request(save)).toBe(false);
  });

  it("may be the connector's address", async () => {
    clipboard = address;
    const { connector: request, calls } = serve(stored);
    const target = { mode: "address", headers: { "x-team": "a" } };
    // With "clipboard" as its source, a save needs no capture before it. The target names no type
    // of transport, so "http" is filled in.
    expect(await request({ ...save, source: "clipboard", target })).toBe(true);
    const transport = { type: "http", url: address, headers: { "x-team": "a" } };
    expect(calls[0]?.connector).toEqual({ ...connector, definition: { name: "Mail", transport } });
  });

  // One reason for each row: one character above the limit of 4096, nothing at all, no https, a
  // user name in the address, and an address with no secret in it.
  it.each([
    ["key", "x".repeat(4097)],
    ["key", ""],
    ["address", "http://mcp.test/?api_key=abcdef0123456789"],
    ["address", "https://ada@mcp.test/?api_key=abcdef0123456789"],
    ["address", "https://mcp.test/"],
  ])("is no %s: %s", async (mode, text) => {
    clipboard = text;
    expect(await serve(stored).connector({ ...capture, mode })).toBe(false);
  });

  it("stays out of the report of a failure, and can be saved again after it", async () => {
    let isDown = true;
    const { connector: request } = serve(({ connector }) => {
      // The error quotes the whole connector, key included, so the test would notice if the
      // original error were reported in place of the general one.
      if (isDown) throw new Error(`cannot store ${JSON.stringify(connector)}`);
      return stored();
    });
    await request(capture);
    expect(await request(save)).toBe(false);
    expect(told).toHaveLength(1);
    expect(JSON.stringify(told)).not.toContain(SECRET);
    isDown = false;
    // A failed save keeps the capture and clears its mark of being saved, so the same value can be
    // sent again without a new copy.
    expect(await request(save)).toBe(true);
  });
});
