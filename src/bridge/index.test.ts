import { CHANNELS } from "@mivo/shared/bridge/channels";
import type { MivoBridge, Send } from "@mivo/shared/bridge/members";
import { describe, expect, it, vi } from "vitest";
import type { BridgeHost, ChannelListener } from "./host";
import { exposeBridge } from "./index";

/** The page's side of a host whose main process answers every request with `reply`. */
function page({ reply, ...given }: Partial<BridgeHost> & { readonly reply?: unknown } = {}) {
  const exposed: Record<string, unknown> = {};
  const sent: unknown[][] = [];
  const listeners: [string, ChannelListener][] = [];
  exposeBridge({
    isMainFrame: true,
    hasTitleBar: false,
    platform: "linux",
    argv: [],
    expose: (name, api) => {
      exposed[name] = api;
    },
    invoke: async (...request) => {
      sent.push(request);
      return reply;
    },
    on: (channel, listener) => listeners.push([channel, listener]),
    off: (channel, listener) => {
      const at = listeners.findIndex(([name, other]) => name === channel && other === listener);
      if (at >= 0) listeners.splice(at, 1);
    },
    pathForFile: () => "/dropped",
    ...given,
  });
  const push = (channel: string, body?: unknown) => {
    for (const [name, listener] of [...listeners]) if (name === channel) listener("event", body);
  };
  return { exposed, mivo: exposed.mivo as MivoBridge, sent, push };
}

const SESSION = "6f1c0c1e-9d5c-4b8e-8f3e-0d6f3c1b2a3d";

describe("the mivo object", () => {
  it("has a member for every use of every channel, on macOS one more", () => {
    const uses = Object.values(CHANNELS).flatMap((use) => Object.values(use));
    const own = ["connectorReturnScheme", "features", "localCopy", "pathForFile"];
    const argv = ["--mivo-connector-return-scheme="];
    expect(Object.keys(page({ argv, platform: "darwin" }).mivo).sort()).toEqual([...uses, ...own].sort());
    expect("macPermissions" in page().mivo).toBe(false);
  });

  it("is kept from frames inside the page", () => {
    expect(page({ isMainFrame: false }).exposed).toEqual({});
  });

  it("leaves the window's controls to a title bar of the system's", () => {
    const controls = [true, false].map((hasTitleBar) => page({ hasTitleBar }).mivo.features.windowControls);
    expect(controls).toEqual([false, true]);
  });

  it.each([
    [[], undefined],
    [["--mivo-connector-return-scheme="], ""],
    [["--mivo-connector-return-scheme=a", "--mivo-connector-return-scheme=b", "c"], "b"],
  ])("reads the return scheme from %j", (argv, scheme) => {
    expect(page({ argv }).mivo.connectorReturnScheme).toBe(scheme);
  });
});

describe("requests", () => {
  it.each<[string, (mivo: MivoBridge) => Promise<unknown>, unknown[][], unknown]>([
    ["a payload as it is", (mivo) => mivo.openFolder("/a"), [["mivo:open-folder", "/a"]], "reply"],
    ["no payload that was not given", (mivo) => mivo.pickFolder(), [["mivo:pick-folder"]], "reply"],
    [
      "no payload where there is none",
      (mivo) => (mivo.appVersion as Send)("event"),
      [["mivo:app-version"]],
      "reply",
    ],
    [
      "no error report",
      (mivo) => (mivo.telemetry as Send)({ type: "handled" }),
      [],
      { ok: false, error: "invalid" },
    ],
    [
      "other telemetry",
      (mivo) => (mivo.telemetry as Send)({ type: "page" }),
      [["mivo:telemetry", { type: "page" }]],
      "reply",
    ],
    [
      "no frame without a loopback origin",
      (mivo) => mivo.registerViewFrame({ mount_id: "m", origin: "http://127.0.0.1" }),
      [],
      { ok: false, error: "invalid" },
    ],
    ["no frame without an id", (mivo) => mivo.revokeViewFrame({ frame_id: "" }), [], { ok: true }],
  ])("send %s", async (_name, call, requests, answer) => {
    const { mivo, sent } = page({ reply: "reply" });
    expect(await call(mivo)).toEqual(answer);
    expect(sent).toEqual(requests);
  });

  it("check what the main process says of view frames", async () => {
    const input = { mount_id: "m", origin: "http://127.0.0.1:4000" };
    const reply = { ok: true, frame_id: "f" };
    expect(await page({ reply }).mivo.registerViewFrame(input)).toEqual(reply);
    await expect(page({ reply: { ok: true } }).mivo.registerViewFrame(input)).rejects.toThrow();
  });
});

describe("subscriptions", () => {
  it("get the body alone and end one at a time", () => {
    const { mivo, push } = page();
    const heard: unknown[][] = [];
    const listener = (...args: unknown[]) => heard.push(args);
    const [first, second] = [mivo.onWindowState(listener), mivo.onWindowState(listener)];
    push("mivo:window-state", 1);
    first();
    first();
    push("mivo:window-state", 2);
    second();
    push("mivo:window-state", 3);
    expect(heard).toEqual([[1], [1], [2]]);
  });

  it("let go of whoever listened, whatever keeps the way there", () => {
    const { mivo, push } = page({ off: () => {} });
    const heard: unknown[] = [];
    mivo.onWindowState((state) => heard.push(state))();
    push("mivo:window-state", 1);
    expect(heard).toEqual([]);
  });

  it("pass on only what the two special ones are for", async () => {
    const { mivo, push } = page();
    const heard: unknown[][] = [];
    mivo.onDictationSpeechCancel((...args) => heard.push(args));
    mivo.onComputerUseNotice((...args) => heard.push(args));
    push("mivo:dictation-speech", { action: "cancel", sessionId: SESSION, more: 1 });
    push("mivo:dictation-speech", { action: "cancel", sessionId: SESSION });
    push("mivo:computer-use", "anything");
    await vi.waitFor(() => expect(heard).toEqual([[], [SESSION]]));
  });
});
