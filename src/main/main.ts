import type { DesktopHost } from "./host";
import { startDesktop } from "./start";

/** Called by the desktop host, once, as soon as its process runs. */
export function start(host: DesktopHost): Promise<void> {
  return startDesktop(host);
}

/** All that a start loads after Chromium's. The build loads it too, to have V8 compile it. */
export const loadRest = () =>
  Promise.all([import("./start/early-start"), import("./start/continue-after-ready")]);
