/*
 * Turns a chat's open prompt into a key dialog or a sign-in dialog for one connector. The prompt
 * sits in a store that other code sets; its connector id starts a reading of entry, account status
 * and row, and the dialog appears once that reading belongs to the same connector. Closing goes
 * back through the store, so clearing the prompt is what takes the dialog away.
 */
import { useEffect } from "react";
import { useI18n } from "../i18n/use-i18n";
import { type ConnectorClient, useConnectorRevision, useConnectorsClient } from "./client";
import { setConnectorReportPrompt, useConnectorReportPrompt } from "./left-out";
import { connectorName } from "./names";
import { useReading } from "./reading";
import { connectorAccountStatus, connectorKey } from "./rows";
import { SavedConnectorKeyDialog } from "./saved-key-dialog";
import { ConnectorSignInDialog } from "./sign-in-dialog";

async function readConnector(client: ConnectorClient, id: string) {
  const [entry, status] = await Promise.all([client.get(id), client.status()]);
  // The row needs both answers, so the two reads run side by side first. If either comes back
  // empty, the result is null.
  const row = entry && status && (await connectorAccountStatus(client, entry, status.account_version));
  return row ? { row, accountVersion: status.account_version } : null;
}

const closePrompt = () => setConnectorReportPrompt(null);

interface ConnectorFixForChatProps {
  readonly chatId: string;
  /** The person has seen to it, and what offered that is gone. */
  readonly onFixed: () => void;
}

/** The dialog for a connector that the chat went without: its key, or its sign-in. */
export function ConnectorFixForChat({ chatId, onFixed }: ConnectorFixForChatProps) {
  const { text } = useI18n();
  const prompt = useConnectorReportPrompt(chatId);
  const client = useConnectorsClient();
  const connectorId = prompt?.connectorId ?? "";
  const read = (reader: ConnectorClient) => readConnector(reader, connectorId);
  const revision = useConnectorRevision(client);
  const readKey = `${connectorId} ${revision}`;
  const { value, status } = useReading(prompt && client, readKey, read, "connectors.rows");
  // A value may still be that of the connector prompted before, so its id must match before a
  // dialog gets it.
  const known = value?.row.entry.id === connectorId ? value : null;
  const hasNoKey = known !== null && !known.row.missingAddress && connectorKey(known.row) === null;
  // A key prompt for a row with neither a key nor a missing address would leave nothing to fill
  // in, so it closes itself.
  const cannotHelp = status === "failed" || (prompt?.mode === "key" && hasNoKey);
  useEffect(() => {
    if (prompt && cannotHelp) closePrompt();
  }, [prompt, cannotHelp]);
  // The prompt outlives this component, so unmounting clears it; otherwise it would open again on
  // return.
  useEffect(() => closePrompt, []);
  if (!prompt || !client || !known) return null;

  const { row, accountVersion } = known;
  if (prompt.mode === "signIn")
    return (
      <ConnectorSignInDialog
        name={connectorName(row, text)}
        connector={{ entry: row.entry }}
        client={client}
        accountVersion={accountVersion}
        onClose={closePrompt}
        onChange={() => {}}
        onSaved={onFixed}
      />
    );
  return (
    <SavedConnectorKeyDialog
      client={client}
      row={row}
      accountVersion={accountVersion}
      onClose={closePrompt}
      onSaved={onFixed}
    />
  );
}
