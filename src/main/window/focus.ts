import type { HostWindow } from "../host";

/** Whether the person looks at the window now. */
export const isWindowActive = async (window: HostWindow): Promise<boolean> =>
  window.isVisible() && !window.isMinimized() && (await window.checkFocus());

/** Brings the window before the person, wherever it was. */
export function focusWindow(window: HostWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
