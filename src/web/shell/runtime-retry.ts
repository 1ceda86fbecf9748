import { createExternalStore } from "@mivo/shared/stores/external-store";
import { runUnlessGuarded } from "../router/leave-guards";

/** How often the connection to the Runtime was asked for anew. */
export const runtimeRetryCount = createExternalStore(0);

export const restartRuntimeSession = (): void => runtimeRetryCount.set(runtimeRetryCount.getSnapshot() + 1);

/** Starts the connection to the Runtime anew, unless somebody has to save their work first. */
export const retryRuntimeConnection = (): void => runUnlessGuarded(restartRuntimeSession);
