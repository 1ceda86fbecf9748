import type { MivoBridge } from "../../bridge/members";
import { PowerEventSchema, type PowerStamps, PowerStampsSchema } from "../../bridge/power-stamps";
import { createSignal } from "../../stores/signal";

// A computer that sleeps leaves calls hanging and connections silently dead. This half counts every sleep and
// wake it learns of; a call that failed while the count moved was cut off by a sleep and is no fault.

/** Where news of sleep comes from. A page outside the desktop may have neither member. */
type PowerBridge = Partial<Pick<MivoBridge, "onPowerEvent" | "powerStamps">>;

/** What the page adds to its bridge. The main process installs none, and its count stays at 0. */
interface PowerPage {
  readonly bridge: () => PowerBridge | null;
  readonly isHidden: () => boolean;
  readonly onVisibilityChange: (listener: () => void) => () => void;
}

const POWER_TICK_MS = 5000;
/** Timers stand still while the computer sleeps: a tick that comes this late tells of it. */
const SLEEP_GAP_VISIBLE_MS = 10_000;
/** Browsers slow the timers of a hidden page down. */
const SLEEP_GAP_HIDDEN_MS = 120_000;
const POWER_STAMPS_TIMEOUT_MS = 2000;

let page: PowerPage = {
  bridge: () => null,
  isHidden: () => false,
  onVisibilityChange: () => () => {},
};
let observed: PowerBridge | null = null;
let stopObserving = () => {};

let epoch = 0;
const epochChanged = createSignal();

let lastTick = 0;
let gapSeen = Number.NEGATIVE_INFINITY;
/** Whether the page was hidden at the last tick or since. */
let wasHidden = false;

let isAsleep = false;
const sleepingWork = new Set<() => void>();

export function installPowerPage(next: PowerPage): void {
  page = next;
}

/** The number of sleeps and wakes so far. The first call starts the watch over the page's bridge. */
export function pagePowerEpoch(): number {
  return currentPowerEpoch(page.bridge());
}

/** The same, after turning to another bridge if this is not the one being watched. */
export function currentPowerEpoch(bridge: PowerBridge | null): number {
  if (bridge !== observed) observe(bridge);
  return epoch;
}

/** Calls the listener after each sleep and each wake. */
export const onPowerEpoch = epochChanged.subscribe;

/** Runs the work now or, after a sleep began, once the computer is known to be awake. Returns its cancel function. */
export function whenAwake(work: () => void): () => void {
  if (!isAsleep) {
    work();
    return () => {};
  }
  const waiting = () => work();
  sleepingWork.add(waiting);
  return () => {
    sleepingWork.delete(waiting);
  };
}

/** Something shows that the computer is awake, although nobody reported a wake. */
export function endHiddenWait(): void {
  isAsleep = false;
  for (const work of sleepingWork) {
    sleepingWork.delete(work);
    work();
  }
}

/**
 * For a call that timed out while its connection looked alive: counts a wake if the computer slept since the
 * call began (on the monotonic clock and on the wall clock). Never fails.
 */
export async function confirmWakeFromStamps(startedAt: number, startedAtWallClock: number): Promise<void> {
  const epochBefore = epoch;
  if (observed === null) return;
  if (gapSeen > startedAt || isGapNow()) notePowerEvent("resume");
  if (epoch !== epochBefore || observed.powerStamps === undefined) return;
  const stamps = await readStamps(observed);
  // Whatever was counted while waiting for the stamps is the event that they tell of.
  if (stamps === undefined || epoch !== epochBefore) return;
  const { suspend, resume } = stamps;
  if ([suspend, resume].some((stamp) => stamp !== null && stamp >= startedAtWallClock))
    notePowerEvent("resume");
}

function observe(bridge: PowerBridge | null) {
  stopObserving();
  observed = bridge;
  // Work that waited for the other bridge's computer is dropped with it.
  isAsleep = false;
  sleepingWork.clear();
  restartGapClock();
  if (bridge === null) {
    stopObserving = () => {};
    return;
  }
  const stopEvents = bridge.onPowerEvent?.(notePowerEvent);
  const stopVisibility = page.onVisibilityChange(noteVisibility);
  const ticks = setInterval(tick, POWER_TICK_MS);
  letProcessEnd(ticks);
  stopObserving = () => {
    stopEvents?.();
    stopVisibility();
    clearInterval(ticks);
  };
}

function notePowerEvent(value: unknown) {
  const event = PowerEventSchema.safeParse(value);
  if (!event.success) return;
  epoch += 1;
  restartGapClock();
  if (event.data === "resume") endHiddenWait();
  else isAsleep = true;
  epochChanged.emit();
}

function noteVisibility() {
  if (page.isHidden()) {
    wasHidden = true;
    return;
  }
  // The time in which the page was hidden is no gap.
  if (wasHidden) lastTick = performance.now();
  wasHidden = false;
  endHiddenWait();
}

function tick() {
  const now = performance.now();
  if (isGapNow()) gapSeen = now;
  lastTick = now;
  wasHidden = page.isHidden();
}

const isGapNow = () => performance.now() - lastTick >= sleepGapThreshold();

const sleepGapThreshold = () => (wasHidden || page.isHidden() ? SLEEP_GAP_HIDDEN_MS : SLEEP_GAP_VISIBLE_MS);

function restartGapClock() {
  gapSeen = Number.NEGATIVE_INFINITY;
  lastTick = performance.now();
  wasHidden = page.isHidden();
}

async function readStamps(bridge: PowerBridge): Promise<PowerStamps | undefined> {
  let timer: unknown;
  const timeLimit = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), POWER_STAMPS_TIMEOUT_MS);
  });
  try {
    return PowerStampsSchema.safeParse(await Promise.race([bridge.powerStamps?.(), timeLimit])).data;
  } catch {
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}

/** Node keeps running for a timer unless told otherwise; a browser's timers are plain numbers. */
function letProcessEnd(timer: unknown) {
  if (typeof timer === "object" && timer !== null && "unref" in timer && typeof timer.unref === "function")
    timer.unref();
}
