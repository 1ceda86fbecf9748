import type { ReadableStore } from "@mivo/shared/stores/external-store";
import type { CallState } from "@mivo/shared/voice/conversation";
import { lessMotion, prefersReducedMotion } from "../../device/motion";
import { FRAME_ADDRESSES } from "./frame-pictures";

export type MascotFrame =
  | "base"
  | "blink"
  | "aside"
  | "attentive"
  | "look-down"
  | "talk-half"
  | "talk-open"
  | "blink-talk-half"
  | "blink-talk-open";

type Opening = "closed" | "half" | "open";

const MOUTH_FRAMES: Readonly<Record<Opening, readonly [eyeOpen: MascotFrame, eyeClosed: MascotFrame]>> = {
  closed: ["base", "blink"],
  half: ["talk-half", "blink-talk-half"],
  open: ["talk-open", "blink-talk-open"],
};

const STATE_FRAMES: Readonly<Record<Exclude<CallState, "speaking">, MascotFrame>> = {
  idle: "base",
  listening: "attentive",
  paused: "look-down",
  sending: "aside",
  thinking: "aside",
  error: "base",
};

const isLive = (state: CallState) => state !== "idle" && state !== "error";

/** The picture that shows how the call stands. */
export function mascotFrame(
  state: CallState,
  mouth: Opening,
  blinking: boolean,
  still: boolean,
): MascotFrame {
  if (still) return "base";
  if (state === "speaking") return MOUTH_FRAMES[mouth][blinking ? 1 : 0];
  return blinking && isLive(state) ? "blink" : STATE_FRAMES[state];
}

interface Mouth {
  readonly opening: Opening;
  /** The smoothed loudness. */
  readonly level: number;
  /** For how many ticks the mouth stays as it is, so that it does not flutter. */
  readonly hold: number;
}

const MOUTH_TICK_MS = 1000 / 15;
const RESTING_MOUTH: Mouth = { opening: "closed", level: 0, hold: 1 };

function movedMouth(mouth: Mouth, loudness: number, elapsed: number): Mouth {
  const inertia = loudness > mouth.level ? 60 : 160;
  const level = loudness + (mouth.level - loudness) * Math.exp(-elapsed / inertia);
  if (mouth.hold > 0) return { ...mouth, level, hold: mouth.hold - 1 };
  const opening = nextOpening(mouth.opening, level);
  return { opening, level, hold: opening === mouth.opening ? 0 : 1 };
}

/** It opens at a higher level than it closes at, and always by way of half open. */
function nextOpening(opening: Opening, level: number): Opening {
  switch (opening) {
    case "closed":
      return level >= 0.04 ? "half" : "closed";
    case "half":
      if (level < 0.025) return "closed";
      return level >= 0.12 ? "open" : "half";
    case "open":
      return level < 0.085 ? "half" : "open";
  }
}

/** Whether nothing may move: the page is hidden, or the person wants less motion. */
export const pageStillness: ReadableStore<boolean> = {
  getSnapshot: () => document.hidden || prefersReducedMotion(),
  subscribe(listener) {
    const query = lessMotion();
    query.addEventListener("change", listener);
    document.addEventListener("visibilitychange", listener);
    return () => {
      query.removeEventListener("change", listener);
      document.removeEventListener("visibilitychange", listener);
    };
  },
};

const BLINK_MS = 150;
const DOUBLE_BLINK_GAP_MS = 250;
const DOUBLE_BLINK_CHANCE = 0.15;
const gapBetweenBlinks = () => 3000 + Math.random() * 3000;

/** Tells which picture to show, now and whenever it changes, until the returned function is called. */
export function scheduleMascotFrames(
  state: ReadableStore<CallState>,
  /** How loud the coworker's voice is, from 0 to 1. */
  playbackLevel: () => number,
  onFrame: (frame: MascotFrame) => void,
  stillness = pageStillness,
): () => void {
  let mouth = RESTING_MOUTH;
  let shown: MascotFrame | undefined;
  let nextBlink: ReturnType<typeof setTimeout> | undefined;
  /** Runs while the eye is closed. */
  let eyeOpens: ReturnType<typeof setTimeout> | undefined;
  let mouthTicks: ReturnType<typeof setInterval> | undefined;

  function show(): void {
    const blinking = eyeOpens !== undefined;
    const frame = mascotFrame(state.getSnapshot(), mouth.opening, blinking, stillness.getSnapshot());
    if (frame === shown) return;
    shown = frame;
    onFrame(frame);
  }

  function openEye(): void {
    clearTimeout(eyeOpens);
    eyeOpens = undefined;
  }

  function blink(mayRepeat: boolean): void {
    eyeOpens = setTimeout(() => {
      openEye();
      show();
    }, BLINK_MS);
    const repeats = mayRepeat && Math.random() < DOUBLE_BLINK_CHANCE;
    const gap = repeats ? DOUBLE_BLINK_GAP_MS : gapBetweenBlinks();
    nextBlink = setTimeout(blink, BLINK_MS + gap, !repeats);
    show();
  }

  function talk(): void {
    let last = performance.now();
    mouthTicks = setInterval(() => {
      const now = performance.now();
      mouth = movedMouth(mouth, playbackLevel(), now - last);
      last = now;
      show();
    }, MOUTH_TICK_MS);
  }

  function stop(): void {
    clearTimeout(nextBlink);
    clearInterval(mouthTicks);
    mouth = RESTING_MOUTH;
  }

  function restart(): void {
    stop();
    const current = state.getSnapshot();
    if (stillness.getSnapshot() || !isLive(current)) {
      openEye();
    } else {
      nextBlink = setTimeout(blink, gapBetweenBlinks(), true);
      if (current === "speaking") talk();
    }
    show();
  }

  const unsubscribe = [state.subscribe(restart), stillness.subscribe(restart)];
  restart();
  return () => {
    for (const end of unsubscribe) end();
    stop();
    openEye();
  };
}

let preloading: Promise<boolean> | undefined;

/** Decodes every frame ahead, once, so that none is late in a call. Answers whether all of them can be shown. */
export function preloadMascotFrames(): Promise<boolean> {
  preloading ??= Promise.all(Object.values(FRAME_ADDRESSES).map(decode)).then(
    () => true,
    () => false,
  );
  return preloading;
}

function decode(address: string): Promise<void> {
  const image = new Image();
  image.src = address;
  return image.decode();
}
