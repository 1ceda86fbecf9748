import type { PhoneCallSetupPart } from "@mivo/shared/phone/protocol";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { clearToasts, toastStore } from "../../ui/toasts";
import {
  type CallSetupOptions,
  type CallSetupPort,
  type CallSetupStatus,
  callSetupSnapshot,
  openCallSetup,
} from "./store";

const part = (phase: PhoneCallSetupPart["phase"], size = 10): PhoneCallSetupPart => ({
  phase,
  size,
  downloaded: phase === "ready" ? size : 0,
});
const status = (dictation: PhoneCallSetupPart, voice: PhoneCallSetupPart): CallSetupStatus => ({
  dictation,
  voice,
});
const READY = status(part("ready"), part("ready"));
const MISSING = status(part("none"), part("ready"));
const DOWNLOADING = status(part("downloading"), part("ready"));

/** A computer whose downloads stand where the test says. */
function computer(now: Awaited<ReturnType<CallSetupPort["check"]>>) {
  const listeners = new Set<() => void>();
  const port = {
    check: vi.fn(async () => now),
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    download: vi.fn(async () => become(DOWNLOADING)),
    cancel: vi.fn(async () => become(MISSING)),
  };
  function become(next: typeof now): void {
    now = next;
    for (const listener of listeners) listener();
  }
  return { port, become, listeners };
}

const start = vi.fn();
const callFromToast = vi.fn();
const unavailable = vi.fn();
const open = (port: CallSetupPort, chat: string, changes: Partial<CallSetupOptions> = {}) =>
  openCallSetup({
    chat,
    agent: "Ana",
    reply: "en",
    selection: "Heart",
    phone: false,
    port,
    start,
    callFromToast,
    unavailable,
    ...changes,
  });
const shown = () => callSetupSnapshot()?.status;

beforeEach(() => vi.clearAllMocks());
afterEach(() => {
  callSetupSnapshot()?.cancel();
  clearToasts();
});

it("calls at once where nothing is missing", async () => {
  const { port, listeners } = computer(READY);
  open(port, "ready");
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
  expect([callSetupSnapshot(), listeners.size]).toEqual([null, 0]);
});

it("calls once what the person agreed to has come", async () => {
  const { port, become } = computer(MISSING);
  open(port, "agreed");
  await vi.waitFor(() => expect(shown()).toBe(MISSING));
  callSetupSnapshot()?.download(MISSING);
  await vi.waitFor(() => expect(callSetupSnapshot()).toMatchObject({ status: DOWNLOADING, busy: false }));
  expect(port.download).toHaveBeenCalledWith(MISSING);
  become(READY);
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
});

it("goes on behind a closed dialog, shows itself again, and tells when calls are ready", async () => {
  const { port, become, listeners } = computer(MISSING);
  open(port, "closed");
  await vi.waitFor(() => expect(shown()).toBe(MISSING));
  callSetupSnapshot()?.download(MISSING);
  await vi.waitFor(() => expect(shown()).toBe(DOWNLOADING));
  callSetupSnapshot()?.close();
  expect([callSetupSnapshot(), listeners.size]).toEqual([null, 1]);

  const other = computer(MISSING);
  open(other.port, "closed");
  expect(callSetupSnapshot()).toMatchObject({ status: DOWNLOADING, canCancel: true });
  expect(other.port.check).not.toHaveBeenCalled();

  callSetupSnapshot()?.close();
  become(READY);
  await vi.waitFor(() => expect(toastStore.getSnapshot()).toHaveLength(1));
  toastStore.getSnapshot()[0]?.action?.onClick();
  expect([start.mock.calls.length, callFromToast.mock.calls.length]).toEqual([0, 1]);
});

it("stops only its own downloads when it is cancelled, and is gone at once", async () => {
  const { port } = computer(MISSING);
  open(port, "cancelled");
  await vi.waitFor(() => expect(shown()).toBe(MISSING));
  callSetupSnapshot()?.download(MISSING);
  callSetupSnapshot()?.cancel();
  expect(callSetupSnapshot()).toBeNull();
  await vi.waitFor(() => expect(port.cancel).toHaveBeenCalledOnce());
  expect(start).not.toHaveBeenCalled();
});

it("tells what keeps a phone from calling", async () => {
  open(computer("offline").port, "offline", { phone: true });
  await vi.waitFor(() => expect(shown()).toBe("offline"));
  callSetupSnapshot()?.close();
  open(computer("update").port, "old", { phone: true });
  await vi.waitFor(() => expect(unavailable).toHaveBeenCalledWith("update"));
  expect(callSetupSnapshot()).toBeNull();
});
