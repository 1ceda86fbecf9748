import { expect, it } from "vitest";
import { createCoalescedRun, createSerialQueue } from "./serial-queue";

it("tells whoever asked that their job failed, and goes on with the next", async () => {
  const enqueue = createSerialQueue();
  const done: string[] = [];
  const step = (name: string) => async () => {
    await Promise.resolve();
    done.push(name);
    return name;
  };
  const failed = enqueue(() => Promise.reject(new Error("full disk")));
  const next = Promise.all([enqueue(step("first")), enqueue(step("second"))]);
  await expect(failed).rejects.toThrow("full disk");
  expect(await next).toEqual(["first", "second"]);
  expect(done).toEqual(["first", "second"]);
});

it("runs once more for all that asked meanwhile, and reports a run that failed", async () => {
  const reported: unknown[] = [];
  let runs = 0;
  const run = createCoalescedRun(
    async () => {
      runs += 1;
      await Promise.resolve();
      if (runs === 1) throw new Error("gone");
    },
    (error) => void reported.push(error),
  );
  const first = run();
  await Promise.resolve();
  await Promise.all([first, run(), run(), run()]);
  expect(runs).toBe(2);
  expect(reported).toEqual([new Error("gone")]);
});
