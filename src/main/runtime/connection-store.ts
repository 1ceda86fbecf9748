import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import { QUITTING } from "./daemon-connect";
import type { ConnectionView } from "./lifecycle";

type Connect = () => Promise<ConnectionResult>;

/** Starts a trace span and gives what ends it. */
type SpanStart = (name: string) => (outcome: "success" | "error") => void;

/** Keeps the latest attempt to connect to the Runtime. However many ask, there is one attempt at a time. */
export function createConnectionStore(
  connect: Connect,
  startSpan: SpanStart = () => () => {},
): ConnectionView {
  let isConnecting = false;

  const attempt = async (): Promise<ConnectionResult> => {
    const endSpan = startSpan("desktop.runtime.connect");
    isConnecting = true;
    let outcome: "success" | "error" = "error";
    try {
      const result = await connect();
      if (!("error" in result)) outcome = "success";
      return result;
    } finally {
      isConnecting = false;
      endSpan(outcome);
    }
  };
  const start = () => {
    const started = attempt();
    // Whoever asks for the result gets the failure; perhaps nobody does.
    started.catch(() => {});
    return started;
  };

  let latest = start();
  return {
    current: () => latest,
    reconnect() {
      if (!isConnecting) latest = start();
      return latest;
    },
  };
}

/** The store as the page sees it: a reconnect it asks for also renews the main process's own client. */
export const followReconnects = (
  store: ConnectionView,
  client: { readonly reconnect: () => void },
): ConnectionView => ({
  current: store.current,
  async reconnect() {
    const result = await store.reconnect();
    client.reconnect();
    return result;
  },
});

interface QuitView {
  readonly isQuitting: () => boolean;
  /** Whether Mivo goes on after all, as soon as that is known. */
  readonly goesOn: () => Promise<boolean>;
}

interface RuntimeConnector {
  readonly connect: Connect;
  /** The connection that the system's proxy is told to; none while there is none or Mivo quits. */
  readonly connection: () => Connection | undefined;
}

/** Connects with the system's proxy looked up before, and told to the Runtime after. */
export function createRuntimeConnector(
  connectRuntime: Connect,
  refreshProxy: () => Promise<void>,
  { isQuitting, goesOn }: QuitView,
): RuntimeConnector {
  let connection: Connection | undefined;
  return {
    async connect() {
      if (isQuitting() && !(await goesOn())) return QUITTING;
      connection = undefined;
      await refreshProxy();
      if (isQuitting()) return QUITTING;
      const result = await connectRuntime();
      if (!("error" in result)) {
        connection = result;
        void refreshProxy();
      }
      return result;
    },
    connection: () => (isQuitting() ? undefined : connection),
  };
}
