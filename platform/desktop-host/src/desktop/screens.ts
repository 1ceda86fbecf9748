import type { Display, HostScreens, Rectangle } from "../../../../src/main/host";

export function createScreens(displays: () => readonly Display[]): HostScreens {
  const primary = () => {
    const [first] = displays();
    if (!first) throw new Error("The screens are known once the host is ready");
    return first;
  };
  return {
    all: displays,
    primary,
    matching: (bounds) =>
      displays().reduce(
        (best, display) => (overlap(display.bounds, bounds) > overlap(best.bounds, bounds) ? display : best),
        primary(),
      ),
  };
}

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}
