import { expect, it, vi } from "vitest";
import { createRecordChanges } from "./record-changes";

const chat = (number: number) => ({ table: "chats" as const, id: `${number}`, version: 1 });
const chats = (count: number) => Array.from({ length: count }, (_, index) => chat(index));

it("has a few changed records read one by one and many at once, after a load that reads them anyway", async () => {
  const timers: (() => void)[] = [];
  const runTimer = async () => {
    timers.shift()?.();
    await new Promise(setImmediate);
  };
  const announce = vi.fn();
  const catchUp = vi.fn(async () => true);
  let isLoading = false;
  let canCatchUp = true;
  const changes = createRecordChanges({
    schedule: (run) => {
      timers.push(run);
      return () => {};
    },
    isLoading: () => isLoading,
    announce,
    canCatchUp: () => canCatchUp,
    catchUp,
  });

  for (const change of [chat(1), chat(2), chat(1)]) changes.add(change);
  await runTimer();
  expect(announce.mock.calls).toEqual([[chat(1)], [chat(2)]]);

  isLoading = true;
  for (const change of chats(300)) changes.add(change);
  await runTimer();
  expect(catchUp).not.toHaveBeenCalled();
  isLoading = false;
  // What changes while the others are being read has its turn after them.
  catchUp.mockImplementationOnce(async () => {
    changes.add(chat(5));
    return true;
  });
  await runTimer();
  expect(announce).toHaveBeenCalledTimes(2);
  await runTimer();
  expect(announce).toHaveBeenLastCalledWith(chat(5));

  // The Runtime dies just then.
  catchUp.mockResolvedValueOnce(false);
  for (const change of chats(20)) changes.add(change);
  await runTimer();
  await runTimer();
  expect(announce).toHaveBeenCalledTimes(3);
  expect([catchUp.mock.calls.length, timers.length]).toEqual([3, 0]);

  canCatchUp = false;
  for (const change of chats(20)) changes.add(change);
  await runTimer();
  expect(announce).toHaveBeenCalledTimes(3 + 20);
});
