import {
  type ConnectorScope,
  type ConnectorToggle,
  ConnectorToggleSchema,
  connectorScopeKey,
} from "@mivo/shared/connectors/store";
import type { RuntimeContext } from "../context";

/** Computer use stands among the connectors, where it is switched on and off like them. */
export const COMPUTER_USE_ID = "01940000-0000-7000-8000-0000000c0a01";

const COLLECTION = "_connector_scopes";
const PlaceSchema = ConnectorToggleSchema.pick({ enabled: true, off: true });
const KINDS: Readonly<Record<string, ConnectorScope["kind"]>> = {
  coworkers: "coworker",
  projects: "project",
  chats: "chat",
};

/** Where connectors are on: for a coworker, in a project, in one chat. */
export function createPlaces({ records, notices }: Pick<RuntimeContext, "records" | "notices">) {
  notices.subscribe((notice) => {
    const kind = notice.type === "record" && notice.version === 0 ? KINDS[notice.collection] : undefined;
    if (kind && notice.type === "record")
      records.remove(COLLECTION, connectorScopeKey({ kind, id: notice.id }));
  });

  function read(scope: ConnectorScope): Required<ConnectorToggle> {
    const record = records.get(COLLECTION, connectorScopeKey(scope));
    const { enabled = [], off = [] } = PlaceSchema.parse(record?.value ?? {});
    return { version: record?.version ?? 0, enabled, off };
  }

  return {
    read,
    /** Refuses with `record_version_conflict`. */
    set(scope: ConnectorScope, connector: string, isOn: boolean, if_version: number): ConnectorToggle {
      const before = read(scope);
      const others = before.enabled.filter((id) => id !== connector);
      const enabled = isOn ? [...others, connector] : others;
      const stillOff = before.off.filter((id) => id !== connector);
      // What the person adds is off wherever they say nothing; only what is built in can be on there.
      const off = !isOn && connector === COMPUTER_USE_ID ? [...stillOff, connector] : stillOff;
      const { version } = records.put(COLLECTION, connectorScopeKey(scope), { enabled, off }, { if_version });
      return { version, enabled, off };
    },
  };
}
export type Places = ReturnType<typeof createPlaces>;
