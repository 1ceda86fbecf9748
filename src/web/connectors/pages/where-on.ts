/*
 * Turns places and their switches into the short lines that tell where a connector is on or off.
 * The switches are first turned round, from connectors by place to places by connector, and a line
 * is then chosen by the number and kind of places. Results are message keys with values, left for
 * the caller to translate.
 */
import { type ConnectorBuiltIn, connectorScopeKey, isConnectorOff } from "@mivo/shared/connectors/store";
import type { ToastText } from "../../ui/toasts";
import type { ConnectorPlace, Toggles } from "../scopes";

/** By connector: the places in which it is on. */
export function placesByConnector(
  places: readonly ConnectorPlace[],
  toggles: Toggles,
): ReadonlyMap<string, readonly ConnectorPlace[]> {
  const byConnector = new Map<string, ConnectorPlace[]>();
  for (const place of places) {
    // A place whose switches have not been read adds nothing, just like one with none enabled.
    for (const id of toggles.get(connectorScopeKey(place))?.enabled ?? []) {
      const known = byConnector.get(id);
      if (known) known.push(place);
      else byConnector.set(id, [place]);
    }
  }
  return byConnector;
}

/** Where a connector is on, in one line. */
export function whereOnText(
  places: readonly ConnectorPlace[],
  formatNumber: (value: number) => string,
): ToastText {
  const [first] = places;
  if (!first) return { key: "connectors.row.off" };
  // A single chat ends here too, so a lone place further down is a coworker or a project. Two
  // chats count as chats; a chat and a project count as two places.
  if (places.every(({ kind }) => kind === "chat"))
    return { key: "connectors.row.onChats", values: { count: places.length } };
  if (places.length > 1)
    return { key: "connectors.row.onPlaces", values: { count: formatNumber(places.length) } };
  return first.kind === "coworker"
    ? { key: "connectors.row.onTeammate", values: { teammate: first.name } }
    : { key: "connectors.row.onProject", values: { project: first.name } };
}

/** The first coworker or project that does without a built-in connector. */
export function builtInOffText(
  { id }: Pick<ConnectorBuiltIn, "id">,
  places: readonly ConnectorPlace[],
  toggles: Toggles,
): ToastText | null {
  const place = places.find(
    (each) => each.kind !== "chat" && isConnectorOff(toggles.get(connectorScopeKey(each)), id),
  );
  if (!place) return null;
  return place.kind === "coworker"
    ? { key: "connectors.builtIn.offTeammate", values: { teammate: place.name } }
    : { key: "connectors.builtIn.offProject", values: { project: place.name } };
}
