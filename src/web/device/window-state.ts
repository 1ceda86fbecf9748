import type { WindowCommand, WindowState } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { windowPushes, windowRequests } from "@mivo/shared/bridge/requests/window";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useStoreSelector } from "../hooks/use-store";
import { askBridge, bridgeOf, followBridge } from "./bridge";
import type { WindowPlatform } from "./platform";

/** What views read; the zoom goes straight into the page's style. */
const windowStore = createExternalStore<Omit<WindowState, "zoom">>({
  maximised: false,
  fullScreen: false,
  naturalScrolling: true,
});

/** Whether the page draws the title bar and the caption buttons of its window. */
export const hasWindowControls = (source?: MivoBridge | null): boolean =>
  bridgeOf(source)?.features.windowControls === true;

export function sendWindowControl(command: WindowCommand, source?: MivoBridge | null): void {
  reportFailure(askBridge(bridgeOf(source), windowRequests.windowControl, command), "mivo.window_control");
}

/** Tells the main process whether the sidebar is collapsed: macOS places its window buttons by it. */
export function setRail(rail: boolean, source?: MivoBridge | null): void {
  reportFailure(askBridge(bridgeOf(source), windowRequests.setRail, { rail }), "mivo.rail");
}

function reportFailure(request: Promise<unknown>, site: string) {
  request.catch((error) => reportHandledError(error, { site }));
}

export const subscribeWindowState = (
  listener: (state: WindowState) => void,
  source?: MivoBridge | null,
): (() => void) => followBridge(bridgeOf(source), windowPushes.onWindowState, listener);

/** Keeps the page's view of its window up to date, from the moment the page loads. */
export function bindWindowState(document: Document, source?: MivoBridge | null): () => void {
  const { style } = document.documentElement;
  return subscribeWindowState(({ zoom, ...state }) => {
    if (!structurallyEqual(state, windowStore.getSnapshot())) windowStore.set(state);
    style.setProperty("--zoom", String(zoom));
    // In full screen there are no window buttons to leave room for.
    if (state.fullScreen) style.setProperty("--mac-header-band", "var(--spacing-header)");
    else style.removeProperty("--mac-header-band");
  }, source);
}

export const isNaturalScrolling = (): boolean => windowStore.getSnapshot().naturalScrolling;

export const useMaximised = (): boolean => useStoreSelector(windowStore, (state) => state.maximised);

export const useFullScreen = (): boolean => useStoreSelector(windowStore, (state) => state.fullScreen);

/** Whether the window buttons of macOS stand in the page's corner. */
export const needsMacTitleInset = (platform: WindowPlatform, fullScreen: boolean): boolean =>
  platform === "macos" && !fullScreen;

export const useMacTitleInset = (platform: WindowPlatform): boolean =>
  needsMacTitleInset(platform, useFullScreen());
