import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { clientError } from "@mivo/shared/runtime/calling/connection-errors";
import { isConnection } from "../device/connection";

/** Waits for the latest of several operations, each of which replaces the one before. */
async function latestOf<T>(latest: () => Promise<T>): Promise<T> {
  for (;;) {
    const operation = latest();
    const result = await operation;
    if (operation === latest()) return result;
  }
}

export type ConnectionOwner = ReturnType<typeof createConnectionOwner>;

/**
 * Numbers the connections that the page has one after the other, so that whatever belongs to an earlier one is known
 * to be outdated. Whoever waits for a connection or for its tools shares the wait.
 */
export function createConnectionOwner(fetchConnection: () => Promise<ConnectionResult>) {
  let epoch = 0;
  let retirement = new AbortController();
  let openedEpoch = -1;
  let loadingEpoch = -1;
  let toolsWait: Promise<RuntimeCaller | null> = Promise.resolve(null);
  let hasReconnected = Promise.resolve(true);

  function lost() {
    epoch += 1;
    const retired = retirement;
    retirement = new AbortController();
    retired.abort(clientError("CONNECTION_CLOSED", "The Runtime connection was retired"));
  }

  return {
    epoch: () => epoch,
    /** Aborts when the current connection is retired. */
    signal: () => retirement.signal,
    /** The connection for which a client was last opened. */
    openedEpoch: () => openedEpoch,
    opened() {
      openedEpoch = epoch;
    },
    /** The connection for which the tools were last loaded. */
    loadingEpoch: () => loadingEpoch,
    /** Begins a load of the tools; returns what ends it. */
    loading(): (tools: RuntimeCaller | null) => void {
      loadingEpoch = epoch;
      let finish: (tools: RuntimeCaller | null) => void = () => {};
      toolsWait = new Promise((resolve) => {
        finish = resolve;
      });
      return finish;
    },
    /** The tools of the latest load. */
    tools: () => latestOf(() => toolsWait),
    /** Retires the current connection and ends what is bound to it. */
    lost,
    reconnect(): Promise<ConnectionResult> {
      lost();
      const connecting = fetchConnection();
      hasReconnected = connecting.then(isConnection, () => false);
      return connecting;
    },
    /** Whether the latest reconnecting succeeded; true where none was needed. */
    wait: () => latestOf(() => hasReconnected),
    /** Makes an operation run for one argument at a time. */
    serialize<Argument, T>(open: (argument: Argument) => Promise<T>): (argument: Argument) => Promise<T> {
      let running: Promise<T> | null = null;
      return async (argument) => {
        while (running !== null) await running;
        running = open(argument);
        try {
          return await running;
        } finally {
          running = null;
        }
      };
    },
  };
}
