import type { MenuCommand, WindowCommand } from "@mivo/shared/bridge/contract";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useEffectEvent } from "react";
import { isMac, type WindowPlatform, windowControlsStyle } from "../device/platform";
import { hasWindowControls, sendWindowControl, setRail, useMaximised } from "../device/window-state";
import { useStore } from "../hooks/use-store";
import { installBackNavigation } from "../router/back";
import { cancelTopDialog } from "../ui/top-layer";
import { subscribeMenuCommands } from "./menu-commands";

const awaitedChoices = createExternalStore(0);

/** While a dialog is there that calls this, a choice has to be made before the window can be closed by its button. */
export function useChoiceBeforeClose(): void {
  useEffect(() => {
    awaitedChoices.set(awaitedChoices.getSnapshot() + 1);
    return () => awaitedChoices.set(awaitedChoices.getSnapshot() - 1);
  }, []);
}

interface WindowControls {
  readonly platform: WindowPlatform;
  readonly maximised: boolean;
  readonly hideClose: boolean;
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
    () => (platform === "none" ? undefined : installBackNavigation(platform === "macos", cancelTopDialog)),
    [platform],
  );
  const passOn = useEffectEvent(onMenuCommand);
  useEffect(() => subscribeMenuCommands((command) => passOn(command)), []);
  useEffect(() => setRail(rail), [rail]);
  return {
    platform,
    maximised: useMaximised(),
    hideClose: useStore(awaitedChoices) > 0,
    control: sendWindowControl,
  };
}
