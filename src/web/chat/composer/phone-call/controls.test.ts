import type { PhoneCallMode } from "@mivo/shared/phone/protocol";
import { beforeEach, expect, it, vi } from "vitest";
import { toastTitles } from "../../../ui/testing";
import { clearToasts } from "../../../ui/toasts";
import type { PhoneCallHandlers, PhoneCallOutcome, PhoneReadiness } from "../../../voice/phone-call/host";
import { createPhoneCallControls, type PhoneField } from "./controls";

vi.mock("../../../voice/call-audio", () => ({ attachCallAnalyser: () => () => {} }));

const READY = { desktop_running: true, dictation_ready: true, voice_ready: true };

/** A phone in an open chat, with a draft that stands at its end. */
function phone(readiness: PhoneReadiness = READY) {
  const calls: {
    mode: PhoneCallMode;
    app: PhoneCallHandlers["app"];
    microphone: PhoneCallHandlers["microphone"];
    end: (how: PhoneCallOutcome) => void;
  }[] = [];
  let field: PhoneField = { value: "Hello", selection: { start: 5, end: 5 } };
  const controls = createPhoneCallControls({
    host: {
      phoneCall({ mode }, { app, microphone }) {
        const done = new Promise<PhoneCallOutcome>((end) => calls.push({ mode, app, microphone, end }));
        return { done, end: () => {}, finish: () => {} };
      },
      phoneCallReadiness: { subscribe: () => () => {}, getSnapshot: () => readiness, refresh: () => {} },
    },
    chat: { id: "chat", agent: "Ana", coworkerId: "ana" },
    isOffline: () => false,
    isDisabled: () => false,
    read: () => field,
    write(value, caret) {
      field = { value, selection: { start: caret, end: caret } };
    },
  });
  /** Ends the latest call this way, and lets the page hear of it. */
  const end = async (how: PhoneCallOutcome) => {
    calls.at(-1)?.end(how);
    await new Promise(setImmediate);
  };
  const change = (value: string) => {
    field = { ...field, value };
  };
  return { controls, calls, end, change, draft: () => field.value, view: controls.view.getSnapshot };
}

beforeEach(clearToasts);

it("calls once more where the connection broke, and says so the second time", async () => {
  const { controls, calls, end, view } = phone();
  controls.start("brainstorm");
  calls[0]?.app({ type: "state", state: "speaking" });
  expect(view().session).toEqual({ mode: "brainstorm", state: "speaking" });
  await end("disconnected");
  expect([calls.length, view().session?.state]).toEqual([2, "reconnecting"]);
  await end("disconnected");
  expect([calls.length, view().session, toastTitles()]).toEqual([2, null, ["voice.phone.failed.title"]]);
});

it("writes what is dictated into the draft, and puts that back where dictation fails", async () => {
  const { controls, calls, end, draft, view } = phone();
  controls.start("dictation");
  calls[0]?.app({ type: "state", state: "listening" });
  calls[0]?.app({ type: "transcript", text: "from my phone" });
  calls[0]?.app({ type: "transcript", text: "again" });
  expect(draft()).toBe("Hello from my phone again");
  await end("failed");
  expect([draft(), view().caption, toastTitles()]).toEqual(["Hello", null, ["dictation.mic.error.title"]]);

  controls.start("dictation");
  calls[1]?.app({ type: "state", state: "listening" });
  calls[1]?.app({ type: "transcript", text: "there" });
  controls.finishDictation();
  await end("ended");
  expect([draft(), view().caption]).toEqual(["Hello there", "draft"]);
});

it("keeps what comes back into the draft while somebody dictates", async () => {
  const { controls, calls, change, end, draft } = phone();
  controls.start("dictation");
  calls[0]?.app({ type: "state", state: "listening" });
  calls[0]?.app({ type: "transcript", text: "from" });
  change(`Not sent\n\n${draft()}`);
  calls[0]?.app({ type: "transcript", text: "my phone" });
  expect(draft()).toBe("Not sent\n\nHello from my phone");
  change(`${draft()}!`);
  await end("failed");
  expect(draft()).toBe("Not sent\n\nHello from my phone!");
});

it.each<[PhoneCallOutcome, string | null, string | null, string[]]>([
  ["voiceNotReady", "voiceNotReady", null, []],
  ["busy", "busy", "busy", []],
  ["upgrade", "update", "update", []],
  ["expired", null, null, ["voice.phone.ended.title"]],
  ["ended", null, null, []],
])("after a call that ended as %s", async (outcome, brainstorm, dictation, told) => {
  const { controls, calls, end } = phone();
  controls.start("brainstorm");
  calls[0]?.app({ type: "state", state: "listening" });
  await end(outcome);
  expect([controls.reason("brainstorm"), controls.reason("dictation"), toastTitles()]).toEqual([
    brainstorm,
    dictation,
    told,
  ]);
});

it.each([
  ["brainstorm", undefined, ["voice.phone.failed.title"]],
  ["dictation", "writing", []],
] as const)("notices in a call for %s that the microphone is gone", (mode, state, told) => {
  const { controls, calls, view } = phone();
  controls.start(mode);
  calls[0]?.app({ type: "state", state: "listening" });
  const track = Object.assign(new EventTarget(), { enabled: true });
  calls[0]?.microphone({ getAudioTracks: () => [track] } as unknown as MediaStream);
  track.dispatchEvent(new Event("ended"));
  expect([view().session?.state, toastTitles()]).toEqual([state, told]);
});

it("does not call a computer that does not answer", () => {
  const { controls, calls, view } = phone("offline");
  controls.start("brainstorm");
  expect([calls.length, view().offlineDialog]).toEqual([0, true]);
  controls.start("dictation");
  expect([calls.length, view().caption]).toEqual([0, "dictation"]);
});
