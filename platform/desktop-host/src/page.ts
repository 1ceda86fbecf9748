import type { HostImage, HostPage, PageEvents, PageFrame } from "../../../src/main/host";
import type { Addresses } from "./addresses";
import { linkBridge } from "./bridge-link";
import { BRIDGE_BINDING, BRIDGE_WORLD, type PageSignal } from "./bridge-messages";
import type { Channels } from "./channels";
import { type Connection, ignoreGone, type Session } from "./connection";
import { createEmitter, type Emitter } from "./events";
import { createFrames } from "./frames";
import { watchNavigation } from "./navigation";
import { notYet } from "./not-yet";
import { bridgeWorldScript, pageWorldScript } from "./page-scripts";
import type { Scheme } from "./scheme";

/** What the host's own parts do with a page beyond what the main process may. */
export interface Page extends HostPage {
  readonly events: Emitter<PageEvents>;
  /** Completes when there is something to see: the document has painted its first contents. */
  readonly painted: Promise<void>;
  frames(): readonly PageFrame[];
  /** Sends a request through the channels as if the frame had sent it. */
  requestAs(frame: PageFrame, channel: string, payload: unknown): Promise<unknown>;
  screenshot(): Promise<Buffer>;
  /** The target behind the page has gone. */
  end(): void;
}

export interface PageParts {
  readonly id: number;
  readonly connection: Connection;
  readonly addresses: Addresses;
  readonly channels: Channels;
  readonly scheme: Scheme;
  readonly bridgeScript: string;
  readonly pageArguments: readonly string[];
  readonly toImage: (png: Buffer) => HostImage;
  readonly onSignal: (signal: PageSignal) => void;
}

interface Loading {
  readonly loaderId: string;
  readonly complete: () => void;
}

export function createPage(targetId: string, session: Session, parts: PageParts): Page {
  const { connection, addresses, channels, scheme } = parts;
  const events = createEmitter<PageEvents>();
  const frames = createFrames(addresses);
  const navigation = watchNavigation(targetId, frames, events, scheme, addresses);
  let destroyed = false;
  let loading: Loading | null = null;
  let loadedBy = "";

  const follow = (target: Session, rootFrameId: string) => {
    frames.follow(target);
    navigation.follow(target, rootFrameId);
    target.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      follow(connection.session(sessionId), targetInfo.targetId).catch(ignoreGone);
    });
    target.on("Target.detachedFromTarget", ({ sessionId }) => connection.drop(sessionId));
    const patterns = [{ urlPattern: "*", resourceType: "Document" }, ...scheme.patterns()];
    return Promise.all([
      target.send("Page.enable"),
      target.send("Fetch.enable", { patterns }),
      target.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "iframe" }],
      }),
      target.send("Runtime.runIfWaitingForDebugger"),
    ]);
  };

  const followed = follow(session, targetId);
  const bridge = linkBridge(
    session,
    frames,
    (senderFrame, channel, payload) => channels.dispatch({ senderFrame, sender: page }, channel, payload),
    parts.onSignal,
  );
  followConsole(session, events);
  let announcePainted: () => void;
  const painted = new Promise<void>((resolve) => {
    announcePainted = resolve;
  });
  session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
    // Without a frame it is still the page that Chromium itself started with.
    if (frameId !== targetId || !frames.snapshot(targetId)) return;
    if (name === "firstContentfulPaint") announcePainted();
    // Another document has taken the place of the one that somebody waits for.
    if (name === "init" && loading?.loaderId !== loaderId) loading?.complete();
    if (name !== "load") return;
    loadedBy = loaderId;
    events.emit("did-finish-load");
    if (loading?.loaderId === loaderId) loading.complete();
  });
  session.on("Inspector.targetCrashed", () => events.emit("process-gone", "crashed"));
  const source = bridgeWorldScript(parts.bridgeScript, parts.pageArguments, scheme.hosts());
  // All of it must be in place before the first document: Chromium may show that one in another process.
  const prepared = Promise.all([
    followed,
    session.send("Runtime.addBinding", { name: BRIDGE_BINDING, executionContextName: BRIDGE_WORLD }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: pageWorldScript() }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: BRIDGE_WORLD }),
    session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
    session.send("Runtime.enable"),
  ]);
  prepared.catch(ignoreGone);

  const load = async (url: string) => {
    await prepared;
    navigation.expect();
    const { loaderId, errorText } = await session.send("Page.navigate", { url: addresses.toBrowser(url) });
    if (errorText) throw new Error(`${url} could not be loaded: ${errorText}`);
    // Without a loader only the fragment changed.
    if (!loaderId || loadedBy === loaderId) return;
    await new Promise<void>((complete) => {
      loading = { loaderId, complete };
    });
  };

  const screenshot = async () => {
    const { data } = await session.send("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  };

  const page: Page = {
    ...notYet<HostPage>("page"),
    id: parts.id,
    events,
    painted,
    on: events.on,
    get mainFrame() {
      return frames.snapshot(targetId) ?? { url: "about:blank", parent: null };
    },
    load,
    reload() {
      navigation.expect();
      session.send("Page.reload").catch(ignoreGone);
    },
    send: bridge.push,
    isDestroyed: () => destroyed,
    frames: frames.all,
    requestAs: (senderFrame, channel, payload) =>
      channels.dispatch({ senderFrame, sender: page }, channel, payload),
    screenshot,
    capture: async () => parts.toImage(await screenshot()),
    end() {
      destroyed = true;
      loading?.complete();
      events.emit("destroyed");
    },
  };
  return page;
}

function followConsole(session: Session, events: Emitter<PageEvents>): void {
  session.on("Runtime.consoleAPICalled", ({ type, args }) => {
    const level = type === "error" || type === "warning" || type === "debug" ? type : "info";
    const message = args.map((value) => String(value.value ?? value.description ?? value.type)).join(" ");
    events.emit("console-message", { level, message });
  });
  session.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
    const message = exception?.description ? `${text} ${exception.description}` : text;
    events.emit("console-message", { level: "error", message });
  });
}
