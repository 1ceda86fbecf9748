import type { MivoBridge } from "@mivo/shared/bridge/members";
import { reportRequests } from "@mivo/shared/bridge/requests/reports";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import { type CurrentRoute, currentRoute, subscribeRoute } from "../router/router";
import { accountStore } from "../stores/account";
import { activeSessionOf } from "../stores/records";
import type { ReportStart } from "../ui/toasts";
import { captureReportScreenshot } from "./screenshot";

/** What the person was offered: to report a problem where there is no kind. */
export type ReportKind = "feedback" | "either";

interface BrowserChat {
  readonly sessionId: string;
  readonly userId: string | null;
}

export interface ReportDialogState {
  readonly open: boolean;
  /** The failure that the report is about. */
  readonly prefill: ReportStart | null;
  /** The name of the route on which the dialog was opened. */
  readonly where: string;
  /** Only where the page runs in a browser: the chat that the person was in. */
  readonly browserChat?: BrowserChat | null;
  readonly reportKind?: ReportKind;
}

const CLOSED: ReportDialogState = { open: false, prefill: null, where: "" };

const dialogStore = createExternalStore(CLOSED);
let isCapturing = false;
/** The last chat of a page in a browser, which a phone's lists have no address for. */
let lastBrowserChat: BrowserChat | null = null;

export const getReportDialog = dialogStore.getSnapshot;
export const useReportDialog = (): ReportDialogState => useStore(dialogStore);

/** Opens the dialog once the window's picture was taken, which the dialog would cover. One is open at a time. */
export async function openReportDialog(
  prefill: ReportStart | null = null,
  bridge?: MivoBridge | null,
  reportKind?: ReportKind,
): Promise<void> {
  if (isCapturing || dialogStore.getSnapshot().open) return;
  isCapturing = true;
  const route = currentRoute();
  const isInBrowser = route.name !== "change" && featureOff("localHost", bridge);
  const browserChat = isInBrowser ? browserChatAt(route, reportKind) : undefined;
  await captureReportScreenshot(bridge);
  isCapturing = false;
  dialogStore.set({
    open: true,
    prefill,
    where: route.name,
    ...(browserChat !== undefined && { browserChat }),
    ...(reportKind && { reportKind }),
  });
}

export const openFeedback = (): Promise<void> => openReportDialog(null, undefined, "feedback");
export const openReportOrFeedback = (): Promise<void> => openReportDialog(null, undefined, "either");

/** The picture goes with the dialog. */
export function closeReportDialog(): void {
  dialogStore.set(CLOSED);
  askBridge(bridgeOf(), reportRequests.reportDiscard).catch(() => {});
}

/** For when nobody is left to show the dialog. */
export function resetReportDialog(): void {
  isCapturing = false;
  dialogStore.set(CLOSED);
}

// Chats of a page in a browser

const signedInUser = () => accountStore.getSnapshot().account?.user_id ?? null;

function browserChatAt(route: CurrentRoute, kind: ReportKind | undefined): BrowserChat | null {
  switch (route.name) {
    case "chat":
      return { sessionId: activeSessionOf(route.sessionId), userId: signedInUser() };
    case "more":
    case "direct":
    case "projects":
      return kind === "feedback" ? null : lastBrowserChat;
    default:
      return null;
  }
}

/** The chat that the dialog was opened with, for as long as the same person is signed in. */
export function reportBrowserChat(): string | null {
  const { browserChat } = dialogStore.getSnapshot();
  return browserChat && browserChat.userId === signedInUser() ? browserChat.sessionId : null;
}

/** Remembers which chat the person is in, where the page runs in a browser, until the returned function is called. */
export function trackBrowserChat(): () => void {
  if (!featureOff("localHost")) return () => {};
  const remember = () => {
    const route = currentRoute();
    const userId = signedInUser();
    if (userId !== null && route.name === "chat")
      lastBrowserChat = { sessionId: activeSessionOf(route.sessionId), userId };
  };
  const forgetOthers = () => {
    const userId = signedInUser();
    if (lastBrowserChat && lastBrowserChat.userId !== userId) lastBrowserChat = null;
    const state = dialogStore.getSnapshot();
    if (state.browserChat && state.browserChat.userId !== userId)
      dialogStore.set({ ...state, browserChat: null });
  };
  const stops = [subscribeRoute(remember), accountStore.subscribe(forgetOthers)];
  remember();
  return () => {
    for (const stop of stops) stop();
    lastBrowserChat = null;
  };
}
