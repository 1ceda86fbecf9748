import type { ChangeContext } from "@mivo/shared/records/limit-change";
import type { Route } from "./parse-route";

export const ALL_PROJECTS_HASH = "#/all-projects";
export const COWORKERS_HASH = "#/coworkers";
export const SETTINGS_HASH = "#/settings";
export const SETTINGS_ABOUT_HASH = "#/settings/about";
export const SETTINGS_REPORT_HASH = "#/settings/report";
export const MARKETPLACE_HASH = "#/marketplace";
export const HEALTH_HASH = "#/health";
export const CONNECTOR_BROWSE_HASH = "#/settings/connectors/browse";
export const NEW_PROJECT_HASH = "#/new-project";

const hashOf = (...segments: readonly string[]) => `#/${segments.map(encodeURIComponent).join("/")}`;

export const chatHash = (sessionId: string) => hashOf("chat", sessionId);

/** The chat at one event of its transcript. */
export const chatAtHash = (sessionId: string, seq: number) => hashOf("chat", sessionId, "at", String(seq));

/** One tab of a coworker's profile. */
export const coworkerRoute = (coworkerId: string, tab = "profile") => hashOf("coworker", coworkerId, tab);

/** Everything that belongs to one project. */
export const projectHash = (projectId: string) => hashOf("project", projectId);

export const projectLimitsHash = (projectId: string) => hashOf("project", projectId, "limits");

export const projectConnectorsHash = (projectId: string) => hashOf("project", projectId, "connectors");

export const trainedTaskHash = (coworkerId: string, task: string) =>
  hashOf("coworker", coworkerId, "tasks", task);

/** A new chat in a project; with an empty coworker id the person chooses one there. */
export const newChatHash = (projectId: string, coworkerId: string) => hashOf("new", projectId, coworkerId);

/** A new chat outside all projects. */
export const personalNewHash = (coworkerId: string) => hashOf("personal", coworkerId, "new");

export const marketplaceHash = (listingId: string, versionId?: string) =>
  hashOf("marketplace", listingId, ...(versionId === undefined ? [] : [versionId]));

/** The settings of one AI app. */
export const engineHash = (app: string) => hashOf("settings", "engines", app);

/** The page of one connector. */
export const connectorSettingsRoute = (id: string) => hashOf("settings", "connectors", id);

export const changeHash = (coworkerId: string, context: ChangeContext = {}) =>
  hashOf("change", coworkerId, JSON.stringify(context));

const SETTINGS_SCREENS: ReadonlySet<Route["name"]> = new Set([
  "connector",
  "connector-browse",
  "engines",
  "settings",
  "settings-report",
  "settings-about",
]);

export const isSettingsRoute = ({ name }: Route): boolean => SETTINGS_SCREENS.has(name);

/** Whether the address names a page of sample texts. */
export const isCopyRoute = (name: Route["name"]): name is "copy-permission" | "copy-expansion" =>
  name === "copy-permission" || name === "copy-expansion";

/** How reports name a screen. */
export const screenName = (name: string): string => (/^[a-z][a-z-]{0,39}$/.test(name) ? name : "unknown");
