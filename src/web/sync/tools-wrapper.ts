import type { StreamState } from "@mivo/shared/report/breadcrumbs";
import { RuntimeAdminActionSchema } from "@mivo/shared/report/contract";
import { setAdminTimeoutContext } from "@mivo/shared/report/handled-detail";
import { callerOver, type RuntimeCaller, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { isTransportFailure } from "@mivo/shared/runtime/calling/call-failure";
import { isNotConnected, isTimeoutError } from "@mivo/shared/runtime/calling/connection-errors";
import type { McpClient } from "@mivo/shared/runtime/calling/mcp-client";
import { pagePowerEpoch } from "@mivo/shared/runtime/calling/power-epoch";
import type { ConnectionOwner } from "./connection-owner";

/** Whether a client can still be used. */
export interface ClientState {
  isClosed(): boolean;
  close(): void;
}

interface ToolsListeners {
  /** A call failed while the computer slept or woke. */
  readonly onPowerLoss: () => void;
  readonly onClose: () => void;
  /** Gives the tools of the next connection. */
  readonly reopen: () => Promise<RuntimeCaller | null>;
  /** Whether the event stream came back after a sleep, so that calls that still hang were cut off by it. */
  readonly wakeConfirmed: () => boolean;
}

/** The caller of one client, able to lead the calls that its connection fails over to the next one. */
export function wrapConnectionTools(
  client: Pick<McpClient, "onclose">,
  connection: RuntimeConnection,
  owner: ConnectionOwner,
  { onPowerLoss, onClose, reopen, wakeConfirmed }: ToolsListeners,
): { readonly tools: RuntimeCaller; readonly state: ClientState } {
  const epoch = owner.epoch();
  const retired = owner.signal();
  const isCurrent = () => owner.epoch() === epoch;
  let isClosed = false;
  let wasRecovered = false;
  let reopening: Promise<RuntimeCaller | null> | null = null;

  const state: ClientState = {
    isClosed: () => isClosed || !isCurrent(),
    close() {
      isClosed = true;
    },
  };
  client.onclose = () => {
    isClosed = true;
    if (isCurrent()) owner.lost();
    onClose();
  };

  /** All calls that fail with the connection wait for the same next one. */
  const sharedReopen = () => {
    reopening ??= reopen().finally(() => {
      reopening = null;
    });
    return reopening;
  };

  const tools = callerOver({
    ...watchCallFailures(withAdminCalls(connection, owner, retired), state, onPowerLoss),
    connectionEpoch: owner.epoch,
    connectionState: () => (isClosed ? "closed" : isCurrent() ? "connected" : "reconnecting"),
    reconnect: sharedReopen,
    recoverAfterWake(stillConnected) {
      if (!wasRecovered) {
        if (!stillConnected || !wakeConfirmed()) return null;
        wasRecovered = true;
        isClosed = true;
        owner.lost();
      }
      return sharedReopen();
    },
  });
  return { tools, state };
}

/** The long reads of `runtime_admin` end with their connection, and their time-outs say what became of it. */
function withAdminCalls(
  connection: RuntimeConnection,
  owner: ConnectionOwner,
  retired: AbortSignal,
): RuntimeConnection {
  return {
    ...connection,
    async callTool(request, options) {
      if (request.name !== "runtime_admin") return connection.callTool(request, options);
      const action = RuntimeAdminActionSchema.safeParse(request.arguments.action).data;
      const signal = options?.signal ? AbortSignal.any([options.signal, retired]) : retired;
      const sentEpoch = owner.epoch();
      const openedEpoch = owner.openedEpoch();
      try {
        return await connection.callTool(request, action ? { ...options, signal } : options);
      } catch (failure) {
        if (isTimeoutError(failure) && failure instanceof Error)
          setAdminTimeoutContext(failure, {
            action: action ?? "other",
            local_connection: {
              sent_generation: sentEpoch,
              timeout_generation: owner.epoch(),
              replacement_seen: owner.openedEpoch() !== openedEpoch,
            },
          });
        throw failure;
      }
    },
  };
}

/** Notices by failed calls that the connection is gone. */
export function watchCallFailures(
  connection: RuntimeConnection,
  state: ClientState,
  onPowerLoss: () => void,
): RuntimeConnection {
  return {
    ...connection,
    async callTool(request, options) {
      const powerEpoch = pagePowerEpoch();
      try {
        return await connection.callTool(request, options);
      } catch (failure) {
        const wasAsleep = pagePowerEpoch() !== powerEpoch && isTransportFailure(failure);
        if (wasAsleep || isNotConnected(failure)) state.close();
        if (wasAsleep) onPowerLoss();
        throw failure;
      }
    },
  };
}

/** The tools of the current connection, loading them if nobody does; null where there is no connection. */
export async function awaitCurrentTools(
  owner: ConnectionOwner,
  isLive: () => boolean,
  current: () => RuntimeCaller | null,
  load: () => void,
): Promise<RuntimeCaller | null> {
  const hasConnection = await owner.wait();
  if (!hasConnection || !isLive()) return null;
  const tools = current();
  if (tools?.connection.connectionState?.() === "connected") return tools;
  if (owner.loadingEpoch() !== owner.epoch()) load();
  const loaded = await owner.tools();
  return isLive() ? loaded : null;
}

/** Knows whether the event stream came back after the latest sleep, on the current connection. */
export function trackStreamAfterWake(ownerEpoch: () => number) {
  let seenPowerEpoch = pagePowerEpoch();
  let isReconnecting = false;
  let resumedAt: { readonly power: number; readonly owner: number } | null = null;
  return {
    stream(state: StreamState) {
      if (state === "reconnecting") isReconnecting = true;
      if (state !== "ready") return;
      const power = pagePowerEpoch();
      if (isReconnecting && power !== seenPowerEpoch) resumedAt = { power, owner: ownerEpoch() };
      isReconnecting = false;
      seenPowerEpoch = power;
    },
    current: () => resumedAt?.power === pagePowerEpoch() && resumedAt.owner === ownerEpoch(),
  };
}
