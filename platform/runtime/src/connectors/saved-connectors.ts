import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import {
  type ConnectorDefinition,
  ConnectorDefinitionSchema,
  type ConnectorEntry,
} from "@mivo/shared/connectors/store";
import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import type { OwnCollection } from "../records/records";
import { hasSecret, readSecret, removeSecret, writeSecret } from "../secrets/secret-files";
import { separateSecrets } from "./definition";
import type { FoundServer } from "./found-connectors";

const StoredSchema = z.object({
  definition: ConnectorDefinitionSchema,
  /** From the names of keys to the references of their values. */
  keys: z.record(z.string(), z.string()),
  /** The reference of an address that is a secret. */
  address: z.string().nullable(),
  /** The reference of the id under which it was found in another AI app. */
  found_as: z.string().nullable().default(null),
});
type Stored = z.infer<typeof StoredSchema>;

export interface SavedConnector extends ConnectorEntry, Stored {}

/** What a connector is given beside its definition; a value that got lost is missing. */
interface ConnectorSecrets {
  readonly keys: Readonly<Record<string, string>>;
  readonly address: string | null;
}

interface SaveOptions {
  readonly keys?: Readonly<Record<string, string>> | undefined;
  /** The connector as it was; left out, it is a new one. */
  readonly before?: SavedConnector | null;
  /** The id under which it was found in another AI app. */
  readonly foundAs?: string | null;
}

export type SavedConnectors = ReturnType<typeof createSavedConnectors>;

/** The connectors of each account. Their secrets lie in files of their own, sealed, and are only read to be used. */
export function createSavedConnectors({ directory, records }: Pick<RuntimeContext, "directory" | "records">) {
  const collectionOf = ({ organization_id, user_id }: RecordOwner): OwnCollection =>
    `_connectors ${JSON.stringify([organization_id, user_id])}`;
  const referencesOf = ({ keys, address, found_as }: Stored) =>
    [...Object.values(keys), address, found_as].filter((reference) => reference !== null);

  function get(owner: RecordOwner, id: string): SavedConnector | null {
    const record = records.own(collectionOf(owner), id, StoredSchema);
    return record?.value ? { id, version: record.version, ...record.value } : null;
  }

  /** Stores a connector. An address that is not shown stays as it was. */
  function save(
    owner: RecordOwner,
    definition: ConnectorDefinition,
    { keys: givenKeys = {}, before = null, foundAs = null }: SaveOptions = {},
  ): SavedConnector {
    const separated = separateSecrets(definition);
    const added: string[] = [];
    const keep = (value: string) => {
      const reference = `connector_${randomBytes(16).toString("hex")}`;
      added.push(reference);
      writeSecret(directory, reference, value);
      return reference;
    };
    const id = before?.id ?? newUuidV7();
    try {
      const keys = Object.entries({ ...separated.keys, ...givenKeys }).map(([name, value]) => [
        name,
        // A line break that was copied along would break the header that the key is sent in.
        keep(value.trim()),
      ]);
      const isSameAddress = before !== null && hidesSameAddress(definition, before.definition);
      const next: Stored = {
        definition: isSameAddress ? withPrivateAddress(separated.definition) : separated.definition,
        keys: { ...before?.keys, ...Object.fromEntries(keys) },
        address: separated.address !== null ? keep(separated.address) : isSameAddress ? before.address : null,
        found_as: foundAs === null ? (before?.found_as ?? null) : keep(foundAs),
      };
      const if_version = before?.version ?? 0;
      const { version } = records.put(collectionOf(owner), id, next, { if_version });
      const used = new Set(referencesOf(next));
      for (const old of before ? referencesOf(before) : []) if (!used.has(old)) removeSecret(directory, old);
      return { id, version, ...next };
    } catch (error) {
      for (const reference of added) removeSecret(directory, reference);
      throw error;
    }
  }

  function secretsOf({ keys, address }: SavedConnector): ConnectorSecrets {
    const values = Object.entries(keys).flatMap(([name, reference]) => {
      const value = readSecret(directory, reference);
      return value === null ? [] : [[name, value] as const];
    });
    return {
      keys: Object.fromEntries(values),
      address: address === null ? null : readSecret(directory, address),
    };
  }

  return {
    get,
    save,
    /** Those behind the one named `after`, in the order in which they were added. */
    list: (owner: RecordOwner, after?: string): readonly SavedConnector[] =>
      Array.from(records.allOwn(collectionOf(owner), StoredSchema, after), ({ id, version, value }) => {
        const connector = { id, version, ...value };
        // An earlier version took it for no key.
        const showsKey = Object.keys(separateSecrets(connector.definition).keys).length > 0;
        return showsKey ? save(owner, connector.definition, { before: connector }) : connector;
      }),
    remove(owner: RecordOwner, connector: SavedConnector, if_version: number): void {
      records.remove(collectionOf(owner), connector.id, { if_version });
      for (const reference of referencesOf(connector)) removeSecret(directory, reference);
    },
    secretsOf,
    /** Whether it is one that an AI app has: by the id it was found under, or else reached in the same way with the same secrets. */
    isSame(connector: SavedConnector, { found, definition }: FoundServer): boolean {
      if (connector.found_as !== null) return readSecret(directory, connector.found_as) === found.id;
      const { keys, address, definition: shown } = separateSecrets(definition);
      const isSameWay = isDeepStrictEqual(connector.definition.transport, shown.transport);
      return isSameWay && isDeepStrictEqual(secretsOf(connector), { keys, address });
    },
    hasValue: (reference: string | null | undefined) =>
      typeof reference === "string" && hasSecret(directory, reference),
  };
}

function hidesSameAddress({ transport }: ConnectorDefinition, { transport: before }: ConnectorDefinition) {
  if (transport.type === "stdio" || before.type === "stdio") return false;
  return Boolean(transport.private_address && before.private_address) && transport.url === before.url;
}

function withPrivateAddress(definition: ConnectorDefinition): ConnectorDefinition {
  const { transport } = definition;
  if (transport.type === "stdio") return definition;
  return { ...definition, transport: { ...transport, private_address: true } };
}
