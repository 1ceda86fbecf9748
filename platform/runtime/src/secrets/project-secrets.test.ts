/*
 * Runs a project's secrets through a real test daemon: announced by a call, handed over on the
 * command line, committed by a second call. Both tests share the daemon and its project `plans`,
 * and their order matters, since the second one deletes the project and expects the first one's
 * value to go with it. What must stay hidden is looked for in the daemon's files and in the
 * command line's output.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { filesBelow } from "@mivo/node/files-below";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { runCommandLine } from "../command-line/command-line";
import { startTestDaemon } from "../daemon/testing";

const VALUE = "a-key-that-nobody-may-see";
const inFiles = { MIVO_SECRETS_BACKEND: "file" };
const { home, call, stop } = await startTestDaemon({ environment: inFiles });
afterAll(stop);
const directory = join(home, "runtime");

beforeAll(async () => {
  const value = { version: 1, organization_id: "o", user_id: "u", name: "Plans", folder: home };
  await call("records_put", { collection: "projects", id: "plans", value });
});

async function configure(request: object) {
  const project_secret = { project_id: "plans", ...request };
  const { result } = await call("runtime_admin", { action: "configure_project_secret", project_secret });
  return result as { readonly ok: boolean; readonly intake: string };
}

/**
 * Runs the command line within this process; normal output and errors land in the same list, so
 * `out: []` means that neither was written.
 */
async function mivo(input: string, ...args: string[]) {
  const out: string[] = [];
  const write = (line: string) => void out.push(line);
  const environment = { MIVO_RUNTIME_DIR: directory, ...inFiles };
  const code = await runCommandLine(args, {
    environment,
    readInput: () => input,
    readLine: async () => input,
    write,
    writeError: write,
  });
  return { code, out };
}

it("gives a value to the coworkers of its project, and shows it nowhere", async () => {
  const add = { action: "prepare", operation: "add", name: "API_KEY" };
  const { intake } = await configure(add);
  // No value has come for this intake yet. The failed commit uses it up all the same, which is why
  // a second one is prepared.
  expect(await configure({ action: "commit", intake })).toEqual({ ok: false, error: "failed" });
  const next = await configure(add);
  // The line end is not part of the value: the digest further down is made without it.
  expect(await mivo(`${VALUE}\r\n`, "secret", "set", next.intake)).toEqual({ code: 0, out: [] });
  const names = { ok: true, names: ["API_KEY"], signInNames: [] };
  expect(await configure({ action: "commit", intake: next.intake })).toEqual(names);
  expect(await configure(add)).toEqual({ ok: false, error: "invalid" });

  // The coworker prints a digest instead of the value, which proves that the variable arrived
  // without putting the value into the stored events. `printf %s` adds no line end that would
  // change the digest.
  const first_delivery = {
    coworker_id: "ada",
    project_id: "plans",
    thread_id: null,
    title: "Hi",
    message: 'run printf %s "$API_KEY" | sha256sum',
  };
  const { session_id } = await call("spawn", { cwd: home, harness: "claude", first_delivery });
  const find = (type: SessionEvent["type"]) =>
    vi.waitFor(async () => {
      const events = (await call("events", { session_id })).events as SessionEvent[];
      // A rejection makes `waitFor` ask again until an event of this type is there.
      return events.find((event) => event.type === type)?.payload ?? Promise.reject(new Error(type));
    });
  const { request_id } = (await find("permission_request")) as { request_id: string };
  await call("send", { session_id, permission_reply: { request_id, decision: "allow" } });
  const digest = createHash("sha256").update(VALUE).digest("hex");
  expect(JSON.stringify(await find("tool_result"))).toContain(digest);

  const readable = (await filesBelow(directory)).filter((file) => readFileSync(file).includes(VALUE));
  expect(readable).toEqual([]);
  const modes = (await filesBelow(join(directory, "secrets"))).map((file) => statSync(file).mode & 0o777);
  // The folder holds the key and the one committed value, both readable and writable for their
  // owner alone.
  expect(modes).toEqual([0o600, 0o600]);
});

it("keeps a password as it is, replaces it, and forgets all with the project", async () => {
  const prepare = (operation: string) =>
    configure({ action: "prepare", operation, name: "SHOP", use: "sign_in" });
  // The order counts: `replace` is refused for a name that is not there yet.
  for (const [operation, value] of [
    ["add", " with spaces \n"],
    ["replace", "another"],
  ] as const) {
    const { intake } = await prepare(operation);
    expect(intake).toMatch(/^pw_/);
    const request = JSON.stringify({ action: "set", reference: intake, value });
    expect(await mivo(request, "__project-password")).toEqual({ code: 0, out: ["ok"] });
    expect(await configure({ action: "commit", intake })).toMatchObject({ signInNames: ["SHOP"] });
  }
  // A reference shaped like a path must fail, and the message about it must not repeat the value
  // that came along.
  const wrong = await mivo(
    JSON.stringify({ action: "set", reference: "../../x", value: VALUE }),
    "__project-password",
  );
  expect(wrong.code).toBe(1);
  expect(wrong.out.join()).not.toContain(VALUE);
  expect(await configure({ action: "remove", name: "SHOP", use: "sign_in" })).toMatchObject({
    signInNames: [],
  });

  // The project was put once and not changed since, so its version is still 1.
  await call("records_delete", { collection: "projects", id: "plans", if_version: 1 });
  // With the project go the value of `API_KEY` from the first test and both passwords of `SHOP`;
  // the key stays.
  expect(readdirSync(join(directory, "secrets"))).toEqual(["key"]);
  await expect(configure({ action: "list" })).rejects.toMatchObject({ data: { code: "forbidden" } });
});
