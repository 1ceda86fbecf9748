import { expect, it } from "vitest";
import type { HostWindow, MessageOptions } from "../host";
import { reviveCrashedPage } from "./crashed-page";

it("brings a crashed page back, says so when it crashes again at once, and then waits for an answer to a new message", async () => {
  let now = 0;
  let reloads = 0;
  let crash = () => {};
  const open = new Set<() => void>();
  const page = {
    on: (_event: string, listener: () => void) => {
      crash = listener;
    },
    isDestroyed: () => false,
    reload: () => {
      reloads += 1;
    },
  };
  let told = 0;
  const showMessage = (_window: HostWindow | null, { signal }: MessageOptions) =>
    new Promise<{ button: number }>((resolve) => {
      told += 1;
      const close = () => {
        open.delete(close);
        resolve({ button: 0 });
      };
      open.add(close);
      signal?.addEventListener("abort", close);
    });
  reviveCrashedPage({ page, isVisible: () => true } as unknown as HostWindow, { showMessage }, () => now);

  const crashAt = async (time: number) => {
    now = time;
    crash();
    await new Promise((resolve) => setImmediate(resolve));
    return { reloads, told, open: open.size };
  };
  expect(await crashAt(0)).toEqual({ reloads: 1, told: 0, open: 0 });
  expect(await crashAt(3_600_000)).toEqual({ reloads: 2, told: 0, open: 0 });
  expect(await crashAt(3_601_000)).toEqual({ reloads: 3, told: 1, open: 1 });
  // Hours later it is no crash at once, though nobody has answered.
  expect(await crashAt(7_200_000)).toEqual({ reloads: 4, told: 1, open: 1 });
  expect(await crashAt(7_201_000)).toEqual({ reloads: 4, told: 2, open: 1 });
  expect(await crashAt(7_202_000)).toEqual({ reloads: 4, told: 3, open: 1 });
  for (const answer of open) answer();
  await expect.poll(() => reloads).toBe(5);
});
