import { START_AT_LOGIN_FLAG } from "../app/arguments";
import type { ChannelIdentity } from "../app/release-channel";
import type { HostApp } from "../host";
import { writeAutostartEntry } from "./desktop-entry";

type LoginApp = Pick<HostApp, "packaged" | "argv" | "execPath" | "loginItem" | "setLoginItem">;

export interface LoginItem {
  /** Whether this start shows no window. */
  readonly hidden: boolean;
  /** Starts Mivo at login from now on, or no longer. */
  readonly apply: (openAtLogin: boolean) => Promise<void>;
}

export function loginItemForStartup(
  app: LoginApp,
  { platform, env }: Pick<NodeJS.Process, "platform" | "env">,
  home: string,
  channel: ChannelIdentity,
): LoginItem {
  const openedAtLogin = () =>
    platform === "darwin" ? app.loginItem().openedAtLogin : app.argv.includes(START_AT_LOGIN_FLAG);
  return {
    hidden: app.packaged && openedAtLogin(),
    apply: loginItemApplier(app, platform, (openAtLogin) =>
      writeAutostartEntry(openAtLogin, { env, home, execPath: app.execPath, channel }, START_AT_LOGIN_FLAG),
    ),
  };
}

export function loginItemApplier(
  app: Pick<HostApp, "packaged" | "setLoginItem">,
  platform: NodeJS.Platform,
  applyLinux: (openAtLogin: boolean) => Promise<void>,
): (openAtLogin: boolean) => Promise<void> {
  return async (openAtLogin) => {
    if (!app.packaged) return;
    if (platform === "linux") await applyLinux(openAtLogin);
    else app.setLoginItem({ openAtLogin, ...(platform === "win32" && { args: [START_AT_LOGIN_FLAG] }) });
  };
}

/** Starts the app again, with a window even if this run began without one. */
export const relaunchWithoutLoginFlag = (app: Pick<HostApp, "argv" | "relaunch">): void =>
  app.relaunch(app.argv.slice(1).filter((argument) => argument !== START_AT_LOGIN_FLAG));
