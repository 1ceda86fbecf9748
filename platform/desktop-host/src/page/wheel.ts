/** So much of a pinch, or of a turn, makes the page one step larger or smaller. */
const STEP = 40;

/**
 * A turn of the wheel while Ctrl is held, which a pinch on a touchpad is to a page, too. Chromium would enlarge the page like a
 * picture that is then moved about, or show its own size of it.
 */
export function followWheel(onZoom: (direction: "in" | "out") => void): void {
  let turned = 0;
  addEventListener(
    "wheel",
    (event) => {
      // A map in a view may have taken it, and a view may make one up.
      if (!event.ctrlKey || event.defaultPrevented || !event.isTrusted) return;
      event.preventDefault();
      turned += event.deltaY;
      if (Math.abs(turned) < STEP) return;
      onZoom(turned < 0 ? "in" : "out");
      turned = 0;
    },
    { passive: false },
  );
}
