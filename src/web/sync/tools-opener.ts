import type { Connection } from "@mivo/shared/bridge/contract";
import { createRuntimeCaller, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import {
  connectRuntimeClient,
  createMcpClient,
  type McpClient,
} from "@mivo/shared/runtime/calling/mcp-client";
import {
  createRuntimeTransport,
  type RuntimeTransport,
  type RuntimeTransportOptions,
} from "@mivo/shared/runtime/calling/mcp-transport";
import { pagePowerEpoch } from "@mivo/shared/runtime/calling/power-epoch";
import type { ConnectionOwner } from "./connection-owner";
import type { ConnectionScope } from "./connection-scope";
import type { EventSocketClient } from "./event-socket";
import { type ClientState, wrapConnectionTools } from "./tools-wrapper";

interface OpenClient {
  readonly connection: Connection;
  readonly client: McpClient;
  readonly tools: RuntimeCaller;
  readonly state: ClientState;
}

interface OpenRequest {
  readonly connection: Connection;
  /** Ends with the load that needs the tools. */
  readonly signal: AbortSignal;
}

export type CreateTransport = (
  connection: Connection,
  options: Required<RuntimeTransportOptions>,
) => RuntimeTransport;

interface ToolsOpenerOptions {
  readonly owner: ConnectionOwner;
  readonly scope: ConnectionScope;
  readonly socket: () => EventSocketClient;
  readonly createTransport?: CreateTransport;
  readonly isLive: () => boolean;
  /** The calls made through these tools, whose connection is gone, go on over the next one. */
  readonly reopen: () => Promise<RuntimeCaller | null>;
  readonly isWakeConfirmed: () => boolean;
  /** Only the tools in use are told of. */
  readonly onPowerLoss: () => void;
  readonly onClose: () => void;
  /** The Runtime no longer knows the tools' session. */
  readonly onLost: () => void;
  readonly onAttach: () => void;
  readonly onFailure: (failure: unknown, powerEpochAtStart: number) => void;
}

export type ToolsOpener = ReturnType<typeof createToolsOpener>;

/** Opens the tools of one connection at a time. */
export function createToolsOpener(options: ToolsOpenerOptions) {
  const { owner, scope, socket, isLive, createTransport = createRuntimeTransport } = options;
  let current: OpenClient | null = null;

  /** What closes from now on was given up on purpose, so nobody needs to hear of it. */
  function close() {
    const closing = current;
    current = null;
    closing?.client.close();
  }

  async function connect({ connection, signal }: OpenRequest): Promise<RuntimeCaller | null> {
    const client = createMcpClient();
    await connectRuntimeClient(client, createTransport(connection, socket().streamOptions()), signal);
    if (!isLive() || signal.aborted) {
      client.close();
      return null;
    }
    const isInUse = () => current?.client === client;
    const ifInUse = (action: () => void) => () => {
      if (isInUse()) action();
    };
    const { tools, state } = wrapConnectionTools(client, createRuntimeCaller(client).connection, owner, {
      onPowerLoss: ifInUse(options.onPowerLoss),
      onClose: ifInUse(options.onClose),
      reopen: options.reopen,
      wakeConfirmed: () => isLive() && isInUse() && options.isWakeConfirmed(),
    });
    current = { connection, client, tools, state };
    options.onAttach();
    scope.attach(socket(), tools, {
      lose() {
        state.close();
        if (!isInUse()) return;
        close();
        options.onLost();
      },
    });
    if (state.isClosed()) return null;
    owner.opened();
    return tools;
  }

  return {
    /** The tools of the connection, or null where they cannot be had. */
    open: owner.serialize(async (request: OpenRequest): Promise<RuntimeCaller | null> => {
      const { connection, signal } = request;
      if (signal.aborted) return null;
      if (current?.connection === connection && !current.state.isClosed()) return current.tools;
      close();
      const powerEpoch = pagePowerEpoch();
      try {
        return await connect(request);
      } catch (failure) {
        if (!signal.aborted) options.onFailure(failure, powerEpoch);
        return null;
      }
    }),
    /** The connection whose tools are open and can be used. */
    openedFor: () => (current === null || current.state.isClosed() ? null : current.connection),
    close,
  };
}
