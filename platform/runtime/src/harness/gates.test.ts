import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { codexGate, openCodeGate } from "./gates";

const folder = mkdtempSync(join(tmpdir(), "mivo-gates-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** An address at which nobody answers any more. */
const gone = { url: "http://127.0.0.1:9/calls/x", folder, keepsOffWeb: false, hides: null };

it("refuses every call once the Runtime is gone, by a command", () => {
  const { hooks } = JSON.parse(codexGate(gone, {}).env?.CODEX_CONFIG ?? "");
  const { command } = hooks.PreToolUse[0].hooks[0];
  const { status, stderr } = spawnSync(command, { shell: true, input: "{}", encoding: "utf8" });
  expect([status, stderr]).toEqual([2, expect.stringContaining("Mivo cannot check the person's limits")]);
});

it("refuses every call once the Runtime is gone, by a plugin", async () => {
  const { env = {} } = openCodeGate(gone, { OPENCODE_CONFIG_CONTENT: '{"plugin":["own"]}' });
  const [own, plugin] = JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? "").plugin;
  expect(own).toBe("own");
  const program = `
    process.env.RUNTIME_GATE = ${JSON.stringify(gone.url)};
    const { MivoLimits } = await import(${JSON.stringify(plugin)});
    const hooks = await MivoLimits({ directory: "/" });
    await hooks["tool.execute.before"]({ tool: "bash", callID: "c" }, { args: {} });`;
  expect(spawnSync(process.execPath, ["--input-type=module", "-e", program]).status).toBe(1);
});
