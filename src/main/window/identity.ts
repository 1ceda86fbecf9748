import { join } from "node:path";
import { type BuildInfo, buildChannel, DEV_APP_ID } from "../app/release-channel";
import type { HostApp } from "../host";

/** How a build shows itself on the desktop. */
export interface AppIdentity {
  readonly title: string;
  /** Windows groups the taskbar by it. */
  readonly appUserModelId: string;
  readonly returnScheme: string;
  /** Links back to the app reach installed builds only. */
  readonly registersReturnScheme: boolean;
  iconFile(platform: NodeJS.Platform): string;
}

export const iconDirectory = ({
  packaged,
  resourcesPath,
  appPath,
}: Pick<HostApp, "packaged" | "resourcesPath" | "appPath">): string =>
  packaged ? join(resourcesPath, "icons") : join(appPath, "resources");

export function appIdentity(build: BuildInfo, iconFolder: string): AppIdentity {
  const { channel, appId, productName, scheme } = buildChannel(build);
  const { packaged } = build;
  const icon = !packaged ? "icon-dev" : channel === "alpha" ? "icon-preview" : "icon";
  return {
    title: packaged ? productName : "Mivo (dev)",
    appUserModelId: packaged ? appId : DEV_APP_ID,
    returnScheme: scheme,
    registersReturnScheme: packaged,
    iconFile: (platform) => join(iconFolder, `${icon}.${platform === "win32" ? "ico" : "png"}`),
  };
}

export function applyAppIdentity(
  app: Pick<HostApp, "setUserModelId">,
  platform: NodeJS.Platform,
  identity: AppIdentity,
  windowsStore: boolean,
): void {
  // The Store gives its applications an identity of their own.
  if (platform === "win32" && !windowsStore) app.setUserModelId(identity.appUserModelId);
}
