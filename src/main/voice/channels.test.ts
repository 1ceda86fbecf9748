import type { VoiceReply, VoiceRequest } from "@mivo/shared/voice/contract";
import { expect, it, vi } from "vitest";
import type { HostChannels, HostPage, StartedNavigation } from "../host";
import { registerVoiceIpc } from "./channels";
import { createVoiceInstaller } from "./installer";

const OK = { ok: true };
const refused = (error: string) => ({ ok: false, error });

function createPage() {
  const listeners = new Map<string, (event?: unknown) => void>();
  const page = {
    isDestroyed: () => false,
    send: vi.fn(),
    on(event: string, listener: (event?: unknown) => void) {
      listeners.set(event, listener);
      return () => void listeners.delete(event);
    },
  };
  return {
    page: page as unknown as HostPage,
    sent: page.send,
    navigate: (isSameDocument: boolean) =>
      listeners.get("did-start-navigation")?.({ isSameDocument, isMainFrame: true } as StartedNavigation),
  };
}

function setUp() {
  const on = { enabled: true, quitting: false };
  let serve: Parameters<HostChannels["handle"]>[1] = () => {};
  let hear: () => void = () => {};
  let answer: (reply: VoiceReply) => void = () => {};
  const engine = {
    speak: vi.fn((_request: unknown, deliver: (frame: never) => void) => {
      hear = () => deliver({ type: "audio", id: "1", seq: 0, pcm: new Uint8Array(2) } as never);
      return new Promise<VoiceReply>((resolve) => {
        answer = resolve;
      });
    }),
    cancel: vi.fn(),
    warm: vi.fn(),
    prepare: vi.fn(),
    reset: vi.fn(async () => {}),
    quit: vi.fn(),
  };
  const channel = registerVoiceIpc(
    { handle: (_channel, handler) => (serve = handler), removeHandler: () => {} },
    {
      engine,
      installer: createVoiceInstaller({ directory: "", release: null, platform: "", fetch: vi.fn() }),
      isAvailable: () => true,
      isEnabled: () => on.enabled,
      isQuitting: () => on.quitting,
    },
  );
  const ask = async (sender: HostPage, request: VoiceRequest | object) =>
    serve({ sender, senderFrame: { url: "mivo://app/", parent: null } }, request);
  return { ask, channel, engine, on, hear: () => hear(), answer: (reply: VoiceReply) => answer(reply) };
}

const speak = { id: "1", text: "Hello", locale: "en", voice: "Heart", speed: "normal" };

it("lets one chat of one page speak, and sends the sound to that page", async () => {
  const { ask, engine, hear, answer } = setUp();
  const [first, second] = [createPage(), createPage()];
  expect(await ask(first.page, { action: "speak", chat: "a", ...speak })).toEqual(refused("unavailable"));
  expect(await ask(first.page, { action: "attach", chat: "a" })).toEqual(OK);
  expect(await ask(second.page, { action: "attach", chat: "a" })).toEqual(refused("busy"));
  expect(await ask(first.page, { action: "speak", chat: "b", ...speak })).toEqual(refused("unavailable"));

  const spoken = ask(first.page, { action: "speak", chat: "a", ...speak });
  await vi.waitFor(() => expect(engine.speak).toHaveBeenCalled());
  hear();
  expect(first.sent).toHaveBeenCalledTimes(1);
  // The same page goes on with another chat: what comes for the first is heard no more.
  expect(await ask(first.page, { action: "attach", chat: "b" })).toEqual(OK);
  hear();
  answer({ ok: true });
  expect(await spoken).toEqual(OK);
  expect(first.sent).toHaveBeenCalledTimes(1);
  expect(second.sent).not.toHaveBeenCalled();
});

it("makes room for another page once the first shows something else", async () => {
  const { ask, engine } = setUp();
  const [first, second] = [createPage(), createPage()];
  await ask(first.page, { action: "attach", chat: "a" });
  first.navigate(true);
  expect(await ask(second.page, { action: "attach", chat: "a" })).toEqual(refused("busy"));
  first.navigate(false);
  expect(engine.warm.mock.calls).toEqual([[true], [false]]);
  expect(await ask(second.page, { action: "attach", chat: "a" })).toEqual(OK);
});

it("answers nobody without a right to it, nor what it does not know", async () => {
  const { ask, channel, engine, on } = setUp();
  const { page } = createPage();
  expect(await ask(page, { action: "availability" })).toEqual(OK);
  expect(await ask(page, { action: "availability", more: 1 })).toEqual(refused("unavailable"));
  await ask(page, { action: "attach", chat: "a" });
  on.enabled = false;
  await channel.revoke();
  expect(engine.warm).toHaveBeenLastCalledWith(false);
  expect(await ask(page, { action: "availability" })).toEqual(refused("unavailable"));
  on.enabled = true;
  on.quitting = true;
  await channel.stop();
  expect(await ask(page, { action: "availability" })).toEqual(refused("unavailable"));
  on.quitting = false;
  expect(await ask(page, { action: "availability" })).toEqual(OK);
});
