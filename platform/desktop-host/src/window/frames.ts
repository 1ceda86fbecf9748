import type { PageFrame } from "../../../../src/main/host";
import { isEmptyPage } from "../browser/browser";
import type { Session } from "../browser/connection";
import type { Addresses } from "./addresses";

/** The frames of one page, from what Chromium tells of them and never from what a page says. */
export interface Frames {
  /** Listens to a session that shows some of the frames: the page's own, or that of an outside frame. */
  follow(session: Session): void;
  /** Learns the name that the embedding page has given to a frame by now: no event tells of it. */
  readName(frameId: string): Promise<void>;
  /** The frame as it stands now, or null when it is gone. */
  snapshot(frameId: string): PageFrame | null;
  all(): readonly PageFrame[];
  /** The process behind them has ended. */
  forget(): void;
}

interface Frame {
  readonly parentId: string | null;
  readonly name: string;
  readonly url: string;
  /** The session of the page that the frame stands in. */
  readonly embedder: Session | null;
}

export function createFrames(addresses: Addresses, onChange: () => void): Frames {
  const frames = new Map<string, Frame>();

  const remove = (id: string) => {
    frames.delete(id);
    for (const [childId, child] of frames) if (child.parentId === id) remove(childId);
  };

  const snapshot = (id: string): PageFrame | null => {
    const frame = frames.get(id);
    if (!frame) return null;
    const parent = frame.parentId === null ? null : snapshot(frame.parentId);
    // A frame whose parent went first is on its way out; it must never pass for a top frame.
    if (frame.parentId !== null && !parent) return null;
    return { id, name: frame.name, url: addresses.fromBrowser(frame.url), parent };
  };

  const readName = async (frameId: string) => {
    const embedder = frames.get(frameId)?.embedder;
    if (!embedder) return;
    const { backendNodeId } = await embedder.send("DOM.getFrameOwner", { frameId });
    const { attributes = [] } = (await embedder.send("DOM.describeNode", { backendNodeId })).node;
    const frame = frames.get(frameId);
    const at = attributes.findIndex((entry, index) => index % 2 === 0 && entry === "name");
    if (frame) frames.set(frameId, { ...frame, name: at < 0 ? "" : (attributes[at + 1] ?? "") });
  };

  return {
    readName,
    follow(session) {
      session.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
        if (frames.has(frameId)) return;
        frames.set(frameId, { parentId: parentFrameId, name: "", url: "about:blank", embedder: session });
      });
      session.on("Page.frameNavigated", ({ frame }) => {
        if (!frame.parentId && !frames.has(frame.id) && isEmptyPage(frame.url)) return;
        for (const [id, child] of frames) if (child.parentId === frame.id) remove(id);
        frames.set(frame.id, {
          parentId: frame.parentId ?? null,
          name: frame.name ?? "",
          url: frame.url + (frame.urlFragment ?? ""),
          embedder: frames.get(frame.id)?.embedder ?? null,
        });
        onChange();
      });
      session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
        const frame = frames.get(frameId);
        if (frame) frames.set(frameId, { ...frame, url });
        onChange();
      });
      // "swap" only hands the frame to another process; its session goes on telling of it.
      session.on("Page.frameDetached", ({ frameId, reason }) => {
        if (reason === "remove") remove(frameId);
        onChange();
      });
    },
    snapshot,
    forget: () => frames.clear(),
    all: () => [...frames.keys()].map(snapshot).filter((frame) => frame !== null),
  };
}
