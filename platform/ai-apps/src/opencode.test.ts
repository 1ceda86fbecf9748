import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { Readable, Writable } from "node:stream";
import { client, ndJsonStream } from "@agentclientprotocol/sdk";
import { expect, it } from "vitest";
import { startModelServer } from "./model-server";
import { openCodeEnvironment } from "./opencode";

const PACKAGE = dirname(createRequire(import.meta.url).resolve("opencode-ai/package.json"));
const OPENCODE = join(PACKAGE, "../.bin/opencode");

it("lets the real OpenCode answer and use its tools without an account", async () => {
  const folder = mkdtempSync(join(tmpdir(), "opencode-"));
  const model = await startModelServer();
  const app = spawn(OPENCODE, ["acp"], {
    cwd: folder,
    env: { ...process.env, ...openCodeEnvironment(folder, model.url) },
    stdio: ["pipe", "pipe", "inherit"],
  });
  try {
    writeFileSync(join(folder, "notes.txt"), "a line of notes");
    await client()
      .onRequest("session/request_permission", ({ params }) => ({
        outcome: { outcome: "selected", optionId: params.options[0]?.optionId ?? "" },
      }))
      .connectWith(
        ndJsonStream(
          Writable.toWeb(app.stdin) as WritableStream<Uint8Array>,
          Readable.toWeb(app.stdout) as ReadableStream<Uint8Array>,
        ),
        async (agent) => {
          await agent.request("initialize", { protocolVersion: 1, clientCapabilities: {} });
          const session = await agent.buildSession(folder).start();
          await session.prompt("good morning");
          expect(await session.readText()).toContain("You said: good morning");
          const path = join(folder, "made.txt");
          await session.prompt(`tool write ${JSON.stringify({ filePath: path, content: "written" })}`);
          expect(await session.readText()).toContain("The tool answered");
          expect(readFileSync(path, "utf8")).toBe("written");
        },
      );
  } finally {
    app.kill();
    await model.close();
    rmSync(folder, { recursive: true, force: true });
  }
});
