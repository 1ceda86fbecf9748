import type { FirstRunStep } from "@mivo/shared/records/first-run";
import type { MacPermission } from "@mivo/shared/records/product-fields";
import { expect, it } from "vitest";
import { macPermissionOffer, macPermissionState } from "./mac-permission-rows";
import { listedSteps, nextFirstRunStep, openFirstRunStep } from "./steps";

it.each<[stored: FirstRunStep, mac: boolean, wayToTheApp: string]>([
  ["signIn", false, "signIn aiApps"],
  ["signIn", true, "signIn aiApps permissions startChat"],
  ["permissions", false, "startChat"],
  ["firstCoworker", false, "aiApps"],
  ["firstProject", true, "permissions startChat"],
  ["done", true, ""],
])("goes on from the stored step %s (on a Mac: %s) through %j", (stored, mac, way) => {
  const steps: string[] = [];
  let open = openFirstRunStep(stored, mac);
  while (open) {
    steps.push(open);
    open = openFirstRunStep(nextFirstRunStep(open, mac), mac);
  }
  expect(steps.join(" ")).toBe(way);
});

it("lists the steps ahead, with those for a Mac only there", () => {
  const listed = (mac: boolean) => listedSteps("aiApps", mac).map(({ step, status }) => `${step}: ${status}`);
  expect(listed(false)).toEqual(["signIn: done", "aiApps: current"]);
  expect(listed(true)).toEqual(["signIn: done", "aiApps: current", "permissions: upcoming"]);
});

const status = {
  notifications: "not-determined",
  microphone: "restricted",
  computer: { accessibility: true, screenRecording: false, restart: false },
} as const;

it.each<[MacPermission, attempted: boolean, says: string, request: string | null, showsSettings: boolean]>([
  ["notifications", false, "settings.browsers.computer.notAllowed", "firstRun.permissions.request", false],
  ["microphone", true, "settings.browsers.computer.notAllowed", null, true],
  ["accessibility", true, "settings.browsers.computer.allowed", null, false],
  ["screenRecording", false, "settings.browsers.computer.notAllowed", "firstRun.permissions.request", false],
  ["screenRecording", true, "settings.browsers.computer.notAllowed", "common.tryAgain", true],
])("offers for %s (asked before: %s) what the system still allows", (permission, attempted, ...offer) => {
  const [label, request, showsSettings] = offer;
  expect(macPermissionOffer(macPermissionState(permission, status), attempted)).toMatchObject({
    label,
    request,
    showsSettings,
  });
});
