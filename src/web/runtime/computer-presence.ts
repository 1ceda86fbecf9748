import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";

/** Why a page in a browser cannot reach the person's computer. */
export interface WebConnectionProblem {
  /** When the computer was last there, in milliseconds since the epoch; absent while none is connected. */
  readonly lastSeen?: number;
  /** Whether there is a saved copy to show meanwhile. */
  readonly copy?: boolean;
}

/** Null while the computer is reached, and always on the computer itself. Set by whatever hosts the page elsewhere. */
export const relayStatusStore = createExternalStore<WebConnectionProblem | null>(null);

export const useWebConnectionProblem = (): WebConnectionProblem | null => useStore(relayStatusStore);
