/*
 * Checks pickCoworker's choice by id, its fallback by age, and its answer to an empty list.
 */
import { expect, it } from "vitest";
import { pickCoworker } from "./pick";

const row = (id: string, created_at?: number) => ({
  id,
  ...(created_at !== undefined && { created_at }),
});

it("picks the one asked for, or else the oldest", () => {
  const coworkers = [row("new"), row("b", 5), row("a", 5), row("late", 9)];
  expect(pickCoworker(coworkers, "late")?.id).toBe("late");
  // "b" and "a" share the time 5, so the smaller id decides.
  expect(pickCoworker(coworkers, "gone")?.id).toBe("a");
  expect(pickCoworker([row("z"), row("y")])?.id).toBe("y");
  expect(pickCoworker([])).toBeUndefined();
});
