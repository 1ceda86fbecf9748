import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { createDesk } from "./desk";
import { createShell, markInFolder } from "./system";
import { startTestBus } from "./testing-bus";

it("has the desktop's file manager mark a file in its folder, and says where there is none", async () => {
  const calls: unknown[] = [];
  const { environment } = await startTestBus((...call) => {
    calls.push(call);
    return calls.length === 1 ? {} : undefined;
  });
  await markInFolder("/home/ana/My files/start.sh", environment);
  expect(calls).toEqual([["ShowItems", [["file:///home/ana/My%20files/start.sh"], ""]]]);
  await expect(markInFolder("/home/ana", environment)).rejects.toThrow();
  await expect(markInFolder("/home/ana", {})).rejects.toThrow();
});

it.skipIf(process.platform !== "linux")(
  "says when the system opens no address",
  async ({ onTestFinished }) => {
    const folder = await mkdtemp(join(tmpdir(), "openers-"));
    onTestFinished(() => rm(folder, { recursive: true }));
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv("PATH", folder);
    const shell = createShell(createDesk({ opened: [] } as never), true, () => null);
    await writeFile(join(folder, "xdg-open"), "#!/bin/sh\nexit 4\n", { mode: 0o755 });
    await new Promise<void>((resolve) => void shell.openExternal("https://mivo.example/", resolve));
  },
);
