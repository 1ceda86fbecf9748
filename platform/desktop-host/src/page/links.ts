/**
 * Links that would open a window of their own. The host opens none, and a window that Chromium opens first
 * and loses again is seen as a flash: so the click ends here, unless the page has dealt with it.
 */
export function followLinks(openWindow: (url: string) => void): void {
  const follow = (event: MouseEvent) => {
    if (event.defaultPrevented) return;
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== "");
    if (!(link instanceof HTMLAnchorElement) || link.hasAttribute("download")) return;
    const isForNewWindow =
      link.target === "_blank" || event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
    // Chromium would hand a mail address and the like to another program without asking the application.
    const isForOtherProgram = !/^(https?|blob|data):$/.test(link.protocol);
    if (isForNewWindow || isForOtherProgram) event.preventDefault();
    if (isForNewWindow) openWindow(link.href);
  };
  addEventListener("click", follow);
  addEventListener("auxclick", (event) => event.button === 1 && follow(event));
}
