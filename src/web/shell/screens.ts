import { createExternalStore } from "@mivo/shared/stores/external-store";
import type { WindowPlatform } from "../device/platform";
import type { FirstRunFrameProps } from "../first-run/frame";
import { useStore } from "../hooks/use-store";
import { NeedsYouScreen } from "../needs-you/inbox/screen";
import type { Route } from "../router/parse-route";
import type { CurrentRoute } from "../router/router";
import { type LazyComponent, lazyComponent } from "../ui/lazy-component";

/** What a screen is given: where the person is, and what the window has room for. */
export interface ScreenProps<Name extends Route["name"] = Route["name"]> {
  readonly route: Extract<CurrentRoute, { readonly name: Name }>;
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
}

const chats = lazyComponent(async () => (await import("../chat/screen/routes")).ChatRoutes);
const settings = lazyComponent(async () => (await import("../settings/page")).SettingsPage);
const coworkers = lazyComponent(async () => (await import("../coworkers/pages/routes")).CoworkerRoutes);
const marketplace = lazyComponent(
  async () => (await import("../marketplace/pages/screen")).MarketplaceScreens,
);
const projects = lazyComponent(async () => (await import("../projects/screen")).ProjectsScreen);
const engineDetail = lazyComponent<ScreenProps<"engines">>(
  async () => (await import("../engines/settings/detail-page")).EngineDetailScreen,
);

/**
 * The screen of each route. Its code is loaded when the page starts there, else right after the first screen was
 * drawn. That holds as long as this `import()` is the only one of the screen.
 */
const SCREENS: { readonly [Name in Route["name"]]?: LazyComponent<ScreenProps<Name>> } = {
  activity: lazyComponent(async () => (await import("../activity/screen")).ActivityScreen),
  "all-projects": projects,
  change: chats,
  chat: chats,
  connector: lazyComponent(async () => (await import("../connectors/pages/page")).ConnectorScreen),
  coworker: coworkers,
  coworkers,
  "connector-browse": lazyComponent(
    async () => (await import("../connectors/pages/registry-screen")).ConnectorBrowseScreen,
  ),
  engines: settings,
  health: lazyComponent(async () => (await import("../health/page")).HealthPage),
  marketplace,
  "marketplace-detail": marketplace,
  // Mivo opens with it, so it is no part by itself.
  "needs-you": Object.assign(NeedsYouScreen, { preload: async () => {} }),
  new: lazyComponent(async () => (await import("../new-chat/project-screen")).ProjectNewChatScreen),
  "new-project": projects,
  project: lazyComponent(async () => (await import("../projects/page")).ProjectScreen),
  settings,
  "settings-about": settings,
  "settings-report": settings,
  "trained-task": coworkers,
};

/** For whoever is at a route without a screen: there they can say what they need. */
export const NewChatScreen = lazyComponent(async () => (await import("../new-chat/screen")).NewChatScreen);

/** For a new person, in place of all of these. */
export const FirstRunFrame: LazyComponent<FirstRunFrameProps> = lazyComponent(
  async () => (await import("../first-run/frame")).FirstRunFrame,
);

/** The table gives each screen the route that it is made for. */
export const screenOf = (route: CurrentRoute) =>
  (route.name === "engines" && route.app ? engineDetail : SCREENS[route.name]) as
    | LazyComponent<ScreenProps>
    | undefined;

const isFirstScreenThere = createExternalStore(false);
const isFirstScreenDrawn = createExternalStore(false);

/** Loads the screen that the page starts with, while the rest of the start goes on. */
export async function preloadFirstScreen(route: CurrentRoute): Promise<void> {
  await (screenOf(route) ?? NewChatScreen).preload();
  isFirstScreenThere.set(true);
}

/** Until then nothing is shown of the app: a screen that came later would take the focus from where the person is. */
export const useFirstScreenReady = (): boolean => useStore(isFirstScreenThere);

/** What a person does not see yet waits until then. */
export const useFirstScreenDrawn = (): boolean => useStore(isFirstScreenDrawn);

const ALL_SCREENS = new Set([NewChatScreen, engineDetail, ...Object.values(SCREENS)]);

/** Loads the other screens while the page has nothing else to do, so that no click waits for one. */
export async function preloadOtherScreens(): Promise<void> {
  isFirstScreenDrawn.set(true);
  for (const screen of ALL_SCREENS) {
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 1000 }));
    await screen.preload();
  }
}

/** Tries once more to load what could not be loaded. */
export const reloadScreens = (): Promise<unknown> =>
  Promise.all([...ALL_SCREENS].map((screen) => screen.preload()));
