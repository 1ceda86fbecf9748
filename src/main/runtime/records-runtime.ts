import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import { type Table, TableSchema } from "@mivo/shared/records/tables";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { createRuntimeClient, type RuntimeClientOptions } from "./client";
import type { PowerEpoch } from "./deadline";
import { createEndpointHandoff, type Handoff, type HandoffOptions, reportHandoffFailure } from "./handoff";
import type { EndpointProvider } from "./metadata-broker";

/** Hears which record changed, or null when anything may have changed while there was no connection. */
export type RecordListener = (change: { readonly table: Table; readonly id: string } | null) => void;

export interface RecordsRuntime {
  readonly tools: RuntimeCaller;
  /** Tells the Runtime where it can ask for model metadata, now and after each new connection. */
  publishPrivateEndpoint(provider: EndpointProvider): Promise<void>;
  listen(listener: RecordListener): void;
  listenConfigReload(listener: () => void): void;
  reconnect(): void;
  close(): Promise<void>;
}

interface ComputerUseBroker {
  readonly brokerEndpoint?: PrivateEndpointAddress & { readonly provider?: true };
}

type RecordsRuntimeOptions = Pick<RuntimeClientOptions, "createTransport"> & {
  readonly rediscover: () => Promise<ConnectionResult>;
  readonly quitting: () => boolean;
  readonly powerEpoch: PowerEpoch;
};

/** The main process's client of the Runtime with what the Runtime must be told at each connection. */
export function connectRecordsRuntime(
  connection: () => Promise<ConnectionResult>,
  computerUse: ComputerUseBroker,
  options: RecordsRuntimeOptions,
): RecordsRuntime {
  const { rediscover, quitting, powerEpoch } = options;
  const handOff = createEndpointHandoff(connection, quitting, powerEpoch);
  const recordListeners: RecordListener[] = [];
  const reloadListeners: (() => void)[] = [];
  const metadataWake = trackWake(powerEpoch);
  const computerUseWake = trackWake(powerEpoch);
  let provider: EndpointProvider | undefined;
  let metadataHandoff: Handoff | undefined;
  let computerUseHandoff: Handoff | undefined;
  /** The start-up publishes by itself first; from the second connection on it is done here. */
  let republishes = false;
  let isClosed = false;

  const handOffMetadata = (endpoint: EndpointProvider): Handoff => {
    metadataHandoff?.cancel();
    metadataHandoff = handOff("/app/model-metadata-host", endpoint, rediscover, metadataWake);
    return metadataHandoff;
  };
  const handOffBroker = (openedConnection: Connection) => {
    const { brokerEndpoint: computer_use } = computerUse;
    if (!computer_use) return;
    computerUseHandoff?.cancel();
    const options = { ...computerUseWake, openedConnection };
    const body = async () => ({ computer_use });
    computerUseHandoff = handOff("/app/computer-use-host", body, rediscover, options);
    computerUseHandoff.done.catch((error) => reportHandoffFailure(error, "main.cua-handoff"));
  };

  const client = createRuntimeClient({
    ...options,
    connection,
    changed({ collection, id }) {
      const table = TableSchema.safeParse(collection).data;
      if (table) for (const listener of recordListeners) listener({ table, id });
    },
    configReloaded() {
      for (const listener of reloadListeners) listener();
    },
    retired: () => computerUseHandoff?.cancel(),
    reopened(opened) {
      if (republishes && provider)
        handOffMetadata(provider).done.catch((error) => reportHandoffFailure(error));
      republishes = true;
      handOffBroker(opened);
      for (const listener of recordListeners) listener(null);
    },
  });

  return {
    tools: client.tools,
    async publishPrivateEndpoint(endpoint) {
      if (isClosed) return;
      provider = endpoint;
      const handoff = handOffMetadata(endpoint);
      try {
        await handoff.done;
      } catch (error) {
        if (handoff === metadataHandoff) republishes = true;
        throw error;
      }
    },
    listen: (listener) => void recordListeners.push(listener),
    listenConfigReload: (listener) => void reloadListeners.push(listener),
    reconnect() {
      metadataHandoff?.cancel();
      republishes = true;
      client.reconnect();
    },
    async close() {
      isClosed = true;
      metadataHandoff?.cancel();
      await client.close();
    },
  };
}

/** Remembers whether the computer slept or woke since a handoff was last settled. */
function trackWake(powerEpoch: PowerEpoch): Required<Pick<HandoffOptions, "wake" | "onSettled">> {
  let settledAt = powerEpoch();
  return {
    wake: () => powerEpoch() !== settledAt,
    onSettled() {
      settledAt = powerEpoch();
    },
  };
}
