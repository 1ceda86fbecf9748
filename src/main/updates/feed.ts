import { buildSettings } from "../app/build-settings";
import type { ReleaseChannel } from "../app/release-channel";

/** The folder on the update host that holds a channel's newest release. */
export const updateFeedUrl = (channel: ReleaseChannel): string =>
  channel === "stable" ? buildSettings.updateOrigin : `${buildSettings.updateOrigin}/${channel}`;

const INSTALLER_ASSETS = {
  win32: "Mivo-win-x64.exe",
  linux: "Mivo-linux-x64.deb",
  appImage: "Mivo-linux-x64.AppImage",
};

/** The file that a person can install by hand; macOS has none. */
export function installerAsset(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string | undefined {
  if (platform === "linux") return env.APPIMAGE ? INSTALLER_ASSETS.appImage : INSTALLER_ASSETS.linux;
  return platform === "win32" ? INSTALLER_ASSETS.win32 : undefined;
}
