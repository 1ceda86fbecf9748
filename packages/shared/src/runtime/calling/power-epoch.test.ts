/*
 * Tests how sleeps and wakes of the computer are counted, whether they are reported as events,
 * left as a gap in the clock, or told by the main process when asked. Each test starts with a fake
 * page and bridge, and steers them through the variables shared below: the listener that was
 * registered last, the page's visibility, the answer about stamps, and the shift of the clock.
 * Counts are taken relative to the start of the test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  confirmWakeFromStamps,
  currentPowerEpoch,
  endHiddenWait,
  installPowerPage,
  onPowerEpoch,
  pagePowerEpoch,
  whenAwake,
} from "./power-epoch";

let isHidden = false;
let visibilityChanged = () => {};
let sendEvent: (event: unknown) => void = () => {};
let stamps: () => Promise<unknown> = async () => ({ suspend: null, resume: null });

function newBridge() {
  return {
    onPowerEvent(listener: (event: unknown) => void) {
      sendEvent = listener;
      return () => {
        sendEvent = () => {};
      };
    },
    // Looks the function up at each call, so a test can replace the answer after the bridge is
    // installed.
    powerStamps: () => stamps(),
  };
}

/** How long the clock ran on while no timer did. */
let asleepFor = 0;

/** A sleep that nobody reports; the timers go on after it. */
function sleepFor(ms: number) {
  // Only performance.now jumps; Date.now and the timers stay where they were. Firing the next
  // timer then lets code that runs on one meet the jump.
  asleepFor += ms;
  vi.advanceTimersToNextTimer();
}

function show(hidden: boolean) {
  isHidden = hidden;
  visibilityChanged();
}

const confirm = () => confirmWakeFromStamps(performance.now(), Date.now());

let bridge = newBridge();
let start = 0;
/** Sleeps and wakes counted since the test began. */
const counted = () => pagePowerEpoch() - start;

beforeEach(() => {
  vi.useFakeTimers();
  // Taken after the fake timers are in place and before the spy, so that the mock adds to the fake
  // clock and does not call itself.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + asleepFor);
  isHidden = false;
  stamps = async () => ({ suspend: null, resume: null });
  bridge = newBridge();
  installPowerPage({
    bridge: () => bridge,
    isHidden: () => isHidden,
    onVisibilityChange(listener) {
      visibilityChanged = listener;
      return () => {
        visibilityChanged = () => {};
      };
    },
  });
  // Read after the installation, so that what earlier tests counted drops out.
  start = pagePowerEpoch();
});
afterEach(() => {
  currentPowerEpoch(null);
  // The spy comes off before the fake clock that it wraps, in the reverse order of the setup.
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it("counts each sleep and each wake, and tells of it", () => {
  const listener = vi.fn();
  const remove = onPowerEpoch(listener);
  // Only the first two of these count. The suspend after the removal still raises the count to 3,
  // while the listener stays at two calls.
  for (const event of ["suspend", "resume", "lock-screen", undefined]) sendEvent(event);
  remove();
  sendEvent("suspend");
  expect(counted()).toBe(3);
  expect(listener).toHaveBeenCalledTimes(2);
});

describe("work that waits until the computer is awake", () => {
  const work = vi.fn();
  beforeEach(() => {
    work.mockReset();
    sendEvent("suspend");
    // A second suspend in a row must not call for a second wake: one resume is enough below.
    sendEvent("suspend");
    whenAwake(work);
    // Calling what whenAwake returns withdraws that wait, so of the two registrations one is left,
    // and a wake runs the work once, not twice.
    whenAwake(work)();
    expect(work).not.toHaveBeenCalled();
  });

  it.each<[name: string, wake: () => unknown, runs: number]>([
    ["a wake", () => sendEvent("resume"), 1],
    ["the page being shown", () => [true, false].forEach(show), 1],
    ["a sign of life from elsewhere", endHiddenWait, 1],
    ["the page being hidden", () => show(true), 0],
    ["a wake told by another bridge", () => [currentPowerEpoch(newBridge()), sendEvent("resume")], 0],
  ])("after %s", (_name, wake, runs) => {
    wake();
    expect(work).toHaveBeenCalledTimes(runs);
  });
});

describe("a call that timed out", () => {
  // With the page shown, a gap of 11 seconds is enough to count. With it hidden, 60 seconds are
  // still put down to slow timers, and 130 seconds are not.
  it.each([
    ["with the page shown", false, 11_000, 1],
    ["with the page hidden, whose timers are slow", true, 60_000, 0],
    ["with the page hidden", true, 130_000, 1],
  ])("finds the gap that a sleep left, %s", async (_name, hidden, gap, wakes) => {
    show(hidden);
    const calledAt = performance.now();
    sleepFor(gap);
    // The gap alone changes nothing; it is counted when a call that began before it asks.
    expect(counted()).toBe(0);
    await confirmWakeFromStamps(calledAt, Date.now());
    expect(counted()).toBe(wakes);
    // Asking again for the same call must not count the same gap twice.
    await confirmWakeFromStamps(calledAt, Date.now());
    expect(counted()).toBe(wakes);
  });

  // The final zero covers both halves: a gap that was over before the call began, and 300 seconds
  // that passed while the page was hidden, with no timer run in between.
  it("takes no gap from before it, nor the time in which the page was hidden", async () => {
    sleepFor(20_000);
    vi.advanceTimersByTime(20_000);
    await confirm();
    const calledAt = performance.now();
    show(true);
    asleepFor += 300_000;
    show(false);
    await confirmWakeFromStamps(calledAt, Date.now());
    expect(counted()).toBe(0);
  });

  it.each<[name: string, told: { suspend?: unknown; resume?: unknown }, wakes: number]>([
    ["a sleep at its start", { suspend: 0, resume: null }, 1],
    ["a wake after its start", { suspend: null, resume: 1 }, 1],
    ["a sleep before it", { suspend: -2, resume: -1 }, 0],
    ["no sleep", { suspend: null, resume: null }, 0],
    ["nonsense", { suspend: "now" }, 0],
  ])("asks the main process, which tells of %s", async (_name, told, wakes) => {
    const now = Date.now();
    // Numbers are offsets in milliseconds from the call's start, as the fake Date stands still: 0
    // is the very start and still counts, -1 is before it. Null and text go through unchanged.
    const at = (time: unknown) => (typeof time === "number" ? now + time : time);
    stamps = async () => ({ suspend: at(told.suspend), resume: at(told.resume) });
    await confirm();
    expect(counted()).toBe(wakes);
  });

  it("waits two seconds for the main process, and counts nothing twice", async () => {
    // A stamp later than the start of any call, so it is the delay of 2500 ms that keeps it from
    // being counted.
    const late = { suspend: Number.MAX_VALUE, resume: null };
    stamps = () => new Promise((resolve) => setTimeout(() => resolve(late), 2500));
    const tooLate = confirm();
    await vi.advanceTimersByTimeAsync(2500);
    await tooLate;
    expect(counted()).toBe(0);

    // The same sleep is reported twice, by an event while the question is open and by the stamp in
    // the answer, and must add 1, not 2.
    stamps = async () => {
      sendEvent("suspend");
      return late;
    };
    await confirm();
    expect(counted()).toBe(1);

    // A failed question must neither reject the confirmation nor change the count.
    stamps = () => Promise.reject(new Error("closed"));
    await confirm();
    expect(counted()).toBe(1);
  });
});
