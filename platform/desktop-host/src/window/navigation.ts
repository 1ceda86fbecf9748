import type { PageEvents } from "../../../../src/main/host";
import { ignoreGone, type Session } from "../browser/connection";
import type { PausedRequest } from "../browser/protocol";
import { ask, type Emitter } from "../events";
import type { Addresses } from "./addresses";
import type { Frames } from "./frames";
import type { Scheme } from "./scheme";

/** Every request for a document, of whatever frame, passes here before it is sent or answered. */
interface Navigation {
  /** Watches a session whose root is the given frame. */
  follow(session: Session, rootFrameId: string): void;
  /** The program itself sends the main frame somewhere: nobody is asked about that. */
  expect(): void;
  /** A frame asked for a new window. */
  windowAsked(browserUrl: string, frameId: string): void;
}

export function watchNavigation(
  mainFrameId: string,
  frames: Frames,
  events: Emitter<PageEvents>,
  scheme: Scheme,
  addresses: Addresses,
  /** What must be in place before a document comes. */
  ready: () => Promise<unknown>,
): Navigation {
  /** Who last asked for a frame's next document: the root frame of the process that told of it. */
  const initiators = new Map<string, string>();
  let expected = false;

  const isRefused = (paused: PausedRequest, isMainFrame: boolean, url: string): boolean => {
    if (isMainFrame && expected) {
      expected = false;
      return false;
    }
    const details = {
      url,
      isMainFrame,
      frame: frames.snapshot(paused.frameId),
      initiator: frames.snapshot(initiators.get(paused.frameId) ?? ""),
    };
    const event = paused.redirectedRequestId ? "will-redirect" : "will-frame-navigate";
    return ask(({ preventDefault }) => events.emit(event, { ...details, preventDefault }));
  };

  const handle = async (session: Session, paused: PausedRequest) => {
    const { requestId, frameId } = paused;
    if (paused.resourceType === "Document") {
      const url = addresses.fromBrowser(paused.request.url);
      const isMainFrame = frameId === mainFrameId;
      if (!isMainFrame) await frames.readName(frameId);
      if (isRefused(paused, isMainFrame, url))
        return session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      events.emit("did-start-navigation", { url, isMainFrame, isSameDocument: false });
      await ready();
    }
    if (!scheme.answer(session, paused)) await session.send("Fetch.continueRequest", { requestId });
  };

  const windowAsked = (browserUrl: string, frameId: string) =>
    events.emit("window-open", {
      url: addresses.fromBrowser(browserUrl),
      initiator: frames.snapshot(frameId),
    });

  return {
    windowAsked,
    expect() {
      expected = true;
    },
    follow(session, rootFrameId) {
      session.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }) => {
        if (disposition === "currentTab") initiators.set(frameId, rootFrameId);
        else windowAsked(url, rootFrameId);
      });
      session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
        const isMainFrame = frameId === mainFrameId;
        events.emit("did-start-navigation", {
          url: addresses.fromBrowser(url),
          isMainFrame,
          isSameDocument: true,
        });
      });
      session.on("Page.windowOpen", ({ url }) => windowAsked(url, rootFrameId));
      session.on("Fetch.requestPaused", (paused) => {
        handle(session, paused).catch(ignoreGone);
      });
    },
  };
}
