import { expect, it } from "vitest";
import type { FrameNavigation, PageFrame } from "../host";
import { createNavigationGuard } from "./navigation";
import { createViewFrameRegistry } from "./view-frames";

const ORIGIN = "http://127.0.0.1:4000";
const VIEW = `${ORIGIN}/views/${"a1".repeat(32)}/p/chart/index.html`;
const top: PageFrame = { id: "top", name: "", url: "mivo://app/#/chat", parent: null };

const registered = (owner = 1) => {
  const registry = createViewFrameRegistry();
  const reply = registry.register(owner, { mount_id: "m", origin: ORIGIN });
  if (!reply.ok) throw new Error(reply.error);
  const frame: PageFrame = { id: "view", name: reply.frame_id, url: "about:blank", parent: top };
  return { registry, frame, frameId: reply.frame_id };
};

it("lets a registered frame show a view, and only that", () => {
  const { registry, frame } = registered();
  expect(registry.allows(1, frame, top, VIEW)).toBe(true);
  const inner: PageFrame = { ...frame, id: "inner", parent: frame };
  const elsewhere: PageFrame = { ...top, url: "https://app/" };
  const refused: [number, PageFrame | null, PageFrame | null, string][] = [
    [2, frame, top, VIEW],
    [1, { ...frame, name: "view" }, top, VIEW],
    [1, inner, frame, VIEW],
    [1, frame, frame, VIEW],
    [1, frame, null, VIEW],
    [1, null, top, VIEW],
    [1, { ...frame, parent: elsewhere }, elsewhere, VIEW],
    ...[
      `${VIEW}?a`,
      `${VIEW}#a`,
      `${VIEW}?`,
      VIEW.replace("4000", "4001"),
      VIEW.replace("127", "me@127"),
      VIEW.replace(".html", ".svg"),
      VIEW.replace("a1a1", "A1a1"),
      "not an address",
    ].map((url): [number, PageFrame, PageFrame, string] => [1, frame, top, url]),
  ];
  for (const navigation of refused) expect(registry.allows(...navigation), String(navigation[3])).toBe(false);
});

it("registers two frames a page, and revokes only the page's own", () => {
  const { registry, frame, frameId } = registered();
  const request = { mount_id: "m", origin: ORIGIN };
  expect(registry.register(1, { ...request, origin: "http://localhost:1" })).toEqual({
    ok: false,
    error: "invalid",
  });
  expect(registry.register(1, request).ok).toBe(true);
  expect(registry.register(1, request)).toEqual({ ok: false, error: "refused" });
  expect(registry.revoke(2, { frame_id: frameId })).toEqual({ ok: true });
  expect(registry.allows(1, frame, top, VIEW)).toBe(true);
  registry.revoke(1, { frame_id: frameId });
  expect(registry.allows(1, frame, top, VIEW)).toBe(false);
  expect(registry.register(1, request).ok).toBe(true);
});

it("opens a new window's address outside for the page, and for no view in it", () => {
  const opened: string[] = [];
  const guard = createNavigationGuard(
    async (address) => void opened.push(address),
    () => false,
  );
  const view: PageFrame = { id: "view", name: "", url: VIEW, parent: top };
  for (const initiator of [view, null, { ...view, parent: null }])
    guard.onWindowOpen({ url: "https://example.com/view", initiator });
  guard.onWindowOpen({ url: "https://example.com/page", initiator: top });
  guard.onWindowOpen({ url: "mailto:ana@example.com?attach=/etc/passwd&subject=A%20plan", initiator: top });
  expect(opened).toEqual(["https://example.com/page", "mailto:ana@example.com?subject=A%20plan"]);
});

it.each<[string, Partial<FrameNavigation>, "stays" | "goes" | "opens outside"]>([
  ["mivo://app/#/settings", {}, "goes"],
  ["https://example.com/", {}, "opens outside"],
  ["https://example.com/", { initiator: null }, "stays"],
  ["https://example.com/", { initiator: { ...top, url: "http://127.0.0.1:1/", parent: top } }, "stays"],
  ["mailto:me@example.com", {}, "opens outside"],
  ["mailto:--attach=a@example.com%0Ab", {}, "stays"],
  ["file:///etc/passwd", {}, "stays"],
  ["https://example.com/", { isMainFrame: false }, "stays"],
])("a link to %s %j: %s", (url, change, expected) => {
  const opened: string[] = [];
  let isPrevented = false;
  const guard = createNavigationGuard(
    async (address) => void opened.push(address),
    () => false,
  );
  guard.onNavigate({
    url,
    isMainFrame: true,
    frame: top,
    initiator: top,
    preventDefault() {
      isPrevented = true;
    },
    ...change,
  });
  expect(opened.length > 0 ? "opens outside" : isPrevented ? "stays" : "goes").toBe(expected);
});
