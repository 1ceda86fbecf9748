import { windowPushes } from "@mivo/shared/bridge/requests/window";
import { subscribeActivity } from "@mivo/shared/report/activity";
import { installHandledReporter } from "@mivo/shared/report/handled";
import { bridgeOf, followBridge } from "../device/bridge";
import { subscribeTextLocale } from "../i18n/store";
import { sendTelemetry } from "../telemetry/send";
import { beginStartupTrace } from "../telemetry/traces";
import { reportContext } from "./context";
import { initRendererCrashReporting, reportCaught } from "./crash";
import { followReplies } from "./reply-traces";

const ACTIVITY_MS = 1000;

/** Has the page report its errors and tell how it is doing, from before it is drawn. */
export function startPageReporting(window: Window): void {
  installHandledReporter(reportCaught);
  initRendererCrashReporting(window);
  followReplies();
  beginStartupTrace();
  startPageTelemetry(window);
}

/** Keeps the main process told where the page stands, for reports of its own; returns what stops it. */
export function startPageTelemetry(target: Pick<Window, "addEventListener">): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const send = (zoom?: number) => {
    clearTimeout(timer);
    timer = undefined;
    // Every request takes the trail of activity along.
    void sendTelemetry({ type: "page", context: { ...reportContext(), ...(zoom && { zoom }) } });
  };
  const ended = new AbortController();
  target.addEventListener("hashchange", () => send(), { signal: ended.signal });
  const unsubscribe = [
    subscribeTextLocale(() => send()),
    followBridge(bridgeOf(), windowPushes.onWindowState, ({ zoom }) => send(zoom)),
    subscribeActivity(() => {
      clearTimeout(timer);
      timer = setTimeout(() => send(), ACTIVITY_MS);
    }),
  ];
  send();
  return () => {
    ended.abort();
    for (const stop of unsubscribe) stop?.();
    if (timer !== undefined) send();
  };
}
