/*
 * Takes one driver through an unconfirmed explanation, a stop during loading, a restore and normal
 * use. The module is a stub whose loading the test finishes by hand. The steps build on each
 * other, so their order matters.
 */
import { expect, it, vi } from "vitest";
import { createComputerUseDriver, type EmbeddedDriver } from "./driver";

const READY = { explain: false, prompt: false };

it("gives up what was begun before it stopped, and can be used again", async () => {
  const embedded = {
    start: vi.fn(async () => {}),
    stop: vi.fn(async () => {}),
    destroy: vi.fn(),
    request: async (method: string) => method,
  } satisfies EmbeddedDriver;
  let finishLoading = () => {};
  const load = vi.fn(
    () =>
      new Promise<EmbeddedDriver>((resolve) => {
        finishLoading = () => resolve(embedded);
      }),
  );
  const explain = vi.fn(async () => false);
  const driver = createComputerUseDriver({
    platform: "linux",
    enabled: true,
    load,
    explain,
    authorize: async () => false,
  });
  expect(await driver.prepare({ explain: true, prompt: true })).toEqual({ ready: false, explained: false });
  expect(load).not.toHaveBeenCalled();

  const early = driver.prepare(READY);
  // The load is still pending here, so the module arrives only to be stopped and destroyed.
  const stopping = driver.stop();
  finishLoading();
  await expect(early).rejects.toThrow("Computer-use host is stopping");
  await stopping;
  expect(embedded.destroy).toHaveBeenCalledTimes(1);
  expect(embedded.start).not.toHaveBeenCalled();
  expect(await driver.prepare(READY)).toEqual({ ready: false, explained: false });

  await driver.restore();
  // Both calls join one start, hence the single `start` expected below.
  const [one, other] = [driver.prepare(READY), driver.prepare(READY)];
  // The restore dropped the first load, so this finishes a second one.
  finishLoading();
  expect([await one, await other]).toEqual([
    { ready: true, explained: false },
    { ready: true, explained: false },
  ]);
  expect(embedded.start).toHaveBeenCalledTimes(1);
  expect(await driver.request("tools/list", {})).toBe("tools/list");
});
