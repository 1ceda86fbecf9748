import type { DesktopHost } from "./host";
import { startDesktop } from "./start";

/** Called by the desktop host, once, as soon as its process runs. */
export function start(host: DesktopHost): Promise<void> {
  return startDesktop(host);
}
