import type { Display } from "./display";
import type { Press } from "./window-access";
import { wait } from "./windows";

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** GTK misses a double click that comes sooner after a click elsewhere. */
const BEFORE_DOUBLE_MS = 450;
/** Chromium takes two clicks at the same moment for single ones. */
const BETWEEN_CLICKS_MS = 30;
const DRAG_STEPS = 10;
const DRAG_STEP_MS = 8;
/** Chromium drops turns of the wheel that come at once. */
const NOTCH_MS = 5;
const WHEEL = { up: 4, down: 5, left: 6, right: 7 };

/** A window that closes as soon as the pointer is over it is gone by then. */
const HOVER_MS = 30;

export async function createPointer({ root, ask, extension, settled }: Display) {
  const test = await extension("xtest");
  const fake = (type: number, detail: number, { x, y }: Point = { x: 0, y: 0 }) =>
    test.FakeInput(type, detail, 0, root, Math.round(x), Math.round(y));
  const move = (to: Point) => fake(test.MotionNotify, 0, to);
  const hold = (button: number) => fake(test.ButtonPress, button);
  const release = (button: number) => fake(test.ButtonRelease, button);
  let clickedAt = 0;

  async function hover(at: Point, press: Press): Promise<void> {
    await press(() => move(at));
    await wait(HOVER_MS);
  }

  async function turn(button: number, notches: number, press: Press): Promise<void> {
    for (let notch = 0; notch < notches; notch++) {
      await press(() => {
        hold(button);
        release(button);
      });
      await wait(NOTCH_MS);
    }
  }

  return {
    move,
    async place(): Promise<Point> {
      const { rootX: x, rootY: y } = await ask("QueryPointer", root);
      return { x, y };
    },
    async click(at: Point, press: Press, { button = 1, count = 1 } = {}): Promise<void> {
      if (count > 1) await wait(clickedAt + BEFORE_DOUBLE_MS - Date.now());
      await hover(at, press);
      for (let done = 0; done < count; done++) {
        if (done > 0) await wait(BETWEEN_CLICKS_MS);
        await press(() => {
          move(at);
          hold(button);
          release(button);
        });
        clickedAt = Date.now();
      }
    },
    /** `drop` looks whether it may be let go there. */
    async drag(from: Point, to: Point, press: Press, drop: Press): Promise<void> {
      await hover(from, press);
      await press(() => {
        move(from);
        hold(1);
      });
      try {
        for (let step = 1; step <= DRAG_STEPS; step++) {
          const part = step / DRAG_STEPS;
          await drop(() => move({ x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part }));
          await wait(DRAG_STEP_MS);
        }
        await drop(() => release(1));
      } catch (error) {
        // Back where it was, it changes nothing.
        move(from);
        release(1);
        await settled();
        throw error;
      }
    },
    async scroll(at: Point, dx: number, dy: number, press: Press): Promise<void> {
      await hover(at, press);
      await turn(dy < 0 ? WHEEL.up : WHEEL.down, Math.abs(dy), press);
      await turn(dx < 0 ? WHEEL.left : WHEEL.right, Math.abs(dx), press);
    },
  };
}
