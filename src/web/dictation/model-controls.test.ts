/*
 * Tests the controls of the dictation model without a bridge: setUp passes in a request function
 * that the test answers and a listener that the test pushes statuses into. The tests then look at
 * the store's snapshot and at the toasts. Toasts are shared by the whole module, so they are
 * cleared before each test.
 */
import type { DictationStatus } from "@mivo/shared/dictation/contract";
import { beforeEach, expect, it } from "vitest";
import { toastTitles } from "../ui/testing";
import { clearToasts } from "../ui/toasts";
import { createDictationModelControls } from "./model-controls";

beforeEach(clearToasts);

const at = (phase: DictationStatus["phase"], downloaded = 0): DictationStatus => ({
  phase,
  size: 10,
  downloaded,
});

/**
 * Connects at once, so a first "status" request is already running when a test gets the controls.
 */
function setUp(request: () => Promise<DictationStatus> = async () => at("none")) {
  let push = (_status: DictationStatus) => {};
  const controls = createDictationModelControls(request, (listener) => {
    push = listener;
    return () => {};
  });
  controls.connect();
  return { ...controls, push: (status: DictationStatus) => push(status) };
}

it.each([
  ["with the dialog closed", null, undefined, ["dictation.download.ready.title"]],
  ["with the dialog open, which then closes", "download", undefined, []],
  ["for a call, which tells it itself", null, "call", []],
] as const)("tells that dictation is ready, %s", async (_case, dialog, origin, told) => {
  const controls = setUp(async () => at("downloading"));
  // The request from connect still runs, so this one returns without asking. Waiting a turn of the
  // event loop lets the first one settle; otherwise the download below would be dropped as well.
  await controls.execute("status");
  await new Promise(setImmediate);
  await controls.execute("download", origin);
  controls.open(dialog);
  // Between two files.
  controls.push(at("none", 5));
  controls.push(at("downloading", 5));
  controls.push(at("verifying", 10));
  // Comes right after "verifying", a busy phase, and so counts as the end of a download.
  controls.push(at("ready", 10));
  expect(toastTitles()).toEqual(told);
  expect(controls.getSnapshot().dialog).toBeNull();
});

it("keeps a status that came while an older answer was on its way", async () => {
  let answer = (_status: DictationStatus) => {};
  const controls = setUp(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  // Raises the count of applied statuses, so the older answer, "none", no longer matches the count
  // taken before the request and is thrown away.
  controls.push(at("downloading", 5));
  answer(at("none"));
  await new Promise(setImmediate);
  expect(controls.getSnapshot()).toMatchObject({ status: at("downloading", 5), busy: false });
});

it("offers to try again what failed", async () => {
  const controls = setUp(() => Promise.reject(new Error("gone")));
  await new Promise(setImmediate);
  expect(controls.getSnapshot()).toMatchObject({ status: null, failed: true, busy: false });
  controls.open("remove");
  await controls.execute("remove");
  // The dialog closes although the removal failed; the toast offers the retry.
  expect(controls.getSnapshot().dialog).toBeNull();
  expect(toastTitles()).toEqual(["dictation.download.failed.title", "dictation.settings.remove.error.title"]);
});
