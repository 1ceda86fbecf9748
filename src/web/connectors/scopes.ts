import {
  type ConnectorEntry,
  type ConnectorScope,
  type ConnectorToggle,
  connectorScopeKey,
  isConnectorOff,
} from "@mivo/shared/connectors/store";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useMemo, useState } from "react";
import { useStableValue } from "../hooks/stable-value";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { listedChatTitle } from "../stores/chat-title";
import { chatsStore, coworkersStore, projectsStore } from "../stores/records";
import { type ConnectorClient, isSameOwner, useConnectorsClient } from "./client";
import { useConnectorRows } from "./rows";

export type Toggles = ReadonlyMap<string, ConnectorToggle | null>;

interface ConnectorScopeReads {
  /** The reload that the records were read for; -1 before the first. */
  readonly readReload: number;
  /** By `connectorScopeKey`; null where a place could not be read. */
  readonly byScope: Toggles;
}

const NOT_READ: ConnectorScopeReads = { readReload: -1, byScope: new Map() };

/** What is on in each of the places. A place that comes along later is read alone, one that is changed here not at all. */
export function useConnectorScopeReads(
  client: ConnectorClient | null,
  places: readonly ConnectorScope[],
  reload: number,
): ConnectorScopeReads {
  const scopes = useStableValue(places.map(({ kind, id }) => ({ kind, id })));
  const [last, setLast] = useState({ client, reads: NOT_READ });
  const reads = isSameOwner(last.client, client) ? last.reads : NOT_READ;
  const isFresh = last.client === client && reads.readReload === reload;
  useEffect(() => {
    const unread = isFresh ? scopes.filter((scope) => !reads.byScope.has(connectorScopeKey(scope))) : scopes;
    if (!client || (isFresh && unread.length === 0)) return;
    const stop = new AbortController();
    void client.scopes(unread).then((toggles) => {
      if (stop.signal.aborted) return;
      const read = unread.map((scope, index) => [connectorScopeKey(scope), toggles[index] ?? null] as const);
      const byScope = new Map([...(isFresh ? reads.byScope : []), ...read]);
      setLast({ client, reads: { readReload: reload, byScope } });
    });
    return () => stop.abort();
  }, [client, scopes, reload, reads, isFresh]);
  const changed = useStore(last.client?.changedScopes ?? NONE_CHANGED);
  return useMemo(() => withChanges(reads, changed), [reads, changed]);
}

const NONE_CHANGED = createExternalStore<ReadonlyMap<string, ConnectorToggle>>(new Map());

/** Of what was read of a place and what a change of it gave, the later holds. */
function withChanges(
  reads: ConnectorScopeReads,
  changed: ReadonlyMap<string, ConnectorToggle>,
): ConnectorScopeReads {
  const later = [...changed].filter(
    ([scope, { version }]) => version > (reads.byScope.get(scope)?.version ?? Number.POSITIVE_INFINITY),
  );
  return later.length === 0 ? reads : { ...reads, byScope: new Map([...reads.byScope, ...later]) };
}

interface ConnectorSwitchesInput {
  readonly client: ConnectorClient | null;
  readonly places: readonly ConnectorScope[];
  /** Nothing can be changed before it is known. */
  readonly accountVersion: number | undefined;
  readonly reload: number;
  /** What the screen shows may be out of date: it is to raise `reload`. */
  readonly onFailed: () => void;
}

interface Change {
  /** The connector. */
  readonly id: string;
  readonly place: ConnectorScope;
  readonly enabled: boolean;
}

export type ConnectorSwitches = ReturnType<typeof useConnectorSwitches>;

/** Switches connectors on and off in some places, one at a time. */
export function useConnectorSwitches(input: ConnectorSwitchesInput) {
  const { client, places, accountVersion, reload, onFailed } = input;
  const { readReload, byScope } = useConnectorScopeReads(client, places, reload);
  const [changing, setChanging] = useState<Change | null>(null);
  const [failed, setFailed] = useState(false);

  const toggleOf = (place: ConnectorScope) => byScope.get(connectorScopeKey(place));
  /** The version that a change has to name; none while the place is being read. */
  const versionOf = (place: ConnectorScope) => (readReload === reload ? toggleOf(place)?.version : undefined);
  const isChanging = (id: string, place: ConnectorScope) =>
    changing?.id === id && connectorScopeKey(changing.place) === connectorScopeKey(place);

  async function change(
    { id }: Pick<ConnectorEntry, "id">,
    place: ConnectorScope,
    enabled: boolean,
  ): Promise<void> {
    const version = versionOf(place);
    if (!client || accountVersion === undefined || version === undefined || changing !== null) return;
    setChanging({ id, place, enabled });
    const toggle = await client.setScope(accountVersion, { id }, place, version, enabled);
    if (!toggle) onFailed();
    setFailed(!toggle);
    setChanging(null);
  }

  return {
    failed,
    change,
    isChanging,
    /** The connector that is being changed. */
    busy: changing?.id ?? null,
    /** All places were read, as they are now or were before. */
    isRead: readReload !== -1,
    /** While the places are read anew, the last answer holds. */
    on: (id: string, place: ConnectorScope): boolean =>
      isChanging(id, place) ? changing?.enabled === true : (toggleOf(place)?.enabled?.includes(id) ?? false),
    off: (id: string, place: ConnectorScope): boolean =>
      isChanging(id, place) ? changing?.enabled === false : isConnectorOff(toggleOf(place), id),
    ready: (place: ConnectorScope): boolean => versionOf(place) !== undefined,
  };
}

/** The person's connectors with their switches in some places. */
export function useConnectorScopes(places: readonly ConnectorScope[]) {
  const client = useConnectorsClient();
  const [reload, setReload] = useState(0);
  const { snapshot } = useConnectorRows(client, reload);
  const onFailed = () => setReload((count) => count + 1);
  const accountVersion = snapshot?.accountVersion;
  const switches = useConnectorSwitches({ client, places, accountVersion, reload, onFailed });
  return { client, snapshot, ...switches };
}

/** Somewhere a connector can be on, as lists show it. */
export type ConnectorPlace =
  | { readonly kind: "coworker" | "project"; readonly id: string; readonly name: string }
  | {
      readonly kind: "chat";
      readonly id: string;
      readonly name: string;
      readonly coworker: string;
      readonly project: string | null;
      /** Whose chat it is, and in which project. */
      readonly caption: string;
    };

/** Every coworker, then every project, then every chat. */
export function useConnectorPlaces(): readonly ConnectorPlace[] {
  const { text } = useI18n();
  const coworkers = useStore(coworkersStore);
  const projects = useStore(projectsStore);
  const chats = useStore(chatsStore);
  return useMemo(() => {
    const coworkerNames = new Map(coworkers.map(({ id, value }) => [id, value.name]));
    const projectNames = new Map(projects.map(({ id, value }) => [id, value.name]));
    const captionOf = (coworker: string, project: string | null) => {
      const teammate = coworkerNames.get(coworker);
      const projectName = project === null ? undefined : projectNames.get(project);
      return teammate && projectName
        ? text("connectors.detail.chatCaption", { teammate, project: projectName })
        : (teammate ?? projectName ?? "");
    };
    return [
      ...Array.from(coworkerNames, ([id, name]) => ({ kind: "coworker" as const, id, name })),
      ...Array.from(projectNames, ([id, name]) => ({ kind: "project" as const, id, name })),
      ...chats.map(({ id, value }) => ({
        kind: "chat" as const,
        id,
        name: listedChatTitle(value, text),
        coworker: value.coworker_id,
        project: value.project_id,
        caption: captionOf(value.coworker_id, value.project_id),
      })),
    ];
  }, [coworkers, projects, chats, text]);
}
