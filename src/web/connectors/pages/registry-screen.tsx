/*
 * Shows a searchable catalog of connectors and lets the person add one from it or by address. One
 * reading gives the account version and the connectors already added, while the browse hook
 * supplies the entries, their phase and the search. A single open state picks the add dialog, and
 * both dialogs need the account version, so neither mounts before the account is read. A connector
 * saved from a catalog entry is kept in local state and laid over the account reading, so its card
 * can show it without a new read.
 */
import type { RegistryEntry } from "@mivo/shared/connectors/registry";
import type { ConnectorEntry } from "@mivo/shared/connectors/store";
import { useCallback, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { SETTINGS_HASH } from "../../router/hashes";
import { useOwnerKey } from "../../stores/owner-key";
import { SkeletonLine } from "../../ui/badge";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { SearchField } from "../../ui/field";
import { Breadcrumbs, PageHeader, useCompactHeader } from "../../ui/page-chrome";
import { BelowTitleBar } from "../../window/chrome";
import { type ConnectorClient, useConnectorsClient } from "../client";
import { useReading } from "../reading";
import { ConnectorSetupLine } from "../setup";
import { registryAddedToast } from "./added-toast";
import { ManualConnectorAdd, RegistryEntryAdd } from "./registry-add";
import { type RegistryBrowse, useRegistryBrowse } from "./registry-browse";
import { RegistryCard } from "./registry-card";
import { RegistryGrid, type RegistryGridProps } from "./registry-grid";

/** The catalog of connectors; each owner begins anew. */
export function ConnectorBrowseScreen() {
  const client = useConnectorsClient();
  const { account } = useOwnerKey();
  if (!client) return null;
  // The key remounts the screen when the account changes. Without it, the open dialog and the
  // connectors just added by one account would carry over to the next.
  return <ConnectorRegistryBrowse key={account} client={client} supported={client.supportsCatalog} />;
}

/**
 * Keyed by the id of the catalog entry, not by the id of the saved connector.
 */
type AddedConnectors = ReadonlyMap<string, ConnectorEntry>;
const NOTHING_ADDED: AddedConnectors = new Map();

/**
 * Asks for the status and the saved connectors side by side, so the reading waits for the slower
 * of the two. A client without registry ids is not asked for its list; the map then stays empty
 * and no card counts as added.
 */
async function readAccount(client: ConnectorClient) {
  const [status, entries] = await Promise.all([
    client.status(),
    client.supportsRegistryIds ? client.list() : null,
  ]);
  const added = new Map<string, ConnectorEntry>();
  // Connectors without a registry id have no card to match and are left out. When two share an id,
  // the first in the list wins: for A and then B, both with id "x", the card shows A.
  for (const entry of entries ?? []) {
    const { registry_id: id } = entry.definition;
    if (id !== undefined && !added.has(id)) added.set(id, entry);
  }
  // A falsy status is passed on as it is, so the caller gets no account at all rather than one
  // without a version.
  return status && { accountVersion: status.account_version, added };
}

interface ConnectorRegistryBrowseProps {
  readonly client: ConnectorClient;
  /** The Runtime knows the catalog. */
  readonly supported: boolean;
}

export function ConnectorRegistryBrowse({ client, supported }: ConnectorRegistryBrowseProps) {
  const { text } = useI18n();
  const isCompact = useCompactHeader();
  const browse = useRegistryBrowse(client, supported);
  const { value: account } = useReading(client, "account", readAccount, "connectors.browse");
  // Holds what was saved from catalog entries since this screen mounted. Connectors added by
  // address do not go in, as they come without an entry to mark.
  const [addedNow, setAddedNow] = useState(NOTHING_ADDED);
  // Either the form for an address, the entry being added, or nothing; one value for all three
  // keeps two dialogs from being open together.
  const [open, setOpen] = useState<"address" | RegistryEntry | null>(null);
  const title = text("connectors.browse.title");
  // Stays undefined until the account is read. The checks below compare with undefined rather than
  // test for truth, so a version of 0 would still count as known.
  const accountVersion = account?.accountVersion;
  const close = () => setOpen(null);
  // Kept stable between renders, so typing in the search field does not by itself hand the grid a
  // new function. Whatever decides how a card looks must be among the dependencies, or cards would
  // show old state; the state setter never changes and can stay out.
  const draw = useCallback(
    (entry: RegistryEntry) => {
      const { name, transport } = entry;
      // What was just saved goes before the account reading, which may date from before the save.
      const added = addedNow.get(entry.id) ?? account?.added.get(entry.id);
      return (
        <RegistryCard
          entry={entry}
          added={
            added && (
              <ConnectorSetupLine
                entry={added}
                client={client}
                local={transport.type === "stdio"}
                name={name}
              />
            )
          }
          canAdd={account !== null}
          onAdd={() => setOpen(entry)}
        />
      );
    },
    [client, addedNow, account],
  );
  const settings = { href: SETTINGS_HASH, track: "settings.title", label: text("settings.title") } as const;
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-dialog-wide flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <Breadcrumbs
          ancestors={[
            ...(isCompact ? [] : [settings]),
            { href: SETTINGS_HASH, track: "connectors.title", label: text("connectors.title") },
          ]}
          current={title}
        />
        <PageHeader
          title={title}
          description={text("connectors.browse.intro")}
          actions={
            <Button
              variant="secondary"
              track="connectors.add.address"
              disabled={accountVersion === undefined}
              onClick={() => setOpen("address")}
            >
              {text("connectors.add.address")}
            </Button>
          }
        />
        <SearchField
          label={text("connectors.browse.search")}
          value={browse.query}
          onChange={browse.changeQuery}
          clearOnEscape
          full={isCompact}
        />
        <RegistryEntries
          browse={browse}
          supported={supported}
          openId={open !== null && open !== "address" ? open.id : null}
          canAdd={accountVersion !== undefined}
          draw={draw}
        />
      </div>
      {accountVersion !== undefined && open === "address" && (
        <ManualConnectorAdd
          client={client}
          accountVersion={accountVersion}
          onClose={close}
          onSaved={(connector) => {
            client.noteChange();
            registryAddedToast(connector, text("connectors.title"), client);
          }}
        />
      )}
      {accountVersion !== undefined && open !== null && open !== "address" && (
        <RegistryEntryAdd
          entry={open}
          client={client}
          accountVersion={accountVersion}
          onClose={close}
          onSaved={(connector) => {
            client.noteChange();
            // A copy is needed: changing the old map in place would neither render again nor
            // rebuild draw. Saving the same entry twice replaces its earlier connector.
            setAddedNow(new Map([...addedNow, [open.id, connector]]));
            registryAddedToast(connector, open.name, client);
          }}
        />
      )}
    </BelowTitleBar>
  );
}

interface RegistryEntriesProps extends Pick<RegistryGridProps, "openId" | "canAdd" | "draw"> {
  readonly browse: RegistryBrowse;
  readonly supported: boolean;
}

/** What the catalog holds, or why nothing of it can be seen. */
function RegistryEntries({ browse, supported, ...grid }: RegistryEntriesProps) {
  const { text } = useI18n();
  const { entries, phase, search } = browse;
  // Comes before the other cases, so entries that were already loaded are hidden too once the
  // phase is offline. The retry action is there only for a supported catalog.
  if (!supported || phase === "offline")
    return (
      <Banner
        tone="error"
        icon="circle-alert"
        title={text("connectors.browse.offlineTitle")}
        detail={text("connectors.browse.offlineBody")}
        {...(supported && {
          action: {
            label: text("connectors.browse.retry"),
            track: "connectors.browse.retry",
            availableReadOnly: true,
            onClick: browse.retry,
          },
        })}
      />
    );
  // Applies to a first load alone. With entries at hand, loading falls through to the grid, so the
  // cards stay in view while more arrive.
  if (phase === "loading" && entries.length === 0)
    return <SkeletonLine label={text("connectors.browse.loadingMore")} />;
  if (phase === "ready" && entries.length === 0)
    return (
      <EmptyState
        tone="dashed"
        pose="connector"
        title={
          search === ""
            ? text("connectors.browse.noEntriesTitle")
            : text("connectors.browse.emptyTitle", { query: search })
        }
        body={text("connectors.browse.emptyBody")}
      />
    );
  // The key gives each search a fresh grid, so nothing the grid keeps for one search leaks into
  // the next.
  return (
    <RegistryGrid
      key={search}
      list={browse}
      label={text("connectors.browse.title")}
      onMore={browse.more}
      onRetry={browse.retry}
      {...grid}
    />
  );
}
