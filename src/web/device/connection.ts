/*
 * Asks the main process for the Runtime's connection and turns a missing bridge, a failed request
 * and an unreadable answer into a result with an `error`, so that callers check the result and
 * need not catch.
 */
import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { runtimeRequests } from "@mivo/shared/bridge/requests/runtime";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf, isUnreadable } from "./bridge";

export const isConnection = (result: ConnectionResult | null): result is Connection =>
  result !== null && "url" in result;

/** Where the Runtime is reached, or why it is not. */
export const readConnection = (source?: MivoBridge | null): Promise<ConnectionResult> =>
  askConnection("connection", source);

/** The same, after the main process made sure that the Runtime runs. */
export const reconnectRuntime = (source?: MivoBridge | null): Promise<ConnectionResult> =>
  askConnection("reconnect", source);

const NOT_VALID: ConnectionResult = { error: "The Runtime connection result is not valid" };

async function askConnection(
  member: "connection" | "reconnect",
  source: MivoBridge | null | undefined,
): Promise<ConnectionResult> {
  const bridge = bridgeOf(source);
  // Has to come before the request: `askBridge` would parse undefined for a missing member, and a
  // page without a desktop would then report a failure.
  if (!bridge?.[member]) return { error: "The page has no Runtime connection" };
  try {
    return await askBridge(bridge, runtimeRequests[member]);
  } catch (error) {
    // An answer that does not fit goes under `mivo.connection` for both members.
    reportHandledError(error, { site: isUnreadable(error) ? "mivo.connection" : `mivo.${member}` });
  }
  return NOT_VALID;
}
