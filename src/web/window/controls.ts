import type { MenuCommand, WindowCommand } from "@mivo/shared/bridge/contract";
import { useEffect, useEffectEvent } from "react";
import { isMac, type WindowPlatform, windowControlsStyle } from "../device/platform";
import { hasWindowControls, sendWindowControl, setRail, useMaximised } from "../device/window-state";
import { installBackNavigation } from "../router/back";
import { subscribeMenuCommands } from "./menu-commands";

interface WindowControls {
  readonly platform: WindowPlatform;
  readonly maximised: boolean;
  readonly control: (command: WindowCommand) => void;
}

/** For the frame of the page: makes it a window of the desktop, with its controls, menu and ways back. */
export function useWindowControls(
  rail: boolean,
  onMenuCommand: (command: MenuCommand) => void,
): WindowControls {
  const platform = windowControlsStyle(isMac(), hasWindowControls());
  // A browser has its own ways back.
  useEffect(
    () => (platform === "none" ? undefined : installBackNavigation(platform === "macos")),
    [platform],
  );
  const passOn = useEffectEvent(onMenuCommand);
  useEffect(() => subscribeMenuCommands((command) => passOn(command)), []);
  useEffect(() => setRail(rail), [rail]);
  return { platform, maximised: useMaximised(), control: sendWindowControl };
}
