/*
 * Follows one explanation from a missing window, through two callers who run into the time limit,
 * to a late confirmation after which calls pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { HostWindow } from "../host";
import { createExplanation, EXPLANATION_LIMIT_MS } from "./explanation";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("is shown once, and counts also when it is read late", async () => {
  let window: HostWindow | undefined;
  let confirm = (_: unknown) => {};
  const show = vi.fn(() => new Promise((resolve) => (confirm = resolve)));
  const continued = vi.fn(async () => {});
  const explanation = createExplanation({ window: () => window, show, continued });
  // Without a window nothing is remembered, so a later call can still show it.
  expect(await explanation.explain()).toBe(false);
  expect(show).not.toHaveBeenCalled();

  window = {} as HostWindow;
  const [one, other] = [explanation.explain(), explanation.explain()];
  await vi.advanceTimersByTimeAsync(EXPLANATION_LIMIT_MS);
  // The third call comes after the limit and gets the settled no, without a second showing.
  expect([await one, await other, await explanation.explain()]).toEqual([false, false, false]);
  confirm(undefined);
  await vi.waitFor(() => expect(continued).toHaveBeenCalledTimes(1));
  expect(await explanation.explain()).toBe(true);
  expect(show).toHaveBeenCalledTimes(1);
});
