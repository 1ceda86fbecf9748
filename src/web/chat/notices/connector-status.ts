/*
 * Picks the one line that tells what the connectors are waiting for, from the two fields of a
 * session's status.
 */
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { I18n } from "../../i18n/use-i18n";

type ConnectorState = Pick<SessionStatus, "connector_setup" | "connector_connecting">;

/** What the coworker waits for before it can use its connectors; null: for none. */
export function connectorRuntimeStatus(
  text: I18n["text"],
  { connector_setup: setup, connector_connecting: name }: ConnectorState,
): string | null {
  // A setup under way goes first: with "Mail" connecting while node is setting_up, Node.js is
  // named and not Mail.
  if (name !== undefined && setup?.state !== "setting_up")
    return text("chat.connectorRuntime.connecting", { name });
  if (!setup) return null;
  const runtime = setup.runtime === "node" ? "Node.js" : "Python";
  if (setup.state === "setting_up") return text("chat.connectorRuntime.settingUp", { runtime });
  // A failed setup without a stated cause also gets the general words.
  return setup.state === "setup_failed" && setup.failure?.cause.kind !== "offline"
    ? text("connectors.setup.other")
    : text("chat.connectorRuntime.setupFailed", { runtime });
}
