/*
 * Turns commands from the application's menu into actions of the page, and works out where a new
 * chat should start. A command arrives through subscribeMenuCommands; runMenuCommand has
 * menuCommandAction translate it into a plain value and then calls the matching callback. The hash
 * for "newChat" is handed in by the caller, and sidebarTargetForRoute computes such a hash from
 * the route and the sidebar's lists alone.
 */
import type { MenuCommand } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { windowPushes } from "@mivo/shared/bridge/requests/window";
import { bridgeOf, followBridge } from "../device/bridge";
import {
  NEW_PROJECT_HASH,
  newChatHash,
  personalNewHash,
  SETTINGS_ABOUT_HASH,
  SETTINGS_HASH,
} from "../router/hashes";
import type { Route } from "../router/parse-route";

/**
 * Eight commands come down to five types, since a new chat, a new project, the settings and the
 * about page are all a "go" with a hash of their own.
 */
type MenuAction =
  | { readonly type: "go"; readonly hash: string }
  | { readonly type: "toggle-sidebar" | "help" | "send-feedback" | "report-problem" };

/** What each kind of menu action does in the application's frame. */
interface MenuActions {
  readonly go: (hash: string) => void;
  readonly toggleSidebar: () => void;
  readonly help: () => void;
  readonly sendFeedback: () => void;
  readonly reportProblem: () => void;
}

/** Hears of each command that the person chooses from the application's menu. */
export const subscribeMenuCommands = (
  listener: (command: MenuCommand) => void,
  source?: MivoBridge | null,
): (() => void) => followBridge(bridgeOf(source), windowPushes.onMenuCommand, listener);

/** `newChat` is the new-chat screen that fits where the person is; without one the command does nothing. */
export function menuCommandAction(command: MenuCommand, newChat: string | null): MenuAction | null {
  // There is no default on purpose of the types: with strict checks, a command added to the
  // contract but not here leaves a path without a return and does not compile.
  switch (command) {
    case "newChat":
      return newChat === null ? null : { type: "go", hash: newChat };
    case "newProject":
      return { type: "go", hash: NEW_PROJECT_HASH };
    case "settings":
      return { type: "go", hash: SETTINGS_HASH };
    case "about":
      return { type: "go", hash: SETTINGS_ABOUT_HASH };
    case "toggleSidebar":
      return { type: "toggle-sidebar" };
    case "help":
      return { type: "help" };
    case "sendFeedback":
      return { type: "send-feedback" };
    case "reportProblem":
      return { type: "report-problem" };
  }
}

export function runMenuCommand(command: MenuCommand, newChat: string | null, actions: MenuActions): void {
  const action = menuCommandAction(command, newChat);
  // Without an action the type is undefined, which matches no case, so nothing is called.
  switch (action?.type) {
    case "go":
      actions.go(action.hash);
      break;
    case "toggle-sidebar":
      actions.toggleSidebar();
      break;
    case "help":
      actions.help();
      break;
    case "send-feedback":
      actions.sendFeedback();
      break;
    case "report-problem":
      actions.reportProblem();
      break;
  }
}

// The lists are in the order in which the sidebar shows them.

interface SidebarProject {
  readonly id: string;
}

interface SidebarCoworker {
  readonly id: string;
  readonly projectIds: readonly string[];
}

interface SidebarChat {
  readonly id: string;
  readonly projectId: string | null;
  readonly coworkerId: string;
  readonly archived: boolean;
}

/** The new-chat screen that fits best where the person is, or null when there is nobody to chat with. */
export function sidebarTargetForRoute(
  route: Route,
  projects: readonly SidebarProject[],
  coworkers: readonly SidebarCoworker[],
  chats: readonly SidebarChat[],
): string | null {
  const coworkerOf = (id: string) => coworkers.find((coworker) => coworker.id === id);

  // Gives null for a project that no coworker belongs to. The empty second argument leaves the
  // coworker open, as in "#/new/shop/".
  const inProject = (projectId: string) =>
    coworkers.some(({ projectIds }) => projectIds.includes(projectId)) ? newChatHash(projectId, "") : null;
  // Null means that this does not fit and lets the caller fall back. Without a project any known
  // coworker will do; with one, the coworker must belong to it. For ada with only "shop", asking
  // for "shop" gives "#/new/shop/ada" and asking for "site" gives null.
  const withCoworker = (coworkerId: string, projectId: string | null) => {
    const coworker = coworkerOf(coworkerId);
    if (!coworker) return null;
    if (projectId === null) return personalNewHash(coworkerId);
    return coworker.projectIds.includes(projectId) ? newChatHash(projectId, coworkerId) : null;
  };

  const here = () => {
    switch (route.name) {
      case "chat": {
        // An archived chat counts as not found, so its coworker and project have no say in where
        // the new one starts.
        const chat = chats.find(({ id, archived }) => id === route.sessionId && !archived);
        return chat ? withCoworker(chat.coworkerId, chat.projectId) : null;
      }
      case "personal-new":
        return withCoworker(route.coworkerId, null);
      case "new":
        // An empty coworkerId means that nobody is picked yet, so only the project has to fit.
        return route.coworkerId === ""
          ? inProject(route.projectId)
          : withCoworker(route.coworkerId, route.projectId);
      case "project":
        return inProject(route.projectId);
      case "coworker":
      case "trained-task":
      case "change": {
        // The coworker's own order decides, not the sidebar's: with "gone", "shop" and "site" in
        // projectIds and "site" listed before "shop", the result is still "shop".
        const listed = coworkerOf(route.coworkerId)?.projectIds.find((projectId) =>
          projects.some(({ id }) => id === projectId),
        );
        // With no listed project this becomes a personal chat. An unknown coworker also arrives
        // here with null, but withCoworker turns that one down.
        return withCoworker(route.coworkerId, listed ?? null);
      }
      default:
        return null;
    }
  };
  // Takes the first project in the sidebar's order that has a coworker; when none does, find gives
  // undefined, which the next step treats like null.
  const anywhere = () => projects.map(({ id }) => inProject(id)).find((hash) => hash !== null);
  const [first] = coworkers;
  // Goes from the closest fit to the widest: the place itself, then any project with a coworker,
  // then a personal chat with the first coworker. Without coworkers each step fails, and null
  // remains.
  return here() ?? anywhere() ?? (first ? personalNewHash(first.id) : null);
}
