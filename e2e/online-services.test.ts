import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";

const program = join(import.meta.dirname, "../dist/services/services.js");
const started: ChildProcess[] = [];

let folder = "";
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-services-"));
});
afterAll(async () => {
  for (const child of started) child.kill();
  await rm(folder, { recursive: true, force: true });
});

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  server.close();
  await once(server, "close");
  return Object(address).port;
}

it("serve every running Mivo until the last one ends, whoever started first", async () => {
  const port = await freePort();
  let output = "";
  const start = () => {
    const args = [program, "--port", String(port), "--folder", folder];
    const child = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit", "ipc"] });
    child.stdout?.on("data", (text) => (output += text));
    started.push(child);
    return child;
  };
  const readKeys = () =>
    fetch(`http://127.0.0.1:${port}/oidc/jwks`).then(
      (answer) => answer.text(),
      () => "",
    );

  const first = start();
  await expect.poll(readKeys).toContain("keys");
  const keys = await readKeys();
  const second = start();
  await expect.poll(() => output).toContain("printed where the first Mivo was started");

  first.disconnect();
  await once(first, "exit");
  await expect.poll(readKeys).toBe(keys);
  second.disconnect();
  await once(second, "exit");
  expect(await readKeys()).toBe("");
});
