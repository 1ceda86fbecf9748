import type { PageEvents } from "../../../../src/main/host";
import { createEmitter } from "../events";
import { type Page, type PageBrowser, type PageParts, type ShownPage, showPage } from "./page";

interface LastingParts extends Omit<PageParts, "events" | "sender"> {
  readonly id: number;
  readonly setZoom: (factor: number) => void;
}

/** A window's page for as long as that is open, also when the Chromium that shows it crashes and another one comes. */
export function createPage(browser: PageBrowser, parts: LastingParts): Page {
  const events = createEmitter<PageEvents>();
  let accelerators: readonly string[] = [];
  let destroyed = false;
  let address: string | null = null;
  /** Chromium can load a page again only once it has come whole, and as long as no empty one has taken its place. */
  let hasCome = false;
  events.on("did-finish-load", () => {
    hasCome = true;
  });
  let announcePainted: () => void;
  const painted = new Promise<void>((resolve) => {
    announcePainted = resolve;
  });

  const showIn = (next: PageBrowser): ShownPage => {
    const shown = showPage(next, { ...parts, events, sender: () => page });
    shown.setAccelerators(accelerators);
    void shown.painted.then(announcePainted);
    return shown;
  };

  /** For when the page comes back: where the person was, unless nothing had come yet. */
  const keepAddress = () => {
    if (shown.frames().length > 0) address = shown.mainFrame.url;
    hasCome = false;
  };
  events.on("process-gone", keepAddress);

  const page: Page = {
    id: parts.id,
    events,
    painted,
    on: events.on,
    get mainFrame() {
      return shown.mainFrame;
    },
    load(url) {
      address = url;
      return shown.load(url);
    },
    reload() {
      if (hasCome) shown.reload();
      else if (address !== null) page.load(address).catch(console.error);
    },
    send: (...message) => shown.send(...message),
    isDestroyed: () => destroyed,
    setZoomFactor: parts.setZoom,
    canGoBack: () => shown.canGoBack(),
    goBack: () => shown.goBack(),
    forgetHistory: () => shown.forgetHistory(),
    capture: () => shown.capture(),
    hasBeenGiven: (path) => shown.hasBeenGiven(path),
    frames: () => shown.frames(),
    requestAs: (senderFrame, channel, payload) =>
      parts.channels.dispatch({ senderFrame, sender: page }, channel, payload),
    screenshot: () => shown.screenshot(),
    drop: (...files) => shown.drop(...files),
    edit: (command) => shown.edit(command),
    setAccelerators(next) {
      accelerators = next;
      shown.setAccelerators(next);
    },
    moveTo(next) {
      keepAddress();
      shown.end();
      shown = showIn(next);
    },
    end() {
      destroyed = true;
      shown.end();
      events.emit("destroyed");
    },
  };
  let shown = showIn(browser);
  return page;
}
