import { expect, it } from "vitest";
import type { HostWindow } from "../host";
import { reviveCrashedPage } from "./crashed-page";

it("brings a crashed page back, says so once when it crashes again at once, and then waits for an answer", async () => {
  let now = 0;
  let reloads = 0;
  let crash = () => {};
  const answers: (() => void)[] = [];
  const page = {
    on: (_event: string, listener: () => void) => {
      crash = listener;
    },
    isDestroyed: () => false,
    reload: () => {
      reloads += 1;
    },
  };
  const showMessage = () =>
    new Promise<{ button: number }>((resolve) => answers.push(() => resolve({ button: 0 })));
  reviveCrashedPage({ page, isVisible: () => true } as unknown as HostWindow, { showMessage }, () => now);

  const crashAt = async (time: number) => {
    now = time;
    crash();
    await new Promise((resolve) => setImmediate(resolve));
    return { reloads, told: answers.length };
  };
  expect(await crashAt(0)).toEqual({ reloads: 1, told: 0 });
  expect(await crashAt(3_600_000)).toEqual({ reloads: 2, told: 0 });
  expect(await crashAt(3_601_000)).toEqual({ reloads: 3, told: 1 });
  expect(await crashAt(3_602_000)).toEqual({ reloads: 3, told: 1 });
  answers[0]?.();
  await expect.poll(() => reloads).toBe(4);
});
