import { expect, it } from "vitest";
import { applyLinuxGraphics } from "./linux-graphics";

const WAYLAND = { WAYLAND_DISPLAY: "wayland-0", DISPLAY: ":0" };

it.each([
  ["linux", WAYLAND, ["card0"], [], "x11"],
  ["linux", { XDG_SESSION_TYPE: "wayland", DISPLAY: ":0" }, null, [], "x11"],
  ["linux", WAYLAND, ["renderD128"], [], undefined],
  ["linux", WAYLAND, [], ["ozone-platform"], undefined],
  ["linux", { WAYLAND_DISPLAY: "wayland-0" }, [], [], undefined],
  ["linux", { WAYLAND_DISPLAY: "" }, [], [], undefined],
  ["darwin", WAYLAND, [], [], undefined],
] as const)("%s with %j, devices %j and switches %j", (platform, env, devices, given, backend) => {
  const switches = new Map<string, string | undefined>();
  const switched = applyLinuxGraphics({
    platform,
    env,
    commandLine: {
      hasSwitch: (name) => (given as readonly string[]).includes(name),
      appendSwitch: (name, value) => void switches.set(name, value),
    },
    listDevices() {
      if (!devices) throw new Error("no such folder");
      return devices.map((name) => ({ name, isCharacterDevice: () => true }));
    },
  });
  expect(switched).toBe(backend !== undefined);
  expect(switches.get("ozone-platform")).toBe(backend);
});
