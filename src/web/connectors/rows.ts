import type { ConnectorBuiltIn, ConnectorEntry, ConnectorSignInState } from "@mivo/shared/connectors/store";
import { inParallel } from "@mivo/shared/values/in-parallel";
import { useEffect, useMemo } from "react";
import { aiAppName } from "../engines/apps/names";
import { useStableCallback } from "../hooks/stable-callback";
import { useInstalledHarnesses } from "../stores/harnesses";
import { type ConnectorClient, READS_AT_ONCE, useConnectorRevision } from "./client";
import { noteConnectorFixed } from "./left-out";
import { useReading } from "./reading";

/** One connector that the person has added, with all that its lists say about it. */
export interface ConnectorRow {
  readonly entry: ConnectorEntry;
  /** Whether each key that it needs is saved. */
  readonly keys: Readonly<Record<string, boolean>>;
  /** Its private address is not saved any more. */
  readonly missingAddress: boolean;
  /** Null where there is no sign-in, or nothing is known of one. */
  readonly signIn: ConnectorSignInState["state"] | null;
  readonly statusUnavailable?: true;
  /** The name of the AI app whose organization refuses the connector. */
  readonly policyRefusal?: string;
}

export interface ConnectorRowsSnapshot {
  readonly client: ConnectorClient;
  readonly rows: readonly ConnectorRow[];
  readonly builtIns: readonly ConnectorBuiltIn[];
  /** Goes with every write. */
  readonly accountVersion: number;
}

/** Null where it cannot be read, or only for another account than the one that the entry was listed for. */
export async function connectorAccountStatus(
  client: ConnectorClient,
  entry: ConnectorEntry,
  accountVersion?: number,
): Promise<ConnectorRow | null> {
  const status = await client.status(entry.id);
  if (!status || (accountVersion !== undefined && status.account_version !== accountVersion)) return null;
  const { transport } = entry.definition;
  const hasSignIn = transport.type !== "stdio" && !transport.private_address;
  const signIn = hasSignIn ? await client.signIn(status.account_version, entry, "status") : null;
  return {
    entry,
    keys: status.keys ?? {},
    missingAddress: status.address_set === false,
    signIn: signIn === null || signIn.state === "refused" ? null : signIn.state,
    ...(status.policy_refusal && { policyRefusal: aiAppName(status.policy_refusal) }),
  };
}

/** Who comes back to a list finds it as it was, until it is read anew. What has changed since is not shown again. */
const lastRead = new WeakMap<
  ConnectorClient,
  { readonly snapshot: ConnectorRowsSnapshot; readonly revision: number }
>();

async function readRows(client: ConnectorClient, signal: AbortSignal): Promise<ConnectorRowsSnapshot | null> {
  const revision = client.revision.getSnapshot();
  const [account, list] = await Promise.all([client.status(), client.listConnectors()]);
  if (!account || !list) return null;
  const accountVersion = account.account_version;
  const rows = await inParallel(
    list.entries,
    READS_AT_ONCE,
    async (entry): Promise<ConnectorRow> =>
      (await connectorAccountStatus(client, entry, accountVersion)) ?? {
        entry,
        keys: {},
        missingAddress: false,
        signIn: null,
        statusUnavailable: true,
      },
    signal,
  );
  const builtIns = list.builtIns.toSorted((one, other) => (one.key < other.key ? 1 : -1));
  const snapshot = rows && { client, rows, builtIns, accountVersion };
  if (snapshot) lastRead.set(client, { snapshot, revision });
  return snapshot;
}

interface ConnectorRows {
  /** Stays on screen while it is read anew. */
  readonly snapshot: ConnectorRowsSnapshot | null;
  readonly status: "loading" | "failed" | "ready";
}

/** The person's connectors, read anew whenever `reload` changes. */
export function useConnectorRows(client: ConnectorClient | null, reload: number): ConnectorRows {
  const revision = useConnectorRevision(client);
  const key = `${reload} ${revision}`;
  const last = client && lastRead.get(client);
  const before = last?.revision === revision ? last.snapshot : null;
  const { value, status } = useReading(client, key, readRows, "connectors.rows", before);
  const hasClaude = [...useInstalledHarnesses().values()].some(
    ({ adapter, installed }) => adapter === "claude" && installed === true,
  );
  const snapshot = useMemo(() => {
    if (!value || hasClaude) return value;
    return { ...value, builtIns: value.builtIns.filter(({ key }) => key !== "claude-in-chrome") };
  }, [value, hasClaude]);
  return { snapshot, status };
}

/**
 * Whether the person has to sign in before the connector can be used. A sign-in that is under way may have lost its page:
 * they can begin another one.
 */
export const needsConnectorSignIn = ({
  entry,
  keys,
  missingAddress,
  signIn,
}: Pick<ConnectorRow, "entry" | "keys" | "missingAddress" | "signIn">): boolean =>
  (signIn === "signed_out" || signIn === "pending") &&
  entry.definition.sign_in !== false &&
  !missingAddress &&
  Object.keys(keys).length === 0;

/** Has these connectors read again once the person comes back from the browser, where a sign-in may have ended. */
export function useSignInsElsewhere(rows: readonly ConnectorRow[], readAgain: () => void): void {
  const isPending = rows.some(({ signIn }) => signIn === "pending");
  const look = useStableCallback(readAgain);
  useEffect(() => {
    if (!isPending) return;
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [isPending, look]);
}

/** The key that the person can add or replace: one that is missing comes first. */
export function connectorKey({ keys }: Pick<ConnectorRow, "keys">): ConnectorKey | null {
  const names = Object.keys(keys);
  const missing = names.find((name) => keys[name] === false);
  const name = missing ?? names[0];
  return name === undefined ? null : { name, isMissing: missing !== undefined };
}

interface ConnectorKey {
  readonly name: string;
  readonly isMissing: boolean;
}

/** Saves a key that the person pasted here or, without a value, the one in the clipboard, which the page never sees. */
export async function saveConnectorKey(
  client: ConnectorClient,
  account_version: number,
  entry: ConnectorEntry,
  name: string,
  value: string | null,
): Promise<boolean> {
  const { id, version: if_version, definition } = entry;
  const isSaved =
    value === null
      ? await client.clipboard({
          kind: "save",
          source: "clipboard",
          target: { mode: "key", name },
          connector: { kind: "edit", account_version, id, if_version, definition },
        })
      : (await client.editKeys(account_version, entry, { [name]: value })) !== null;
  if (isSaved) await noteKeySaved(client, id);
  return isSaved;
}

/** The same for an address that holds the key. */
export async function saveConnectorAddress(
  client: ConnectorClient,
  account_version: number,
  entry: ConnectorEntry,
  value: string | null,
): Promise<boolean> {
  const { id, version: if_version, definition } = entry;
  if (definition.transport.type === "stdio") return false;
  const { type: transport, headers } = definition.transport;
  const isSaved =
    value === null
      ? await client.clipboard({
          kind: "save",
          source: "clipboard",
          target: { mode: "address", transport, ...(headers && { headers }) },
          connector: { kind: "edit", account_version, id, if_version, definition },
        })
      : (await client.editAddress(account_version, entry, value)) !== null;
  if (isSaved) await noteKeySaved(client, id);
  return isSaved;
}

async function noteKeySaved(client: ConnectorClient, id: string): Promise<void> {
  const { keys = {}, address_set } = (await client.status(id)) ?? {};
  client.noteChange();
  if (address_set !== false && !Object.values(keys).includes(false)) noteConnectorFixed(id, "missing_key");
}
