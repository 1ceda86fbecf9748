import {
  EMPTY_VOICE_STATUS,
  type VoiceDownloadReply,
  type VoiceId,
  type VoicePlan,
  type VoiceRequest,
  type VoiceStatus,
} from "@mivo/shared/voice/contract";
import { beforeEach, expect, it, vi } from "vitest";
import { toastTitles } from "../ui/testing";
import { clearToasts } from "../ui/toasts";
import { createVoiceModelControls } from "./model-controls";
import { DEFAULT_VOICE_PREFERENCES, readVoicePreferences, VOICE_PREFERENCES_KEY } from "./preferences";

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
});
beforeEach(() => {
  stored.clear();
  clearToasts();
});

const downloading = (voice: VoiceId): VoiceStatus => ({
  ...EMPTY_VOICE_STATUS,
  phase: "downloading",
  voice,
  size: 10,
});
const arrived = (voice: VoiceId): VoiceStatus => ({ ...EMPTY_VOICE_STATUS, voice, installed: [voice] });

/** The main process as the page sees it. */
async function connect(status = EMPTY_VOICE_STATUS) {
  // The tests change these answers between steps, and the request handler reads them anew at a
  // call.
  const main = {
    status,
    plan: { size: 10, first: true } as VoicePlan | null,
    sent: [] as VoiceRequest[],
    reply: { ok: true } as VoiceDownloadReply,
    // Does nothing until connect() hands over its listener; from then on a test can push a status.
    push: (_status: VoiceStatus) => {},
  };
  const controls = createVoiceModelControls(
    async (request) => {
      main.sent.push(request);
      if (request.action === "status") return main.status;
      if (request.action === "plan") return main.plan;
      return request.action === "download" ? main.reply : { ok: true };
    },
    (listener) => {
      main.push = listener;
      return () => {};
    },
  );
  controls.connect();
  // Connecting asks for availability first and for the status after it, so a status in the store
  // means that both answers have come.
  await vi.waitFor(() => expect(controls.store.getSnapshot().status).not.toBeNull());
  const dialog = () => controls.store.getSnapshot().dialog;
  const downloads = () => main.sent.filter(({ action }) => action === "download");
  return { controls, main, dialog, downloads };
}

it("downloads no more than the person was shown, and asks again for more", async () => {
  const { controls, main, dialog, downloads } = await connect();
  await controls.openDownload("Heart");
  main.plan = { size: 20, first: true };
  await controls.act("download");
  expect(dialog()).toEqual({ type: "download", voice: "Heart", plan: main.plan, reconfirm: true });
  expect(downloads()).toEqual([]);
  // Another voice has brought some of it meanwhile.
  main.plan = { size: 5, first: false };
  // The person last saw 20, so a plan of 5 goes through without a question, and the request
  // carries the 5.
  await controls.act("download");
  expect(downloads()).toEqual([{ action: "download", voice: "Heart", size: 5 }]);
  main.reply = { ok: false, error: "plan-changed", plan: { size: 30, first: true } };
  await controls.act("download");
  expect(dialog()).toMatchObject({ plan: { size: 30 }, reconfirm: true });
});

it.each([
  ["once, with the dialog closed", false, false, ["voice.download.ready"]],
  ["by closing the dialog", true, false, []],
  ["not at all for a call, which does it itself", false, true, []],
])("tells that a voice is ready %s", async (_name, isOpen, isForCall, toasts) => {
  const { controls, main, dialog } = await connect();
  if (isOpen) await controls.openDownload("Heart");
  const started = isForCall ? controls.downloadForCall("Heart", 10) : undefined;
  // Pushed before the call's request settles: downloadForCall forgets its voice on settling unless
  // the status already shows that voice downloading, and the arrival would then bring a toast.
  main.push(downloading("Heart"));
  await started;
  main.push(arrived("Heart"));
  expect(dialog()).toBeNull();
  expect(toastTitles()).toEqual(toasts);
});

it("offers to download a chosen voice as soon as there are others", async () => {
  const { controls, main, dialog } = await connect();
  controls.pick("en", "Puck");
  // Puck does not speak this language, so the choice stays Ingrid.
  controls.pick("nb-NO", "Puck");
  expect(controls.store.getSnapshot().preferences.choices).toMatchObject({ en: "Puck", "nb-NO": "Ingrid" });
  expect(readVoicePreferences().choices.en).toBe("Puck");
  // No plan was asked for, as no voice is installed yet.
  expect(main.sent.at(-1)?.action).toBe("status");
  main.push(arrived("Puck"));
  controls.pick("en", "Heart");
  // pick does not hand back the promise of the dialog it opens, so the test has to wait for it.
  await vi.waitFor(() => expect(dialog()).toMatchObject({ voice: "Heart" }));
});

it("says so when it cannot find out what a voice needs", async () => {
  const { controls, main } = await connect();
  // null does not fit the plan's schema, so the request counts as failed.
  main.plan = null;
  await controls.openDownload("Heart");
  expect(controls.store.getSnapshot()).toMatchObject({ failed: true, busy: false, dialog: null });
  main.push(EMPTY_VOICE_STATUS);
  expect(controls.store.getSnapshot().failed).toBe(false);
});

// The first text is not JSON, the second lacks the choices, and the third gives Norwegian a voice
// that does not speak it.
it.each([
  ["", "broken"],
  ["of another shape", '{"speed":"fast"}'],
  [
    "with a voice of another language",
    '{"choices":{"en":"Heart","nb-NO":"Puck","pt-BR":"Alex"},"speed":"fast"}',
  ],
])("begins anew with stored preferences %s", (_name, text) => {
  stored.set(VOICE_PREFERENCES_KEY, text);
  expect(readVoicePreferences()).toEqual(DEFAULT_VOICE_PREFERENCES);
});
