import {
  type ConnectorScope,
  type ConnectorToggle,
  ConnectorToggleSchema,
  connectorScopeKey,
} from "@mivo/shared/connectors/store";
import type { RuntimeContext } from "../context";

const COLLECTION = "_connector_scopes";
const PlaceSchema = ConnectorToggleSchema.pick({ enabled: true }).required();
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

  function read(scope: ConnectorScope): Required<Pick<ConnectorToggle, "version" | "enabled">> {
    const record = records.get(COLLECTION, connectorScopeKey(scope));
    return {
      version: record?.version ?? 0,
      enabled: PlaceSchema.parse(record?.value ?? { enabled: [] }).enabled,
    };
  }

  return {
    read,
    /** Refuses with `record_version_conflict`. */
    set(scope: ConnectorScope, connector: string, isOn: boolean, if_version: number): ConnectorToggle {
      const others = read(scope).enabled.filter((id) => id !== connector);
      const enabled = isOn ? [...others, connector] : others;
      const { version } = records.put(COLLECTION, connectorScopeKey(scope), { enabled }, { if_version });
      return { version, enabled };
    },
  };
}
export type Places = ReturnType<typeof createPlaces>;
