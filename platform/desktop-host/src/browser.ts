import type { Display, Rectangle } from "../../../src/main/host";
import { type Chromium, type ChromiumOptions, launchChromium } from "./chromium";
import { ignoreGone, type Session } from "./connection";
import type { ScreenInfo } from "./protocol";
import type { Surface } from "./window";

/** A running Chromium with the one window that it opened at its start. */
export interface Browser extends Chromium {
  readonly targetId: string;
  readonly session: Session;
  readonly surface: Surface;
  readonly bounds: Rectangle;
  readonly displays: readonly Display[];
  /** Completes when the window has gone, whoever closed it. */
  readonly closed: Promise<void>;
}

export async function openBrowser(options: ChromiumOptions): Promise<Browser> {
  let found: (target: { readonly targetId: string; readonly session: Session }) => void;
  const first = new Promise<Parameters<typeof found>[0]>((resolve) => {
    found = resolve;
  });
  let lost: () => void;
  const closed = new Promise<void>((resolve) => {
    lost = resolve;
  });
  let window: string | null = null;

  const chromium = await launchChromium(options, (connection) => {
    const { browser } = connection;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId } }) => {
      if (window === null) {
        window = targetId;
        found({ targetId, session: connection.session(sessionId) });
      } else {
        // Whatever a page opened beside itself: the application has heard of it and nothing is shown.
        browser.send("Target.closeTarget", { targetId }).catch(ignoreGone);
      }
    });
    browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      connection.drop(sessionId);
      if (targetId === window) lost();
    });
  });
  chromium.exited.then(() => lost());

  const { targetId, session } = await first;
  const { browser } = chromium.connection;
  const [{ windowId, bounds }, { screenInfos }] = await Promise.all([
    browser.send("Browser.getWindowForTarget", { targetId }),
    session.send("Emulation.getScreenInfos"),
  ]);
  const { left: x = 0, top: y = 0, width = 1280, height = 800 } = bounds;
  return {
    ...chromium,
    targetId,
    session,
    closed,
    bounds: { x, y, width, height },
    displays: screenInfos.toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary)).map(toDisplay),
    surface: {
      setBounds: (change) => browser.send("Browser.setWindowBounds", { windowId, bounds: change }),
      readBounds: async () => (await browser.send("Browser.getWindowForTarget", { targetId })).bounds,
      bringToFront: () => void session.send("Page.bringToFront").catch(ignoreGone),
      close: () => void browser.send("Target.closeTarget", { targetId }).catch(ignoreGone),
    },
  };
}

function toDisplay(screen: ScreenInfo): Display {
  return {
    id: Number(screen.id),
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    scaleFactor: screen.devicePixelRatio,
  };
}
