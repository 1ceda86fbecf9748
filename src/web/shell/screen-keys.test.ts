import { expect, it } from "vitest";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { Route } from "../router/parse-route";
import { type AppScreen, type AppState, appScreen } from "./app-screen";
import { shellTitleKey } from "./screen-keys";

const app: AppState = {
  connected: true,
  unreachable: null,
  outdated: false,
  copyBoard: null,
  showApp: true,
  firstRunStep: null,
  failure: null,
};
const lost = { connected: false, showApp: false };

it.each<[state: Partial<AppState>, route: Route["name"], key: MessageKey]>([
  [{}, "personal-new", "newChat.title"],
  [lost, "chat", "setup.starting.title"],
  [
    { ...lost, unreachable: "refused", failure: { code: "reconnecting" } },
    "chat",
    "setup.reconnecting.title",
  ],
  [{ ...lost, unreachable: "refused" }, "chat", "errors.runtime.startFailed.title"],
  [{ ...lost, unreachable: "out_of_resources.memory" }, "chat", "errors.outOfResources.memory.title"],
  [{ ...lost, unreachable: "credential_store_denied" }, "chat", "setup.credentialsDenied.title"],
  [{ showApp: false, failure: { code: "outdated" } }, "chat", "errors.runtimeOutdated.title"],
  [{ showApp: false, failure: { code: "unavailable" } }, "chat", "errors.appData.title"],
  [{ showApp: false, firstRunStep: "permissions" }, "settings", "firstRun.steps.permissions"],
])("counts the screen that %j shows at %s as %s", (state, route, key) => {
  const screen: AppScreen = appScreen({ ...app, ...state });
  expect(shellTitleKey(screen, route)).toBe(key);
});
