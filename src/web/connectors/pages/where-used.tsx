/*
 * Shows where one connector is on, with a switch for each coworker, each project and those chats
 * that depart from the connector's starting state. The switches passed in are the single source
 * for what is on, and rows report changes back to them. Deliveries are asked for the chats whose
 * coworker or project has the connector on; a chat that must begin anew puts a note on its
 * coworker and project, not on itself.
 */
import {
  type ConnectorDelivery,
  type ConnectorScope,
  connectorScopeKey,
} from "@mivo/shared/connectors/store";
import { type ReactNode, useId, useRef } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { Avatar } from "../../ui/avatar";
import { SkeletonLine } from "../../ui/badge";
import { IconTile } from "../../ui/icon-tile";
import { useListFocus } from "../../ui/list-focus";
import { initialOf, LIST_CARD_CLASSES } from "../../ui/page-classes";
import { Switch } from "../../ui/switch";
import type { ConnectorClient } from "../client";
import { useConnectorDelivery } from "../deliveries";
import type { ConnectorPlace, ConnectorSwitches } from "../scopes";

/** How a connector begins everywhere: off, or on as what is built in mostly does. */
type ConnectorStart = "off" | "builtInOn" | "builtInOff";

/**
 * The satisfies check makes a new kind of place fail to compile until it has a heading; the two
 * tables below do the same for the starting states.
 */
const CONNECTOR_SCOPE_HEADINGS = {
  coworker: "coworkers.title",
  project: "sidebar.projectGroup",
  chat: "profile.tabs.chats",
} as const satisfies Record<ConnectorPlace["kind"], MessageKey>;

const BODIES = {
  off: "connectors.detail.whereBody",
  builtInOn: "connectors.builtIn.whereBody",
  builtInOff: "connectors.builtIn.linuxOff",
} as const satisfies Record<ConnectorStart, MessageKey>;

const NO_CHATS = {
  off: "connectors.detail.chatsEmpty",
  builtInOn: "connectors.builtIn.chatsEmpty",
  builtInOff: "connectors.builtIn.linuxChatsEmpty",
} as const satisfies Record<ConnectorStart, MessageKey>;

/** The chats that differ from how the connector begins. */
const listedChats = (
  places: readonly ConnectorPlace[],
  { on, off }: Pick<ConnectorSwitches, "on" | "off">,
  id: string,
  start: ConnectorStart,
): readonly ConnectorPlace[] =>
  places.filter(
    (place) =>
      place.kind === "chat" &&
      ((start !== "builtInOn" && on(id, place)) || (start !== "off" && off(id, place))),
  );

/**
 * Keyed by chat id. A null state never counts as waiting.
 */
type Deliveries = ReadonlyMap<string, ConnectorDelivery["state"] | null>;

/** The coworkers and projects with a chat that cannot get the connector any more. */
function placesThatWait(
  places: readonly ConnectorPlace[],
  deliveries: Deliveries | null,
): ReadonlySet<string> {
  // Builds keys that must match connectorScopeKey, since the rows look themselves up with it. A
  // waiting chat of coworker "c1" in project "p2" gives "coworker:c1" and "project:p2"; without a
  // project it gives the first alone. Before deliveries are known, nothing waits.
  const waiting = places.flatMap((place) => {
    if (place.kind !== "chat" || deliveries?.get(place.id) !== "next_chat") return [];
    const { coworker, project } = place;
    return [`coworker:${coworker}`, ...(project === null ? [] : [`project:${project}`])];
  });
  // Several waiting chats of one coworker or project fold into one key.
  return new Set(waiting);
}

interface ConnectorWhereUsedProps {
  readonly client: ConnectorClient;
  readonly connectorId: string;
  readonly places: readonly ConnectorPlace[];
  readonly switches: ConnectorSwitches;
  /**
   * Picks the texts and also which chats are listed.
   */
  readonly start: ConnectorStart;
}

/** Where a connector is on, with a switch for each place. */
export function ConnectorWhereUsed(props: ConnectorWhereUsedProps) {
  const { client, connectorId, places, switches, start } = props;
  const { text } = useI18n();
  // Takes a bare scope, so a chat's coworker or project can be asked about by id without looking
  // up its place.
  const isOn = (place: ConnectorScope) => switches.on(connectorId, place);
  // Chats that could get the connector through their coworker or project. One that has it merely
  // by its own switch is left out, so it cannot put a waiting note on either of them.
  const reached = places.filter(
    (place) =>
      place.kind === "chat" &&
      (isOn({ kind: "coworker", id: place.coworker }) ||
        (place.project !== null && isOn({ kind: "project", id: place.project }))),
  );
  const waiting = placesThatWait(places, useConnectorDelivery(client, connectorId, reached));
  // Starting from off, chats with it on are listed; from builtInOn, those with it off; from
  // builtInOff, both. On and off are asked separately because a chat may have neither, and such a
  // chat follows the start and is left out.
  const chats = listedChats(places, switches, connectorId, start);
  const heading = useRef<HTMLHeadingElement>(null);
  // A chat leaves the list with the switch that the person has just pressed.
  const list = useListFocus(() => heading.current);
  const titleId = useId();
  // A row waits only while its own switch is on, so turning it off removes the note even if the
  // chat's delivery has not changed.
  const group = (kind: ConnectorPlace["kind"], listed: readonly ConnectorPlace[], empty?: ReactNode) => (
    <PlaceGroup title={text(CONNECTOR_SCOPE_HEADINGS[kind])} empty={empty}>
      {listed.map((place) => (
        <PlaceRow
          key={place.id}
          connectorId={connectorId}
          place={place}
          on={isOn(place)}
          waits={isOn(place) && waiting.has(connectorScopeKey(place))}
          switches={switches}
        />
      ))}
    </PlaceGroup>
  );
  // Coworkers and projects are listed in full, on or off, and a kind without places loses its
  // heading as well. The chat group stays even when empty, with a skeleton until the switches are
  // read, so that "no chats" is not claimed too early.
  const [coworkers, projects] = (["coworker", "project"] as const).map((kind) =>
    places.filter((place) => place.kind === kind),
  );
  return (
    <section ref={list} aria-labelledby={titleId} className="flex min-w-0 flex-1 flex-col gap-space-20">
      <div className="flex flex-col gap-space-4">
        <h2 id={titleId} ref={heading} tabIndex={-1} className="font-strong text-subheading outline-none">
          {text("connectors.detail.where")}
        </h2>
        <p className="text-pretty text-secondary text-small">{text(BODIES[start])}</p>
      </div>
      {coworkers?.length ? group("coworker", coworkers) : null}
      {projects?.length ? group("project", projects) : null}
      {group(
        "chat",
        chats,
        chats.length === 0 &&
          (switches.isRead ? (
            <p className="text-pretty text-secondary text-small">{text(NO_CHATS[start])}</p>
          ) : (
            <SkeletonLine label={text("connectors.load.pending")} />
          )),
      )}
    </section>
  );
}

interface PlaceGroupProps {
  readonly title: string;
  /** Stands in place of the list. */
  readonly empty?: ReactNode;
  readonly children: ReactNode;
}

/**
 * The test is for truth because the chat group passes false when it has chats, and the other
 * groups pass nothing; both cases show the list.
 */
function PlaceGroup({ title, empty, children }: PlaceGroupProps) {
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-space-8">
      <h3 id={titleId} className="font-semibold text-secondary text-small">
        {title}
      </h3>
      {empty || <ul className={LIST_CARD_CLASSES}>{children}</ul>}
    </section>
  );
}

interface PlaceRowProps {
  readonly connectorId: string;
  readonly place: ConnectorPlace;
  readonly on: boolean;
  /** One of its chats gets the connector only after it has begun anew. */
  readonly waits: boolean;
  readonly switches: ConnectorSwitches;
}

/**
 * The switch shows what the switches say, not a state of its own, so its position follows the
 * shared state after a change. It is disabled until its place is ready and busy while a change is
 * under way. The promise of the change is dropped here, so the row itself learns nothing of how it
 * ended. The avatar is hidden from screen readers, as the name beside it says the same.
 */
function PlaceRow({ connectorId, place, on, waits, switches }: PlaceRowProps) {
  const { text } = useI18n();
  return (
    <li className="flex min-h-row items-center gap-space-12 px-space-14 py-space-8">
      {place.kind === "coworker" ? (
        <span aria-hidden="true" className="flex size-tile items-center justify-center">
          <Avatar initial={initialOf(place.name)} />
        </span>
      ) : (
        <IconTile icon={place.kind === "project" ? "folder" : "message"} />
      )}
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        <span className="wrap-anywhere font-semibold">{place.name}</span>
        {place.kind === "chat" && place.caption !== "" && (
          <span className="wrap-anywhere text-caption text-secondary">{place.caption}</span>
        )}
        {waits && <span className="text-caption text-secondary">{text("connectors.nextChat")}</span>}
      </div>
      <Switch
        inline
        label={place.name}
        track="connectors.detail.where"
        checked={on}
        busy={switches.isChanging(connectorId, place)}
        disabled={!switches.ready(place)}
        onChange={(isOn) => void switches.change({ id: connectorId }, place, isOn)}
      />
    </li>
  );
}
