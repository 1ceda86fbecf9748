/** So much of a pinch makes the page one step larger or smaller. */
const STEP = 40;

/**
 * Chromium would enlarge the page like a picture that is then moved about. To a page a pinch on a touchpad is a turn of the
 * wheel while Ctrl is held, which nobody holds then.
 */
export function followPinch(onStep: (direction: "in" | "out") => void): void {
  let isCtrlHeld = false;
  let pinched = 0;
  const noteKey = ({ ctrlKey }: KeyboardEvent) => {
    isCtrlHeld = ctrlKey;
  };
  addEventListener("keydown", noteKey, true);
  addEventListener("keyup", noteKey, true);
  addEventListener("blur", () => {
    isCtrlHeld = false;
  });
  addEventListener(
    "wheel",
    (event) => {
      if (!event.ctrlKey || isCtrlHeld) return;
      event.preventDefault();
      pinched += event.deltaY;
      if (Math.abs(pinched) < STEP) return;
      onStep(pinched < 0 ? "in" : "out");
      pinched = 0;
    },
    { passive: false },
  );
}
