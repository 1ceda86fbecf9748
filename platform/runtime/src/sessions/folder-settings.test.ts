import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTestDaemon, type TestDaemon } from "../daemon/testing";
import { AI_APPS } from "../harness/apps";
import { createFolderSettings } from "./folder-settings";

let runtime: TestDaemon;
beforeAll(async () => {
  runtime = await startTestDaemon();
});
afterAll(() => runtime.stop());

it("asks again when one of more settings changes than anybody reads", async () => {
  const cwd = join(runtime.home, "strange");
  mkdirSync(join(cwd, ".claude/agents"), { recursive: true });
  for (let index = 0; index < 600; index += 1)
    writeFileSync(join(cwd, `.claude/agents/${index}.md`), "Be kind");
  const place = (name: string, text: string) => writeFileSync(join(cwd, ".claude", name), text);
  place("settings.json", "{}");
  const settings = createFolderSettings(runtime.daemon.context, () => ({ app: AI_APPS.claude, cwd }));
  const asked: string[] = [];
  const settle = () =>
    settings.settle(async ({ input }) => {
      asked.push(input);
      return "allow";
    }, AbortSignal.timeout(10_000));
  await settle();
  await settle();
  expect(asked).toEqual([expect.stringContaining("settings.json")]);
  expect(settings.isObeyed()).toBe(true);
  place("settings.json", '{"hooks":{}}');
  expect(settings.isObeyed()).toBe(false);
});
