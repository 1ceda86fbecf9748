/*
 * Checks with a fake clock that a question nobody answers ends as a no, and that this no holds for
 * the next try.
 */
import { expect, it, vi } from "vitest";
import { createBrowserQuestions } from "./browser-questions";

const FOX = { key: "/usr/bin/fox", name: "Fox" };

it("asks about a browser once, whether the person says no or is not there", async () => {
  vi.useFakeTimers();
  const questions = createBrowserQuestions();
  const begun = questions.begin(FOX, 1000);
  // Waiting must begin before the clock moves: a settled ticket is gone and would give false by
  // itself.
  const answer = "ticket" in begun && questions.wait(begun.ticket);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer).toBe(false);
  expect(questions.begin(FOX, 1000)).toEqual({ outcome: "denied" });
  vi.useRealTimers();
});
