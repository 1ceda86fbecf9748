/*
 * Lets the person fill in or replace the credential of a connector that is already saved. The row
 * decides which dialog appears: one for the private address, one for a key, or none. Both hand
 * over to the save functions of the rows module, where a null value means "take it from the
 * clipboard without showing it to the page", and call `onSaved` only once that has worked.
 */
import { useState } from "react";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { AlertLine, HeadedDialog } from "../ui/dialog";
import type { ConnectorClient } from "./client";
import { ConnectorKeyDialog, CredentialDialogActions, Note, readCredential } from "./credential-dialogs";
import { keyDialogTitle } from "./names";
import { type ConnectorRow, connectorKey, saveConnectorAddress, saveConnectorKey } from "./rows";

interface SavedConnectorKeyDialogProps {
  readonly client: ConnectorClient;
  readonly row: ConnectorRow;
  readonly accountVersion: number;
  readonly onClose: () => void;
  readonly onSaved: () => void;
}

/** Takes what a saved connector lacks, its address or a key, or else a key in place of the one that it has. */
export function SavedConnectorKeyDialog(props: SavedConnectorKeyDialogProps) {
  const { client, row, accountVersion, onClose, onSaved } = props;
  const { text } = useI18n();
  const key = connectorKey(row);
  // The address comes first: while it is missing, keys are not offered, even if one of them is
  // missing too.
  if (row.missingAddress) return <AddressDialog {...props} />;
  // A connector that needs no keys has nothing to ask for, so nothing is drawn.
  if (!key) return null;
  const action = text(key.isMissing ? "connectors.detail.addKey" : "connectors.detail.replaceKey");
  return (
    <ConnectorKeyDialog
      // There may be a further one.
      key={key.name}
      title={keyDialogTitle(action, key.name, row.keys)}
      keyName={key.name}
      busy={false}
      failed={false}
      onClose={onClose}
      onSave={async (name, value) => {
        // The result also goes back to the key dialog, while `onSaved` is kept for success. A null
        // value passes through unchanged and selects the clipboard.
        const isSaved = await saveConnectorKey(client, accountVersion, row.entry, name, value);
        if (isSaved) onSaved();
        return isSaved;
      }}
    />
  );
}

/** For an address that has the key in it. */
function AddressDialog({ client, row, accountVersion, onClose, onSaved }: SavedConnectorKeyDialogProps) {
  const { text } = useI18n();
  const [state, setState] = useState<"idle" | "saving" | "failed">("idle");
  const busy = state === "saving";

  async function save(): Promise<void> {
    setState("saving");
    const isAway = featureOff("localHost");
    // Away from the local host the page has to read the address itself. Otherwise null is passed
    // on purpose, so that the clipboard is read outside the page.
    const url = isAway ? await readCredential("address") : null;
    // When away, a null from `readCredential` must stop here: passed on, it would be taken as the
    // request to save from the clipboard. At home null is the normal value and goes through.
    const isSaved =
      (!isAway || url !== null) && (await saveConnectorAddress(client, accountVersion, row.entry, url));
    // Leaves `saving` in either case, so the dialog can be closed or tried again after a failure.
    setState(isSaved ? "idle" : "failed");
    if (isSaved) onSaved();
  }

  return (
    <HeadedDialog
      title={text("connectors.detail.addKey")}
      onClose={() => {
        // A save under way cannot be called back, so closing waits until it has settled.
        if (!busy) onClose();
      }}
      actions={
        <CredentialDialogActions
          action="project.secrets.paste"
          busy={busy}
          onClose={onClose}
          onConfirm={() => void save()}
        />
      }
    >
      <Note>{text("connectors.address.privateHint")}</Note>
      <Note>{text("connectors.confirm.addressStep")}</Note>
      {state === "failed" && <AlertLine>{text("chat.continuation.retry")}</AlertLine>}
    </HeadedDialog>
  );
}
