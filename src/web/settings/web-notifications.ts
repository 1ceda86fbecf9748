import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useCallback, useSyncExternalStore } from "react";
import { useStore } from "../hooks/use-store";

export type WebNotificationStatus =
  "loading" | "on" | "off" | "waiting" | "blocked" | "revoked" | "unsupported" | "install";

interface WebNotifications {
  readonly status: WebNotificationStatus;
  readonly phone: boolean;
}

/** Notifications of one device, which the page's host sends also while no page is open. */
export interface WebNotificationHost {
  readonly subscribe: (listener: () => void) => () => void;
  readonly getSnapshot: () => WebNotifications;
  /** Looks anew how things stand. */
  readonly read: () => void;
  /** null where nothing was changed. */
  readonly set: (on: boolean) => Promise<boolean | null>;
  readonly offered: () => boolean;
}

/** Empty on the desktop, where the main process shows notifications. */
export const webNotificationHostStore = createExternalStore<WebNotificationHost | null>(null);

const neverChanges = () => () => {};

export function useWebNotificationHost(): WebNotificationHost | null {
  const host = useStore(webNotificationHostStore);
  const isOffered = useSyncExternalStore(
    host?.subscribe ?? neverChanges,
    useCallback(() => host?.offered() ?? false, [host]),
  );
  return isOffered ? host : null;
}
