import { type Dirent, readdirSync } from "node:fs";
import type { HostCommandLine } from "../host";

interface Graphics {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  readonly commandLine: HostCommandLine;
  readonly listDevices?: () => readonly Pick<Dirent, "name" | "isCharacterDevice">[];
}

const BACKEND = "ozone-platform";

const listDrmDevices = () => readdirSync("/dev/dri", { withFileTypes: true });

/**
 * Under Wayland the page engine needs a graphics device. Where there is none, as in many virtual machines,
 * the window would stay empty; X11 draws without one, if it is there. Tells whether it switched.
 */
export function applyLinuxGraphics({
  platform,
  env,
  commandLine,
  listDevices = listDrmDevices,
}: Graphics): boolean {
  const isWayland = Boolean(env.WAYLAND_DISPLAY) || env.XDG_SESSION_TYPE === "wayland";
  if (platform !== "linux" || !isWayland || commandLine.hasSwitch(BACKEND)) return false;
  if (!env.DISPLAY || hasRenderDevice(listDevices)) return false;
  commandLine.appendSwitch(BACKEND, "x11");
  return true;
}

function hasRenderDevice(list: NonNullable<Graphics["listDevices"]>): boolean {
  try {
    return list().some((device) => /^renderD\d+$/.test(device.name) && device.isCharacterDevice());
  } catch {
    return false;
  }
}
