import { isPlainHttpsAddress } from "@mivo/shared/connectors/address";
import {
  CONNECTOR_PREPARE_MIN_API,
  CONNECTOR_REGISTRY_ID_MIN_API,
  CONNECTOR_REGISTRY_MIN_API,
} from "@mivo/shared/connectors/registry";
import { isSetupBusy, type RegistrySetupStatus } from "@mivo/shared/connectors/setup";
import {
  CONNECTOR_CHATS_BATCH,
  type ConnectorBuiltIn,
  type ConnectorDefinition,
  type ConnectorEntry,
  type ConnectorScope,
  type ConnectorSignInRequest,
  type ConnectorToggle,
  connectorScopeKey,
} from "@mivo/shared/connectors/store";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { BUILT_IN_CONNECTORS_APP_API } from "@mivo/shared/runtime/protocol/app-api";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { inParallel } from "@mivo/shared/values/in-parallel";
import { useEffect, useState } from "react";
import { askApp } from "../engines/apps/ask-app";
import { useStore, useStoreSelector } from "../hooks/use-store";
import { accountStore } from "../stores/account";
import { useAppApi } from "../stores/connection";
import { useRuntimeClient } from "../stores/current-runtime";
import { createConnectorRequests, runConnectorClipboard } from "./requests";

/** Below this level the Runtime has no connectors. */
const CONNECTORS_MIN_API = 125;
const SETUP_POLL_MS = 500;

/** Leaves room for the page's other requests, of which a browser sends only a few at once. */
export const READS_AT_ONCE = 4;

type Keys = Readonly<Record<string, string>>;

/** Everybody who shows how the setup of one connector goes on. */
interface SetupWatcher {
  count: number;
  /** A read runs or is to follow. */
  isReading: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

export interface ConnectorList {
  readonly entries: readonly ConnectorEntry[];
  readonly builtIns: readonly ConnectorBuiltIn[];
}

export type ConnectorClient = ReturnType<typeof createConnectorClient>;

/**
 * The connectors of the signed-in person on one Runtime. Whatever fails gives null, or false. Every write names the
 * account version that was read last, and is refused once another account is selected.
 */
export function createConnectorClient(caller: RuntimeCaller, api: number) {
  const { request, signIn, authorizationOf, directory } = createConnectorRequests(caller, api);
  const supportsBuiltIns = api >= BUILT_IN_CONNECTORS_APP_API;

  /** How far the local packages are that somebody has watched. */
  const setups = createExternalStore<ReadonlyMap<string, RegistrySetupStatus>>(new Map());
  /** The connectors whose finished setup the person has seen. */
  const seenReady = createExternalStore<ReadonlySet<string>>(new Set());
  const failedSignIns = createExternalStore<ReadonlyMap<string, true>>(new Map());
  /** Rises whenever a connector was switched on or off somewhere. */
  const scopeRevision = createExternalStore(0);
  /** By `connectorScopeKey`: what is on in the places that were changed here. */
  const changedScopes = createExternalStore<ReadonlyMap<string, ConnectorToggle>>(new Map());

  /** Rises whenever a connector was added or removed here, or has got another key or sign-in. */
  const revision = createExternalStore(0);
  const noteChange = () => revision.set(revision.getSnapshot() + 1);

  const avatars = new Map<string, Promise<string | null>>();
  const watchers = new Map<string, SetupWatcher>();

  async function listConnectors(): Promise<ConnectorList | null> {
    const entries: ConnectorEntry[] = [];
    const builtIns: ConnectorBuiltIn[] = [];
    let after: string | undefined;
    do {
      const page = await request({ kind: "list", ...(after !== undefined && { after }) });
      // A Runtime that does not move on would be asked for ever.
      if (!page || (after !== undefined && page.next_after === after)) return null;
      entries.push(...page.entries);
      if (after === undefined && supportsBuiltIns) builtIns.push(...page.built_ins);
      after = page.next_after ?? undefined;
    } while (after !== undefined);
    return { entries, builtIns };
  }

  async function readSetup(id: string, watcher: SetupWatcher): Promise<void> {
    watcher.isReading = true;
    const reply = await request({ kind: "setup_status", id });
    if (watchers.get(id) !== watcher) return;
    if (reply?.setup) setStoreEntry(setups, id, reply.setup);
    watcher.isReading = reply === null || isSetupBusy(reply.setup);
    if (watcher.isReading) watcher.timer = setTimeout(() => void readSetup(id, watcher), SETUP_POLL_MS);
  }

  return {
    supportsBuiltIns,
    supportsCatalog: api >= CONNECTOR_REGISTRY_MIN_API,
    supportsRegistryIds: api >= CONNECTOR_REGISTRY_ID_MIN_API,
    setups,
    seenReady,
    failedSignIns,
    scopeRevision,
    changedScopes,
    revision,

    listConnectors,
    list: async () => (await listConnectors())?.entries ?? null,
    async builtIn(id: string): Promise<ConnectorBuiltIn | null> {
      const page = supportsBuiltIns ? await request({ kind: "list" }) : null;
      return page?.built_ins.find((builtIn) => builtIn.id === id) ?? null;
    },
    get: async (id: string) => (await request({ kind: "get", id }))?.entry ?? null,
    /** Without an id: the account version alone. */
    status: (id?: string) => request({ kind: "status", ...(id !== undefined && { id }) }),

    /** The connectors of the person's AI apps. */
    found: async () => (await askApp(() => request({ kind: "found" })))?.found ?? null,
    async importFound(account_version: number, ids: readonly string[]) {
      const reply = await request({ kind: "import", account_version, ids: [...ids], confirm: [] });
      return reply?.results ?? null;
    },

    async add(account_version: number, definition: ConnectorDefinition, keys?: Keys) {
      const reply = await request({ kind: "add", account_version, definition, ...(keys && { keys }) });
      return reply?.entry ?? null;
    },
    /** Adds a local package of the catalog. */
    async addRegistry(account_version: number, registry_id: string, name: string, keys?: Keys) {
      const wanted = { account_version, registry_id, name, ...(keys && { keys }) };
      return (await request({ kind: "add_registry", ...wanted }))?.entry ?? null;
    },
    async editKeys(account_version: number, { id, version, definition }: ConnectorEntry, keys: Keys) {
      const edit = { account_version, id, if_version: version, definition, keys };
      return (await request({ kind: "edit", ...edit }))?.entry ?? null;
    },
    /** The address that the connector is reached at from now on; its other settings stay. */
    async editAddress(account_version: number, { id, version, definition }: ConnectorEntry, url: string) {
      const { transport } = definition;
      if (transport.type === "stdio") return null;
      const { type, headers } = transport;
      const moved = { ...definition, transport: { type, url, ...(headers && { headers }) } };
      const edit = { account_version, id, if_version: version, definition: moved };
      return (await request({ kind: "edit", ...edit }))?.entry ?? null;
    },
    async remove(account_version: number, { id, version }: Pick<ConnectorEntry, "id" | "version">) {
      const reply = await request({ kind: "remove", id, if_version: version, account_version });
      if (reply?.deleted) noteChange();
      return reply?.deleted === true;
    },

    /** What is on in a place. */
    scope: ({ kind, id }: ConnectorScope) => request({ kind: "list_scope", scope: { kind, id } }),
    /** The same of many places, in their order; null where they could not be read. */
    async scopes(places: readonly ConnectorScope[]): Promise<readonly (ConnectorToggle | null)[]> {
      const reply = places.length > 0 ? await request({ kind: "list_scopes" }) : null;
      return places.map((place) => reply && (reply.told[connectorScopeKey(place)] ?? reply.others));
    },
    async setScope(
      account_version: number,
      connector: Pick<ConnectorEntry, "id">,
      { kind, id }: ConnectorScope,
      if_version: number,
      enabled: boolean,
    ): Promise<ConnectorToggle | null> {
      const change = {
        account_version,
        connector_id: connector.id,
        scope: { kind, id },
        if_version,
        enabled,
      };
      const toggle = await request({ kind: "set_scope", ...change });
      if (toggle) {
        setStoreEntry(changedScopes, connectorScopeKey({ kind, id }), toggle);
        scopeRevision.set(scopeRevision.getSnapshot() + 1);
      }
      return toggle;
    },

    /** Whether a chat has the connector, or gets it later. */
    deliveryInfo: (chat_id: string, connector_id: string) =>
      request({ kind: "delivery_status", chat_id, connector_id }),
    /** How one connector is delivered to many chats, in their order; null where nobody knows. */
    deliveries: (chats: readonly string[], connector_id: string, signal?: AbortSignal) =>
      inBatches(chats, signal, async (batch) => {
        const reply = await request({ kind: "list_deliveries", chat_ids: [...batch], connector_id });
        return reply?.deliveries;
      }),

    /** Follows a setup until the returned function is called; however many watch, it is read once at a time. */
    watchSetup(id: string): () => void {
      const known = watchers.get(id);
      const watcher: SetupWatcher = known ?? { count: 0, isReading: false };
      watcher.count += 1;
      if (!known) {
        watchers.set(id, watcher);
        void readSetup(id, watcher);
      }
      let isWatching = true;
      return () => {
        if (!isWatching) return;
        isWatching = false;
        watcher.count -= 1;
        if (watcher.count > 0) return;
        clearTimeout(watcher.timer);
        watchers.delete(id);
      };
    },
    async retrySetup(account_version: number, id: string): Promise<RegistrySetupStatus | null> {
      const setup = (await request({ kind: "retry_setup", account_version, id }))?.setup ?? null;
      if (!setup) return null;
      setStoreEntry(setups, id, setup);
      const watcher = watchers.get(id);
      if (watcher && !watcher.isReading) void readSetup(id, watcher);
      return setup;
    },

    /** Adds to a definition whether its service wants a sign-in, as far as one can tell from outside. */
    async prepareHosted(definition: ConnectorDefinition): Promise<ConnectorDefinition> {
      const { transport } = definition;
      if (
        api < CONNECTOR_PREPARE_MIN_API ||
        transport.type === "stdio" ||
        !isPlainHttpsAddress(transport.url)
      )
        return definition;
      const authorization = await authorizationOf(transport.url);
      if (authorization === null || authorization === "unknown") return definition;
      return { ...definition, sign_in: authorization === "required" };
    },
    signIn: (
      account_version: number,
      { id }: Pick<ConnectorEntry, "id">,
      kind: ConnectorSignInRequest["kind"],
    ) => signIn({ account_version, id, kind }),
    /** Has every list read the connectors anew. */
    noteChange,
    recordSignIn(id: string, failed: boolean): void {
      noteChange();
      if (failedSignIns.getSnapshot().has(id) !== failed) setStoreEntry(failedSignIns, id, failed || null);
    },

    clipboard: runConnectorClipboard,
    registry: directory.page,
    registryAvatar(id: string): Promise<string | null> {
      const read = avatars.get(id) ?? directory.avatar(id);
      avatars.set(id, read);
      return read;
    },
  };
}

/** Asks about many things with few requests. Null once it was aborted; what a failed request was about is null. */
async function inBatches<Item, Answer>(
  items: readonly Item[],
  signal: AbortSignal | undefined,
  ask: (batch: readonly Item[]) => Promise<readonly Answer[] | undefined>,
): Promise<readonly (Answer | null)[] | null> {
  const batches = Array.from({ length: Math.ceil(items.length / CONNECTOR_CHATS_BATCH) }, (_, index) =>
    items.slice(index * CONNECTOR_CHATS_BATCH, (index + 1) * CONNECTOR_CHATS_BATCH),
  );
  const answers = await inParallel(batches, READS_AT_ONCE, ask, signal);
  return (
    answers && batches.flatMap((batch, index) => batch.map((_, place) => answers[index]?.[place] ?? null))
  );
}

interface KnownClient {
  readonly owner: string;
  readonly api: number;
  readonly client: ConnectorClient;
}
const clients = new WeakMap<RuntimeCaller, KnownClient>();
const owners = new WeakMap<ConnectorClient, string>();
let latest: KnownClient | null = null;

/** Whether what one client gave is true for the other: after an outage there is a new one for the same account. */
export const isSameOwner = (one: ConnectorClient | null, other: ConnectorClient | null): boolean =>
  one === other ||
  (one !== null && other !== null && owners.has(one) && owners.get(one) === owners.get(other));

/** The one client of this account on this Runtime, so that nobody sees what another account has left in it. */
function clientFor(caller: RuntimeCaller, api: number, owner: string): ConnectorClient {
  const known = clients.get(caller);
  if (known?.owner === owner && known.api === api) return known.client;
  const client = createConnectorClient(caller, api);
  latest = { owner, api, client };
  clients.set(caller, latest);
  owners.set(client, owner);
  return client;
}

/**
 * Null until something is connected, and where the Runtime has no connectors. Over an outage the last one stays: a
 * screen that went would take with it what the person is typing.
 */
export function useConnectorsClient(): ConnectorClient | null {
  const caller = useRuntimeClient();
  const api = useAppApi();
  const owner = useStoreSelector(accountStore, ({ account }) =>
    JSON.stringify([account?.organization_id ?? null, account?.user_id ?? null]),
  );
  if (api !== null && api < CONNECTORS_MIN_API) return null;
  if (caller !== null && api !== null) return clientFor(caller, api, owner);
  return latest?.owner === owner ? latest.client : null;
}

const NO_REVISION = createExternalStore(0);
const NO_FAILURES = createExternalStore<ReadonlyMap<string, true>>(new Map());

/** Grows with each change of the person's connectors. */
export const useConnectorRevision = (client: ConnectorClient | null): number =>
  useStore(client?.revision ?? NO_REVISION);

export const useConnectorScopeRevision = (client: ConnectorClient | null): number =>
  useStore(client?.scopeRevision ?? NO_REVISION);

export const useFailedConnectorSignIns = (client: ConnectorClient | null): ReadonlyMap<string, true> =>
  useStore(client?.failedSignIns ?? NO_FAILURES);

/** The picture that the catalog has of a connector. */
export function useRegistryAvatar(
  client: ConnectorClient | null,
  registryId: string | undefined,
): string | null {
  const [shown, setShown] = useState<{
    readonly client: ConnectorClient;
    readonly id: string;
    readonly avatar: string | null;
  } | null>(null);
  useEffect(() => {
    if (!client || registryId === undefined) return;
    let isCurrent = true;
    void client.registryAvatar(registryId).then((avatar) => {
      if (isCurrent) setShown({ client, id: registryId, avatar });
    });
    return () => {
      isCurrent = false;
    };
  }, [client, registryId]);
  return shown && shown.id === registryId && isSameOwner(shown.client, client) ? shown.avatar : null;
}
