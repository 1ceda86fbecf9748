/*
 * Moves a hand-set clock, in minutes, through the limiter's sliding hour.
 */
import { expect, it } from "vitest";
import { createRateLimiter } from "./policy";

it("lets the same report out once an hour, and five of all kinds", () => {
  let minute = 0;
  const limiter = createRateLimiter(() => minute * 60_000);
  const admit = (at: number, key: string) => {
    minute = at;
    return limiter.admit(key);
  };
  for (const [at, key] of ["A", "B", "C", "D", "E"].entries())
    expect(admit(at, key)).toEqual({ send: true, dropped: 0 });
  expect(admit(5, "F")).toEqual({ send: false, dropped: 0 });
  expect(admit(30, "A")).toEqual({ send: false, dropped: 0 });
  // By minute 61 the entries of A (0) and B (1) have run out, and the answer carries both
  // refusals.
  expect(admit(61, "A")).toEqual({ send: true, dropped: 2 });
});
