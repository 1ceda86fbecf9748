import {
  type ConnectorScope,
  type ConnectorToggle,
  ConnectorToggleSchema,
  connectorScopeKey,
} from "@mivo/shared/connectors/store";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { requireReadable } from "../records/records";

/** Computer use stands among the connectors, where it is switched on and off like them. */
export const COMPUTER_USE_ID = "01940000-0000-7000-8000-0000000c0a01";

/** Few desktops there let a program press keys for another. */
export const IS_COMPUTER_OFF_BY_DEFAULT = process.platform === "linux";

const COLLECTION = "_connector_scopes";
const PlaceSchema = ConnectorToggleSchema.pick({ enabled: true, off: true });
/** What counts where it cannot be read what the person has said: they may have said no. */
const UNREADABLE: z.infer<typeof PlaceSchema> = { off: [COMPUTER_USE_ID] };
const KINDS: Readonly<Record<string, ConnectorScope["kind"]>> = {
  coworkers: "coworker",
  projects: "project",
  chats: "chat",
};

/**
 * Where connectors are on: for a coworker, in a project, in one chat. A place that says nothing of a connector neither
 * has it on nor forbids it to the others; only computer use may be on by itself, and then a place can turn it off.
 */
export function createPlaces(
  { records, notices }: Pick<RuntimeContext, "records" | "notices">,
  isComputerOffByDefault = IS_COMPUTER_OFF_BY_DEFAULT,
) {
  notices.subscribe((notice) => {
    const kind = notice.type === "record" && notice.version === 0 ? KINDS[notice.collection] : undefined;
    if (kind && notice.type === "record")
      records.remove(COLLECTION, connectorScopeKey({ kind, id: notice.id }));
  });

  const canBeOff = (connector: string) => connector === COMPUTER_USE_ID && !isComputerOffByDefault;

  const storedAt = (key: string) => records.own(COLLECTION, key, PlaceSchema);

  function read(record: ReturnType<typeof storedAt>): Required<ConnectorToggle> {
    const { enabled = [], off: told = [] } = record ? (record.value ?? UNREADABLE) : {};
    const off = told.filter(canBeOff);
    const byItself = [COMPUTER_USE_ID].filter((id) => canBeOff(id) && !off.includes(id));
    return { version: record?.version ?? 0, enabled: [...new Set([...enabled, ...byItself])], off };
  }

  const placeOf = (scope: ConnectorScope) => read(storedAt(connectorScopeKey(scope)));

  return {
    placeOf,
    /** All places of which something was said, but for other people's, and what holds in the rest. */
    list(isOthers: (id: string) => boolean) {
      const keys = Array.from(records.allOwn(COLLECTION, z.unknown()), ({ id }) => id);
      const own = keys.filter((key) => !isOthers(key.slice(key.indexOf(":") + 1)));
      return { told: Object.fromEntries(own.map((key) => [key, read(storedAt(key))])), others: read(null) };
    },
    /** Refuses with `record_version_conflict`, and what cannot be read. */
    set(
      scope: ConnectorScope,
      connector: string,
      isOn: boolean,
      if_version: number,
    ): Required<ConnectorToggle> {
      const stored = storedAt(connectorScopeKey(scope));
      if (stored) requireReadable(stored);
      const before = placeOf(scope);
      const enabled = before.enabled.filter((id) => id !== connector && !canBeOff(id));
      const off = before.off.filter((id) => id !== connector);
      if (canBeOff(connector)) off.push(...(isOn ? [] : [connector]));
      else if (isOn) enabled.push(connector);
      records.put(COLLECTION, connectorScopeKey(scope), { enabled, off }, { if_version });
      return placeOf(scope);
    },
  };
}
export type Places = ReturnType<typeof createPlaces>;
