/*
 * Runs runEngineCommand against real sh processes that stand in for the engines' programs. logIn's
 * runner ignores the command and arguments chosen and runs the test's own words, but hands the
 * options on, so listeners and replies work as they would in use. The tests then compare the
 * result, and the last output heard, with what the words wrote and how they exited.
 */
import {
  ANTIGRAVITY_SIGN_IN_EXPIRY,
  ANTIGRAVITY_SIGN_IN_REFUSAL,
} from "@mivo/shared/engines/antigravity-sign-in";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { expect, it } from "vitest";
import { createProcessRunner, type ProcessRunner } from "../process/runner";
import { type CommandRunners, runEngineCommand } from "./login";

const run = createProcessRunner(process.env);

/** Signs in with a shell's words in place of every command; `code` is pasted once something was said. */
function logIn(engine: EngineId, words: string, code?: string) {
  const said: string[] = [];
  const shell: ProcessRunner = (_command, _args, options) => run("sh", ["-c", words], options);
  const runners: CommandRunners = { tool: "mivo", runtime: shell, openCode: shell, engine: shell };
  const context = { runners, platform: "linux" as const, environment: {}, log() {} };
  const result = runEngineCommand(context, {
    action: "login",
    engine,
    onOutput(output, reply) {
      // The reply goes out with the first output only, while `said` is still empty. Without a code
      // nothing is submitted, which login.ts treats as a different ending.
      if (said.length === 0 && code !== undefined) reply?.(`${code}\n`);
      said.push(output);
    },
  });
  return result.then((ended) => [ended, said.at(-1)]);
}

/**
 * Goes to stderr because an Antigravity failure is read from there, while Cursor's frames below
 * are read from stdout.
 */
const tell = (line: object) => `echo '${JSON.stringify(line)}' >&2`;
const frame = (fields: object) => `echo '${JSON.stringify({ auth: "cursor_sdk", ...fields })}'`;
const address = "https://127.0.0.1/loginDeepControl?challenge=c";

// `ok` means that the command ran to its end, so an unexplained exit 1 after a code is still { ok:
// true, code: 1 }.
it.each<[string, EngineId, string, string | undefined, object]>([
  [
    "nobody brought a code in time",
    "antigravity",
    `${tell(ANTIGRAVITY_SIGN_IN_EXPIRY)}; exit 1`,
    undefined,
    { ok: false, error: "expired" },
  ],
  [
    "the code was refused",
    "antigravity",
    `echo code?; read code; ${tell(ANTIGRAVITY_SIGN_IN_REFUSAL)}; exit 1`,
    "4/0",
    { ok: false, error: "invalid_grant" },
  ],
  ["it failed in another way", "antigravity", "echo code?; read code; exit 1", "4/0", { ok: true, code: 1 }],
  ["the app does not have", "vibe", "exit 0", undefined, { ok: false, error: "unsupported" }],
  ["Cursor did not say who is signed in", "cursor", "exit 0", undefined, { ok: false, error: "failed" }],
])("tells of a sign-in that %s", async (_name, engine, words, code, expected) => {
  expect((await logIn(engine, words, code))[0]).toEqual(expected);
});

it("passes on nothing of Cursor's sign-in but its address", async () => {
  const words = `echo a secret; ${frame({ type: "login_url", url: address })}; ${frame({ type: "status", status: "signed_in" })}`;
  expect(await logIn("cursor", words)).toEqual([{ ok: true, code: 0 }, address]);
});

it("keeps the beginning and the end of what a sign-in says", async () => {
  const [, said] = await logIn("claude", "echo begin; head -c 40000 /dev/zero | tr '\\0' x; echo end");
  expect(said).toMatch(/^begin\nx+end\n$/);
  // 8000 characters from the beginning and 8000 from the end remain of the 40,010 that were
  // written.
  expect(said).toHaveLength(16_000);
});
