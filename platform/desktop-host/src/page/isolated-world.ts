import type { BridgeHost, ChannelListener } from "../../../../src/bridge/host";
import type { BridgeSetup, FromBridge, PageSignal, ToBridge } from "../bridge-messages";
import { fromText, toText } from "../values";
import { createCrossing, HANDSHAKE } from "./crossing";

declare const setup: BridgeSetup;
/** The binding that Chromium gives to this world alone. */
declare function mivoSend(text: string): void;

const isOwnPage = setup.hosts.some(
  (end) => location.protocol === "https:" && location.hostname.endsWith(end),
);
if (window.top === window && isOwnPage) startBridge();

function startBridge(): void {
  const answers = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ChannelListener[]>();
  let lastRequest = 0;

  const send = (message: FromBridge) => mivoSend(toText(message));

  const hear = (text: string) => {
    const message = fromText(text) as ToBridge;
    if (message[0] === "push") {
      for (const listener of [...(listeners.get(message[1]) ?? [])]) listener({}, message[2]);
      return;
    }
    const answer = answers.get(message[1]);
    answers.delete(message[1]);
    if (message[0] === "answer") answer?.resolve(message[2]);
    else answer?.reject(new Error(message[2]));
  };
  // The host calls it by this name; the page's code has a global object of its own.
  Object.assign(globalThis, { hear });

  const line = document.createElement("mivo-line");
  document.dispatchEvent(new MouseEvent(HANDSHAKE, { relatedTarget: line }));
  const crossing = createCrossing(line, "bridge", "page", () => {});

  const host: BridgeHost = {
    isMainFrame: true,
    platform: setup.platform,
    argv: setup.argv,
    expose: crossing.offer,
    invoke: (channel, ...payload) =>
      new Promise((resolve, reject) => {
        lastRequest += 1;
        answers.set(lastRequest, { resolve, reject });
        send(["request", lastRequest, channel, payload[0]]);
      }),
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    off(channel, listener) {
      const heard = listeners.get(channel) ?? [];
      const at = heard.indexOf(listener);
      listeners.set(
        channel,
        heard.filter((_, index) => index !== at),
      );
    },
    pathForFile: () => {
      throw new Error("The desktop host does not offer pathForFile yet.");
    },
  };

  const module = { exports: {} as { exposeBridge?: (host: BridgeHost) => void } };
  setup.run(module.exports, module);
  module.exports.exposeBridge?.(host);

  const signal = (name: PageSignal) => () => send(["signal", name]);
  addEventListener("focus", signal("focus"));
  addEventListener("blur", signal("blur"));
  addEventListener("resize", signal("placed"));
  // A window is moved by its frame: the pointer comes back to the page when that is over.
  document.addEventListener("pointerenter", signal("placed"));
}
