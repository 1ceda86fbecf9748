import { createSignal } from "@mivo/shared/stores/signal";
import { useSyncExternalStore } from "react";
import { chatHash, NEW_PROJECT_HASH, newChatHash } from "./hashes";
import { isKeptFrom } from "./leave-guards";
import { parseRoute, type Route } from "./parse-route";
import { runPageTransition } from "./transition";

/** A run of a trained task, which a new chat starts with. */
export interface TaskRun {
  readonly prompt: string;
  readonly taskId: string;
}

const TODO_ANCHOR = Symbol("todo anchor");
const PROJECT_OVERVIEW = Symbol("project overview");
const STARTED_CHAT = Symbol("started chat");

/**
 * What a navigation gives its screen beside the hash; a text is what was searched for, or what waits and was pressed
 * elsewhere. It is kept out of the history and gone as soon as the page's hash is another.
 */
type NavigationState =
  | string
  | typeof TODO_ANCHOR
  | typeof PROJECT_OVERVIEW
  | typeof STARTED_CHAT
  | { readonly takeTaskRun: () => TaskRun | undefined };

type ArrivalAt<Name extends Route["name"], Arrival> = Extract<Route, { readonly name: Name }> & Arrival;

/** The screen that the person is on, and what they came to it for. */
export type CurrentRoute =
  | Exclude<Route, { readonly name: "chat" | "new" | "new-project" | "needs-you" }>
  | ArrivalAt<"chat", { readonly todoAnchor?: true; readonly searchQuery?: string }>
  | ArrivalAt<"new", { readonly takeTaskRun?: () => TaskRun | undefined }>
  | ArrivalAt<"new-project", { readonly fromOverview?: true }>
  | ArrivalAt<"needs-you", { readonly sessionId?: string }>;

let navigation: { readonly hash: string; readonly state: NavigationState } | null = null;

let cached: {
  readonly hash: string;
  readonly state: NavigationState | undefined;
  readonly route: CurrentRoute;
} | null = null;

const routeChanged = createSignal();
/** Where the person is; a vetoed move returns there. */
let acceptedHash = "";
/** The hash that needs no further handling; null has the next event handled in any case. */
let handledHash: string | null = null;
/** Which of the browser's entries that is. */
let acceptedEntry = 0;
/** The browser is on its way back there, and has another address until then. */
let isReturning = false;

const currentEntry = (): number => window.navigation?.currentEntry?.index ?? 0;

function accept(): void {
  acceptedHash = window.location.hash;
  acceptedEntry = currentEntry();
  handledHash = acceptedHash;
}

function navigationState(): NavigationState | undefined {
  if (navigation && navigation.hash !== window.location.hash) navigation = null;
  return navigation?.state;
}

/** The identical object until the hash or its navigation state changes. */
export function currentRoute(): CurrentRoute {
  const hash = isReturning ? acceptedHash : window.location.hash;
  const state = navigationState();
  if (cached?.hash !== hash || cached.state !== state)
    cached = { hash, state, route: withArrival(parseRoute(hash), state) };
  return cached.route;
}

function withArrival(route: Route, state: NavigationState | undefined): CurrentRoute {
  switch (route.name) {
    case "chat":
      if (state === TODO_ANCHOR) return { ...route, todoAnchor: true };
      return typeof state === "string" ? { ...route, searchQuery: state } : route;
    case "new":
      return typeof state === "object" ? { ...route, takeTaskRun: state.takeTaskRun } : route;
    case "new-project":
      return state === PROJECT_OVERVIEW ? { ...route, fromOverview: true } : route;
    case "needs-you":
      return typeof state === "string" ? { ...route, sessionId: state } : route;
    default:
      return route;
  }
}

export const useRoute = (): CurrentRoute => useSyncExternalStore(subscribeRoute, currentRoute);

/** Hears of every accepted change of route. While nobody listens, no leave guard is asked either. */
export function subscribeRoute(listener: () => void): () => void {
  if (!routeChanged.isHeard()) {
    accept();
    window.addEventListener("hashchange", handleHashChange);
  }
  const unsubscribe = routeChanged.subscribe(listener);
  return () => {
    unsubscribe();
    if (!routeChanged.isHeard()) window.removeEventListener("hashchange", handleHashChange);
  };
}

const revisited = createSignal();

/** Hears of a link that was pressed though it leads where the person is: they want what the screen began with. */
export const onRevisit = revisited.subscribe;

export function noteLinkPress(hash: string): void {
  if (hash === window.location.hash) revisited.emit();
}

/** Goes to a hash, unless a leave guard keeps the person. Which it is has been settled when this returns. */
export function navigate(hash: string, state?: NavigationState): void {
  const { location } = window;
  const before = { hash: location.hash, state: navigationState() };
  location.hash = hash;
  navigation = state === undefined ? null : { hash: location.hash, state };
  // New state is a new arrival, also at the same hash.
  if (location.hash !== before.hash || state !== before.state) handledHash = null;
  // The browser's own event comes later and then finds the hash handled.
  window.dispatchEvent(new HashChangeEvent("hashchange"));
}

/** A chat that was just started takes the place of the screen it was started on, without an animation. */
export const openStartedChat = (sessionId: string): void => navigate(chatHash(sessionId), STARTED_CHAT);

/** Goes on in the chat that a screen has started, in the screen's place: the way back leads past both. */
export const continueInStartedChat = (sessionId: string): void =>
  continueAt(chatHash(sessionId), STARTED_CHAT);

/** Takes another address in the place of the present one, to which there is no way back. */
export function continueAt(hash: string, state?: NavigationState): void {
  const { history, location } = window;
  history.replaceState(history.state, "", hash);
  navigation = state === undefined ? null : { hash: location.hash, state };
  accept();
  notifyRouteListeners();
}

/** Opens a chat at what it asks of the person. */
export const openChatAtTodo = (hash: string): void => navigate(hash, TODO_ANCHOR);

/** Opens the list of what waits for the person at what a session asks. */
export const openNeedsYouAt = (sessionId: string): void => navigate("#/needs-you", sessionId);

export const openNewProjectFromOverview = (): void => navigate(NEW_PROJECT_HASH, PROJECT_OVERVIEW);

/** The new chat may take the run once, and only while the person is still there. */
export function openNewChatWithTaskRun(projectId: string, coworkerId: string, taskRun: TaskRun): void {
  let offer: TaskRun | undefined = taskRun;
  const state: NavigationState = {
    takeTaskRun() {
      if (navigationState() !== state) return undefined;
      const taken = offer;
      offer = undefined;
      return taken;
    },
  };
  navigate(newChatHash(projectId, coworkerId), state);
}

function handleHashChange() {
  const { hash } = window.location;
  if (hash === acceptedHash) isReturning = false;
  if (hash === handledHash) return;
  if (isKeptFrom(hash)) {
    returnToAccepted();
    return;
  }
  accept();
  if (currentRoute().name === "settings-about" || navigationState() === STARTED_CHAT) notifyRouteListeners();
  else runPageTransition(notifyRouteListeners);
}

/** Puts the address back: in the entry that the move has made, or by leaving the earlier one that it led to as it is. */
function returnToAccepted() {
  const { history, location } = window;
  handledHash = acceptedHash;
  navigation = null;
  const steps = acceptedEntry - currentEntry();
  isReturning = steps > 0;
  if (isReturning) history.go(steps);
  else history.replaceState(history.state, "", acceptedHash || location.pathname + location.search);
}

function notifyRouteListeners() {
  routeChanged.emit();
}
