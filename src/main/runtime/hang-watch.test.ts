/*
 * Drives `watchForHang` on fake timers, with a `fetch` whose `answers` flag decides between a
 * valid health reply and a timeout error. Only the reconnect count is checked.
 */
import { afterEach, expect, it, vi } from "vitest";
import { watchForHang } from "./hang-watch";

afterEach(() => void vi.useRealTimers());

it("connects anew as soon as a connected Runtime answers nobody, and leaves one alone that does", async () => {
  vi.useFakeTimers();
  const connection = { url: "http://127.0.0.1:1", token: "t" };
  const reconnect = vi.fn(async () => connection);
  let answers = true;
  const health = { pid: 1, started_at: "2027-01-01T00:00:00Z" };
  const fetch = async () => {
    if (!answers) throw new DOMException("late", "TimeoutError");
    return Response.json(health);
  };
  watchForHang({ current: async () => connection, reconnect }, fetch, () => false);
  // Looks fall at 10, 20 and 30 seconds, and each gets an answer.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(reconnect).not.toHaveBeenCalled();
  answers = false;
  // The look at 40 seconds fails on both of its requests, which makes one reconnect.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reconnect).toHaveBeenCalledTimes(1);
});
