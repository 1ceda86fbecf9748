import { outOfResourcesKind } from "@mivo/shared/runtime/protocol/errors";
import { useEffect } from "react";
import { FIRST_RUN_STEP_LABELS } from "../first-run/steps";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { Route } from "../router/parse-route";
import type { CurrentRoute } from "../router/router";
import { trackUsage } from "../telemetry/usage";
import type { AppScreen } from "./app-screen";

// Which screens people see is counted by the keys of their titles.

export const SCREEN_TITLE_KEYS: Readonly<Record<Route["name"], MessageKey>> = {
  "needs-you": "needsYou.title",
  projects: "sidebar.projectGroup",
  "all-projects": "project.overview.title",
  direct: "sidebar.personal",
  more: "sidebar.phone.more",
  chat: "shell.screen.chat",
  new: "newChat.title",
  "personal-new": "newChat.title",
  "new-project": "newProject.title",
  project: "shell.screen.project",
  coworkers: "coworkers.title",
  marketplace: "marketplace.title",
  "marketplace-detail": "marketplace.title",
  coworker: "profile.tabs.profile",
  connector: "connectors.title",
  "connector-browse": "connectors.browse.title",
  "trained-task": "shell.screen.trainedTask",
  change: "change.kind",
  activity: "activity.title",
  engines: "engines.title",
  health: "health.title",
  settings: "settings.title",
  "settings-report": "settings.report.title",
  "settings-about": "settings.about.label",
  welcome: "firstRun.steps.label",
  "copy-permission": "copyBoard.permission.title",
  "copy-expansion": "copyBoard.expansion.title",
  unknown: "shell.screen.notFound",
};

/** The title of what the window shows, so that a mere reconnect is never counted as a failed start. */
export function shellTitleKey(screen: AppScreen, route: Route["name"]): MessageKey {
  switch (screen.kind) {
    case "starting":
      return "setup.starting.title";
    case "reconnecting":
      return "setup.reconnecting.title";
    case "outdated":
      return "errors.runtimeOutdated.title";
    case "appData":
      return "errors.appData.title";
    case "unreachable":
      return unreachableTitleKey(screen.code);
    case "copyBoard":
      return SCREEN_TITLE_KEYS[screen.board];
    case "firstRun":
      return FIRST_RUN_STEP_LABELS[screen.step];
    case "app":
      return SCREEN_TITLE_KEYS[route];
  }
}

function unreachableTitleKey(code: string): MessageKey {
  if (code === "credential_store_denied") return "setup.credentialsDenied.title";
  const resource = outOfResourcesKind(code);
  return resource ? `errors.outOfResources.${resource}.title` : "errors.runtime.startFailed.title";
}

/** Counts the screen whenever its title or the route changes: another chat is another screen. */
export function useScreenKeyUsage(key: MessageKey, route: CurrentRoute): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: each route counts, also under the same title.
  useEffect(() => trackUsage("screen", key), [key, route]);
}
