import type { RelayPresence } from "@mivo/shared/relay/presence";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStoreSelector } from "../stores/use-store";

/** What the relay says of the person's computer, to a page that is not on it; null on the computer itself. */
const presenceStore = createExternalStore<RelayPresence | null>(null);

export const setComputerPresence = presenceStore.set;

export interface WebConnectionProblem {
  /** When the computer was last there; absent while none is connected to the account. */
  readonly lastSeen?: Date;
}

export function webConnectionProblem(presence: RelayPresence | null): WebConnectionProblem | null {
  if (presence === null || presence.runtime_online) return null;
  return presence.runtime ? { lastSeen: new Date(presence.runtime.last_seen_at) } : {};
}

/** Why a page in a browser cannot reach the person's computer; null while it can. */
export const useWebConnectionProblem = (): WebConnectionProblem | null =>
  useStoreSelector(presenceStore, webConnectionProblem);
