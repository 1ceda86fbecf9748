/*
 * Checks when the report dialog opens and which chat it takes along. Each test builds a fake page
 * whose screenshot stays pending until the test finishes it, so the state in between can be looked
 * at. The dialog, the account and the remembered chat live in module state, so the order of
 * sign-in, tracking and route changes matters.
 */
import type { Account } from "@mivo/shared/account/contract";
import { afterEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { accountStore } from "../stores/account";
import { SESSION } from "../stores/sample-session";
import {
  closeReportDialog,
  getReportDialog,
  openFeedback,
  openReportDialog,
  reportBrowserChat,
  trackBrowserChat,
} from "./dialog-state";

const signIn = (user_id: string) =>
  accountStore.set({ phase: "signedIn", account: { user_id } as Account, offline: false, error: null });

/** A page whose window can be pictured once the returned function is called. */
function openPage(hash: string, localHost: boolean) {
  let finish = (_picture: unknown) => {};
  const reportScreenshot = () =>
    new Promise((resolve) => {
      // Each request for a picture puts its own resolver here, and takePicture looks it up when
      // called, so one page can be pictured more than once.
      finish = resolve;
    });
  const root = { setAttribute: vi.fn(), removeAttribute: vi.fn() };
  const page = testPage({ hash, mivo: { features: { localHost }, reportScreenshot } });
  Object.assign(document, { documentElement: root, querySelector: () => null });
  return { page, root, takePicture: () => finish("jpeg") };
}

// The dialog store outlives a test. It is closed while the stubs still stand, because closing also
// looks up the bridge.
afterEach(() => {
  closeReportDialog();
  vi.unstubAllGlobals();
});

it("opens once, after the picture was taken of a page without private things", async () => {
  const { root, takePicture } = openPage("#/settings", true);
  const prefill = { title: "It broke", code: "timeout", key: "errors.screen.title" } as const;
  const opened = openReportDialog(prefill);
  // The first call sets its capturing flag before it awaits anything, so this one returns at once
  // and cannot replace the prefill.
  const ignored = openReportDialog();
  expect(getReportDialog().open).toBe(false);
  expect(root.removeAttribute).not.toHaveBeenCalled();
  takePicture();
  await Promise.all([opened, ignored]);
  expect(root.removeAttribute).toHaveBeenCalledWith("data-report-capture");
  expect(getReportDialog()).toEqual({ open: true, prefill, where: "settings" });
});

it("takes along the last chat of a page in a browser, but never somebody else's", async () => {
  const { page, takePicture } = openPage(`#/chat/${SESSION}`, false);
  // Signing in has to come before tracking: a chat is remembered only for a known user, and a
  // later sign-in alone does not remember it.
  signIn("ada");
  const stop = trackBrowserChat();
  page.location.hash = "#/more";
  const openThere = async (open: () => Promise<void>) => {
    const opened = open();
    takePicture();
    await opened;
    return reportBrowserChat();
  };
  expect(await openThere(openFeedback)).toBeNull();
  closeReportDialog();
  // The first dialog had to be closed before this, or the call would return early and the chat
  // would still be null.
  expect(await openThere(openReportDialog)).toBe(SESSION);
  signIn("bob");
  expect(getReportDialog().browserChat).toBeNull();
  stop();
});
