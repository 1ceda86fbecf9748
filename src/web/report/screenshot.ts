import type { MivoBridge } from "@mivo/shared/bridge/members";
import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { askBridge, bridgeOf } from "../device/bridge";

/** While the root has it, the stylesheet hides all that is private. */
const CAPTURE = "data-report-capture";
const PRIVATE = "[data-private]";

let captures = 0;

/** Runs `capture` while nothing private is on the screen. */
export async function withReportCapture<T>(capture: () => Promise<T>): Promise<T> {
  const { documentElement: root } = document;
  captures += 1;
  root.setAttribute(CAPTURE, "");
  try {
    // The second frame begins once the first was painted.
    if (document.querySelector(PRIVATE)) for (let frame = 0; frame < 2; frame++) await nextFrame();
    return await capture();
  } finally {
    captures -= 1;
    if (captures === 0) root.removeAttribute(CAPTURE);
  }
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Has the main process take a picture of the window and keep it for the next report; null when there is none. */
export const captureReportScreenshot = (bridge?: MivoBridge | null): Promise<string | null> =>
  withReportCapture(() => askBridge(bridgeOf(bridge), reportRequests.reportScreenshot)).catch(() => null);
