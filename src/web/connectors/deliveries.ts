import type { ConnectorDelivery, ConnectorScope } from "@mivo/shared/connectors/store";
import { inParallel } from "@mivo/shared/values/in-parallel";
import { type ConnectorClient, READS_AT_ONCE, useConnectorScopeRevision } from "./client";
import { useReading } from "./reading";

// Whether chats have their connectors already, or get them with the next message or in the next chat.

const SITE = "connectors.rows";

/** For one connector: its state in each of the chats among the places; null until it was read. */
export function useConnectorDelivery(
  client: ConnectorClient | null,
  connectorId: string,
  places: readonly ConnectorScope[],
): ReadonlyMap<string, ConnectorDelivery["state"] | null> | null {
  const revision = useConnectorScopeRevision(client);
  const chats = places.filter(({ kind }) => kind === "chat").map(({ id }) => id);
  const key = JSON.stringify([revision, connectorId, chats]);
  const read = async (reader: ConnectorClient, signal: AbortSignal) => {
    const deliveries = await reader.deliveries(chats, connectorId, signal);
    const byChat = new Map(chats.map((chat, index) => [chat, deliveries?.[index]?.state ?? null]));
    return deliveries && { connectorId, byChat };
  };
  const { value } = useReading(client, key, read, SITE);
  return value?.connectorId === connectorId ? value.byChat : null;
}

/** For one chat: how each of the connectors is delivered to it; empty until it was read. */
export function useDeliveryInfo(
  client: ConnectorClient | null,
  chatId: string,
  connectorIds: readonly string[],
): ReadonlyMap<string, ConnectorDelivery | null> {
  const revision = useConnectorScopeRevision(client);
  const key = JSON.stringify([revision, chatId, connectorIds]);
  const read = async (reader: ConnectorClient, signal: AbortSignal) => {
    const infoOf = (id: string) => reader.deliveryInfo(chatId, id);
    const infos = await inParallel(connectorIds, READS_AT_ONCE, infoOf, signal);
    const byConnector = new Map(connectorIds.map((id, index) => [id, infos?.[index] ?? null]));
    return infos && { chatId, byConnector };
  };
  const { value } = useReading(client, key, read, SITE);
  return value?.chatId === chatId ? value.byConnector : NOT_READ;
}
const NOT_READ: ReadonlyMap<string, ConnectorDelivery | null> = new Map();
