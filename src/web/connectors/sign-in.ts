import type { ConnectorSignInRequest, ConnectorSignInState } from "@mivo/shared/connectors/store";
import { reportHandledError } from "@mivo/shared/report/handled";
import { openNewWindow } from "../device/new-window";
import type { RefusedSignIn } from "./requests";

const SITE = "connectors.sign-in";

/** How a sign-in ended. "remove_failed": the connector that was added for it is still there. */
export type ConnectorSignInOutcome<Entry> =
  | { readonly state: "saved"; readonly entry: Entry }
  | { readonly state: "cancelled" }
  | { readonly state: "failed"; readonly reason?: RefusedSignIn["reason"] }
  | { readonly state: "remove_failed"; readonly entry: Entry };

interface ConnectorSignInRun<Entry> {
  /** The connector to sign in to, or how to add it first. */
  readonly connector: { readonly entry: Entry } | { readonly create: () => Promise<Entry | null> };
  readonly signIn: (
    entry: Entry,
    kind: ConnectorSignInRequest["kind"],
  ) => Promise<ConnectorSignInState | RefusedSignIn | null>;
  readonly remove: (entry: Entry) => Promise<boolean>;
  /** Whether the person gets to see the address. */
  readonly open: (url: string) => boolean;
  /** Ends when it is time to ask again, or when the signal aborts. */
  readonly wait: (signal: AbortSignal) => Promise<unknown>;
  readonly signal: AbortSignal;
}

const report = (message: string) => reportHandledError(new Error(message), { site: SITE });

/** Signs in while the person is in their browser. Without a sign-in nothing is left behind. */
export async function runConnectorSignIn<Entry>(
  run: ConnectorSignInRun<Entry>,
): Promise<ConnectorSignInOutcome<Entry>> {
  const { connector, signIn, remove, open, wait, signal } = run;
  const ended = (reason?: RefusedSignIn["reason"]) =>
    signal.aborted
      ? ({ state: "cancelled" } as const)
      : { state: "failed" as const, ...(reason && { reason }) };
  let entry: Entry | null = null;
  let reason: RefusedSignIn["reason"] | undefined;
  try {
    entry = "entry" in connector ? connector.entry : await connector.create();
    if (entry === null) return ended();
    let reply = signal.aborted ? null : await signIn(entry, "start");
    if (reply?.state === "refused") reason = reply.reason;
    if (reply?.state === "pending" && reply.authorization_url && open(reply.authorization_url)) {
      while (reply?.state === "pending") {
        await wait(signal);
        if (signal.aborted) break;
        reply = await signIn(entry, "status");
      }
    }
    if (!signal.aborted && reply?.state === "signed_in") return { state: "saved", entry };
  } catch {
    report("Connector sign-in failed unexpectedly");
  }
  if (entry === null) return ended();

  await signIn(entry, "cancel").catch(() => report("Connector sign-in cancellation failed"));
  if ("create" in connector) {
    const isRemoved = await remove(entry).catch(() => {
      report("Connector sign-in rollback failed");
      return false;
    });
    if (!isRemoved) return { state: "remove_failed", entry };
  }
  return ended(reason);
}

interface SignInWindow {
  /** Whether the address could be opened. */
  open(url: string): boolean;
  /** Takes away a tab that was never needed. */
  close(): void;
}

/** A browser lets a page open a tab only at a click, so `preOpen` opens an empty one before the address is known. */
export function openSignInWindow(preOpen: boolean): SignInWindow {
  const isSafe = (url: string) => URL.canParse(url) && new URL(url).protocol === "https:";
  if (!preOpen)
    return {
      open(url) {
        if (isSafe(url)) openNewWindow(url);
        return isSafe(url);
      },
      close() {},
    };
  const tab = window.open("", "_blank");
  if (tab) tab.opener = null;
  let isUsed = false;
  return {
    open(url) {
      if (!isSafe(url) || !tab || tab.closed) return false;
      tab.location.replace(url);
      isUsed = true;
      return true;
    },
    close() {
      if (!isUsed) tab?.close();
    },
  };
}
