/*
 * Drives runAppCommand in-process, with arrays for the terminal's output and a temporary folder
 * for the state. Each test gets an empty folder of its own, and within a test the folder is all
 * that links one run to the next, so a sign-in in one call shows up in the status of a later one.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { CursorLoginUrlSchema } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { afterEach, beforeEach, expect, it } from "vitest";
import { runAppCommand } from "./app-command";
import { type Condition, changeCondition } from "./condition";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ai-apps-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Plays one start of an app. The input ends after the given text, so a sign-in cannot wait for
 * more, and browserMs of 1 gives the 0.001 s in the timeout message. Arguments are split at single
 * spaces, so none can contain one.
 */
async function run(app: EngineId, args: string, input = "") {
  const output: string[] = [];
  const errors: string[] = [];
  const terminal = {
    write: (text: string) => void output.push(text),
    writeError: (text: string) => void errors.push(text),
    input: Readable.from([input]),
    browserMs: 1,
  };
  const code = await runAppCommand(app, args.split(" "), terminal, folder);
  return { code, output: output.join(""), errors: errors.join("") };
}

// Columns: app, arguments, typed input, the sign-in outcome set beforehand, exit code, and a part
// of the error output. An empty last column matches any error output.
it.each<[EngineId, string, string, Condition["sign_in"], number, string]>([
  ["claude", "login", "code#state\n", "accepted", 0, ""],
  ["claude", "login", "nonsense\n", "accepted", 1, "was not accepted"],
  ["codex", "login", "", "accepted", 0, ""],
  ["codex", "login", "", "timeout", 1, "sign-in did not answer within 0.001 s"],
  ["opencode", "auth login --standalone", "\x1b[B\rkey\r", "accepted", 0, ""],
  ["antigravity", "login", "4/word\n", "accepted", 0, ""],
  ["antigravity", "login", "4/word\n", "refused", 1, '{"code":"invalid_grant"}'],
  ["antigravity", "login", "", "expired", 1, '{"code":"antigravity_sign_in_expired"}'],
])("%s: %s with %j (%s) ends with %i", async (app, args, input, sign_in, code, errors) => {
  changeCondition(folder, app, { signed_in: false, sign_in });
  expect((await run(app, "status")).code).toBe(1);
  const login = await run(app, args, input);
  expect(login.code).toBe(code);
  expect(login.errors).toContain(errors);
  // The same code fits both commands: 0 means signed in, and a failed sign-in with 1 must leave
  // the app signed out, for which status also gives 1.
  expect((await run(app, "status")).code).toBe(code);
});

it("gets into a state, and out of it even where it answers nothing", async () => {
  await run("codex", "be broken");
  expect((await run("codex", "--version")).code).toBe(1);
  await run("codex", "be hanging");
  // This would never return if the health check came before the change of state.
  expect((await run("codex", "be well")).output).toBe("Codex now works as it should.\n");
  expect((await run("codex", "--version")).code).toBe(0);
});

it("gives Cursor's sign-in address as a frame that Mivo takes", async () => {
  const { output } = await run("cursor", "login --json");
  const [login, status] = output
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(CursorLoginUrlSchema.safeParse(login.url).success).toBe(true);
  expect(status).toEqual({ auth: "cursor_sdk", type: "status", status: "signed_in" });
});
