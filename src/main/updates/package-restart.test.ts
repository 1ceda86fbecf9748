import { type ChildProcess, spawn } from "node:child_process";
import { copyFile, mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { START_AT_LOGIN_FLAG } from "../app/arguments";
import type { HostWindow, MessageOptions } from "../host";
import { watchPackageRestart } from "./package-restart";

let folder: string;
let running: ChildProcess;
const told: unknown[] = [];
const quitListeners: (() => void)[] = [];
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-package-"));
  await copyFile("/bin/sleep", join(folder, "mivo"));
  running = spawn(join(folder, "mivo"), ["60"]);
  await new Promise((resolve) => running.once("spawn", resolve));
  told.length = 0;
});
afterEach(async () => {
  for (const quit of quitListeners.splice(0)) quit();
  running.kill();
  await rm(folder, { recursive: true });
});

/** Watches with a person who gives these answers, one to each question. */
async function watchWith(...answers: readonly (number | Promise<number>)[]): Promise<MessageOptions[]> {
  const questions: MessageOptions[] = [];
  const argv = ["mivo", "app", START_AT_LOGIN_FLAG, "--x"];
  await watchPackageRestart({
    platform: "linux",
    app: {
      packaged: true,
      argv,
      on: (_, listener) => {
        quitListeners.push(listener as () => void);
        return () => {};
      },
      relaunch(args) {
        if (questions.length === 1 && answers.length > 1) throw new Error("not now");
        told.push(args);
      },
      quit: () => void told.push("quit"),
    },
    window: { on: () => () => {}, isVisible: () => false } as unknown as HostWindow,
    dialogs: {
      async showMessage(_, options) {
        questions.push(options);
        return { button: (await answers[questions.length - 1]) ?? 1 };
      },
    },
    runningProgram: `/proc/${running.pid}/exe`,
    pollMs: 10,
  });
  return questions;
}

/** Puts another version in the place of the running one, as a package manager does. */
async function update(): Promise<void> {
  await copyFile("/bin/sleep", join(folder, "mivo.new"));
  await rename(join(folder, "mivo.new"), join(folder, "mivo"));
}
const aWhile = () => new Promise((resolve) => setTimeout(resolve, 100));

it("restarts into a newer version when the person agrees, and asks again when it could not", async () => {
  const questions = await watchWith(0, 0);
  await aWhile();
  expect(questions).toEqual([]);
  await update();
  await vi.waitFor(() => expect(told).toEqual([["app", "--x"], "quit"]));
  expect(questions).toHaveLength(2);
  expect(questions[0]).toMatchObject({
    message: "Mivo was updated, restart to finish",
    buttons: ["Restart now", "Later"],
  });
});

it("asks once when the person wants to go on", async () => {
  const questions = await watchWith(1);
  await update();
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  await aWhile();
  expect([questions.length, told]).toEqual([1, []]);
});

it("takes the question back when the app quits", async () => {
  const questions = await watchWith(new Promise<number>(() => {}));
  await update();
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  for (const quit of quitListeners) quit();
  expect(questions[0]?.signal?.aborted).toBe(true);
});
