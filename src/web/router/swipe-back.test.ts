/*
 * Feeds made-up wheel movements to the swipe handler and counts how often it goes back. The loop
 * adds up the pauses into time stamps, so the cases need neither real waiting nor a fake clock.
 */
import { expect, it, vi } from "vitest";
import { createSwipeBackHandler, type SwipeMove } from "./swipe-back";

/** A movement towards "back" with natural scrolling, 10 ms after the one before. */
type Move = Partial<SwipeMove> & { readonly after?: number };
const back = (pixels: number, more: Move = {}): Move => ({ deltaX: -pixels, ...more });

// The handler wants 120 pixels within one gesture, and a pause of 200 ms ends the gesture. Twice
// 60 therefore suffices after 10 ms but not after 250 ms. In "there and back again" the 10 pixels
// the other way clear the first 100, and the last 100 fall short.
it.each<[name: string, moves: readonly Move[], steps: number]>([
  ["one swipe", [back(60), back(60)], 1],
  ["a swipe that goes on", [back(120), back(120), back(120)], 1],
  ["two swipes", [back(120), back(120, { after: 200 })], 2],
  ["a swipe with a pause in it", [back(60), back(60, { after: 250 })], 0],
  ["the other way", [back(-120)], 0],
  ["there and back again", [back(100), back(-10), back(100)], 0],
  ["more down than sideways", [back(100, { deltaY: 100 }), back(60)], 0],
  ["a mouse wheel, which turns by lines", [back(120, { deltaMode: 1 })], 0],
  ["a zoom gesture", [back(120, { ctrlKey: true })], 0],
  ["a swipe that something else took", [back(120, { defaultPrevented: true })], 0],
])("goes back after %s: %j", (_name, moves, steps) => {
  const goBack = vi.fn();
  const handle = createSwipeBackHandler(goBack);
  let timeStamp = 0;
  for (const { after = 10, ...move } of moves) {
    timeStamp += after;
    const still = { deltaX: 0, deltaY: 0, deltaMode: 0, ctrlKey: false, shiftKey: false };
    // The case's own fields come last and override the neutral ones. With an empty composed path,
    // no scrolling element can claim the swipe.
    handle({ ...still, defaultPrevented: false, composedPath: () => [], timeStamp, ...move });
  }
  expect(goBack).toHaveBeenCalledTimes(steps);
});
