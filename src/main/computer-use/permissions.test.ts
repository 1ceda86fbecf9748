/*
 * Checks the macOS permission channel through a test channel, with simple functions in place of
 * the system. The first test goes through the channel without a driver and then with one; the
 * second checks how numbers become notification states.
 */
import { MAC_PERMISSIONS_CHANNEL } from "@mivo/shared/bridge/channels";
import { expect, it, vi } from "vitest";
import { testChannels } from "../runtime/testing";
import { notificationStatus, registerMacPermissionsIpc } from "./permissions";

const preferences = { mediaAccess: () => "granted" as const, askForMediaAccess: async () => true };

/**
 * Left without an argument, this registers the channel as on a Mac that has no driver.
 */
function register(computer?: Parameters<typeof registerMacPermissionsIpc>[0]["computer"]) {
  const { channels, call } = testChannels();
  const [openSettings, restart] = [vi.fn(async () => {}), vi.fn()];
  const readNotifications = async () => notificationStatus(3);
  const requestNotifications = async () => true;
  const own = { channels, preferences, readNotifications, requestNotifications, openSettings, restart };
  registerMacPermissionsIpc({ ...own, computer });
  return { ask: (request: object) => call(MAC_PERMISSIONS_CHANNEL, request), openSettings, restart };
}

it("tells and asks for what macOS allows", async () => {
  const without = register();
  const known = { notifications: "granted", microphone: "granted" };
  expect(await without.ask({ action: "status" })).toEqual({ ...known, computer: null });
  // With no driver there is nobody to ask for accessibility, so the answer is false and not an
  // error.
  expect(await without.ask({ action: "request", permission: "accessibility" })).toBe(false);
  await without.ask({ action: "settings", permission: "screenRecording" });
  expect(without.openSettings).toHaveBeenCalledWith(
    "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture",
  );
  // A request with an unknown key is refused as a whole, though its action is valid.
  await expect(without.ask({ action: "status", more: 1 })).rejects.toThrow();

  const permissions = { accessibility: true, screenRecording: false, restart: false };
  const request = vi.fn(async () => {});
  const review = async () => {};
  // The spread runs at each call, so setting permissions.restart further down changes the next
  // answer.
  const computer = { permissions: async () => ({ kind: "macos" as const, ...permissions }), request, review };
  const { ask, restart } = register(computer);
  expect(await ask({ action: "status" })).toEqual({ ...known, computer: permissions });
  expect(await ask({ action: "request", permission: "accessibility" })).toBe(true);
  expect(request).toHaveBeenCalledWith("accessibility");
  expect(await ask({ action: "restart" })).toBe(true);
  // The answer was true although no restart was due; it confirms the request, not a restart.
  expect(restart).not.toHaveBeenCalled();
  permissions.restart = true;
  await ask({ action: "restart" });
  expect(restart).toHaveBeenCalledTimes(1);
});

it("reads what the system says of notifications", () => {
  // 7 lies beyond the list of five and gives "unknown".
  expect([0, 1, 2, 3, 4, 7].map(notificationStatus)).toEqual([
    "not-determined",
    "denied",
    "granted",
    "granted",
    "granted",
    "unknown",
  ]);
});
