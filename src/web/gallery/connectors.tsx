/*
 * Shows connectors as list rows, setup states, catalog cards and dialogs, all from fixed data.
 * Small builders fill in the usual fields, so each specimen names only what makes it different.
 * The component keeps a single piece of state, the dialog that is open, and mounts that dialog
 * only while it is chosen, so each opening starts afresh. The handlers passed down do nothing,
 * close the dialog, or resolve to null or false.
 */
import type { HostedTransport, RegistryEntry } from "@mivo/shared/connectors/registry";
import type { RegistrySetupStatus, SetupFailureCause } from "@mivo/shared/connectors/setup";
import type { ConnectorDefinition, FoundConnector } from "@mivo/shared/connectors/store";
import { useState } from "react";
import { AddConnectorByAddress } from "../connectors/add-by-address";
import { ConnectorConfirmDialog, ConnectorKeyDialog } from "../connectors/credential-dialogs";
import { BrowserToolIcon, ConnectorIcon, ConnectorRowTitle } from "../connectors/display";
import { FoundConnectorsReview } from "../connectors/pages/found-review";
import { RegistryCard } from "../connectors/pages/registry-card";
import { ConnectorRowState } from "../connectors/row-state";
import type { ConnectorRow } from "../connectors/rows";
import { ConnectorSetupStatus } from "../connectors/setup";
import { Button } from "../ui/button";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { Section, Specimens } from "./specimens";

/**
 * Together with `program` this covers both kinds of transport, an http address and a local
 * command. Both definitions are used again in the list of found connectors, so a change here shows
 * in two places.
 */
const site: ConnectorDefinition = {
  name: "Mail MCP Server",
  transport: { type: "http", url: "https://mail.example/mcp" },
};
const program: ConnectorDefinition = { name: "Notes", transport: { type: "stdio", command: "notes" } };

/**
 * The name doubles as the id, so the rows built from `site` share one id and cannot be keyed by
 * it. `more` is spread last and replaces whole fields: passing `keys` replaces the empty map and
 * does not merge into it.
 */
const row = (definition: ConnectorDefinition, more: Partial<ConnectorRow> = {}): ConnectorRow => ({
  entry: { id: definition.name, version: 1, definition },
  keys: {},
  missingAddress: false,
  signIn: null,
  ...more,
});
/**
 * `leftOut` stands beside the row and not inside it, because each specimen is spread as it is into
 * the props of `ConnectorRowState`.
 */
const ROWS: readonly { readonly row: ConnectorRow; readonly leftOut?: string }[] = [
  { row: row(site) },
  { row: row(program) },
  { row: row(site, { keys: { API_KEY: false } }) },
  { row: row(site, { signIn: "expired" }) },
  { row: row(site, { statusUnavailable: true }) },
  { row: row(site), leftOut: "Couldn’t connect" },
];

/**
 * The conditional spread leaves the `diagnostic` property out altogether when there is no text,
 * instead of setting it to undefined. An empty string counts as no text too.
 */
const failed = (cause: SetupFailureCause, diagnostic?: string): RegistrySetupStatus => ({
  state: "setup_failed",
  failure: { cause, ...(diagnostic && { diagnostic }) },
});
/**
 * Downloading appears twice: once without byte counts, where no share can be worked out, and once
 * with 12 of 31 million bytes, about 39 percent. The last diagnostic holds two lines, to show how
 * a line break is drawn.
 */
const SETUPS: readonly RegistrySetupStatus[] = [
  { state: "downloading" },
  { state: "downloading", downloaded_bytes: 12_000_000, total_bytes: 31_000_000 },
  { state: "installing" },
  { state: "ready" },
  failed({ kind: "blocked", hosts: ["registry.example", "files.example"] }),
  failed({ kind: "other" }, "npm error code E404\nnpm error 404 Not Found"),
];

/**
 * The name is also the id, and the catalog uses the id as its React key, so names in the catalog
 * must differ. Transport has no default and must be chosen for each entry, while `more` can
 * replace any of the other fields.
 */
const offered = (
  name: string,
  transport: RegistryEntry["transport"],
  more: Partial<RegistryEntry> = {},
): RegistryEntry => ({
  id: name,
  name,
  transport,
  avatar: null,
  needs_key: false,
  description: "Find, write and update what everybody works on.",
  publisher: { kind: "domain", name: "mail.example" },
  ...more,
});
/**
 * The base for the http entries. An entry without a fixed address has to change two fields
 * together, as "Automations" does: `url` becomes null and `needs_address` becomes true.
 */
const hosted: HostedTransport = {
  type: "http",
  url: "https://mail.example/mcp",
  needs_address: false,
  headers: [],
};
/**
 * Four entries fill one row of the four-column grid. They vary the publisher kind, the need for a
 * key and the length of the name, while the description stays the same.
 */
const CATALOG: readonly RegistryEntry[] = [
  offered("Mail", hosted),
  offered("Shop", hosted, { needs_key: true, publisher: { kind: "brand", name: "Shop" } }),
  offered("Automations", { ...hosted, url: null, needs_address: true }),
  offered(
    "A program with a name that needs two lines",
    { type: "stdio", registry: "npm", package: "notes" },
    { publisher: { kind: "github", name: "an-author-with-a-long-name" } },
  ),
];
/**
 * The two entries sit at opposite ends. "notes" was found in two apps, once inside a project, and
 * has flagged and ignored settings. "mail" has one source and no flagged keys, and adds
 * `sign_in_unknown` to a `sign_in` of false.
 */
const FOUND: readonly FoundConnector[] = [
  {
    id: "notes",
    definition: program,
    sources: [{ app: "claude", project: "/site" }, { app: "cursor" }],
    flagged_keys: ["--token"],
    sign_in: false,
    ignored: ["cwd", "timeout"],
  },
  {
    id: "mail",
    definition: site,
    sources: [{ app: "codex" }],
    flagged_keys: [],
    sign_in: false,
    sign_in_unknown: true,
  },
];

const nothing = () => {};
/**
 * Each name serves as button text, React key and value of the open state, and the order here is
 * the order of the buttons. A new name gets its button by itself but also needs a branch in the
 * JSX below; without one, pressing the button shows nothing.
 */
const DIALOGS = ["found", "by address", "key", "private address", "confirm"] as const;
const LIST = `${LIST_CARD_CLASSES} w-measure-narrow max-w-full`;
const ROW = "flex items-center gap-space-12 px-space-14 py-space-12";

export function ConnectorSpecimens() {
  // One value for all dialogs means that two can't be open at once; null stands for none.
  const [open, setOpen] = useState<(typeof DIALOGS)[number] | null>(null);
  const close = () => setOpen(null);
  // The props that both confirmation dialogs share. Each use adds its own `mode`, and the key
  // dialog adds the publisher texts. Since this object is spread last, a field added here would
  // win over the same prop written before it.
  const confirm = { name: "Mail", accountVersion: 1, onAdd: async () => false, onClose: close };
  // The two rows for browser tools have no connector definition, so they are built from a `kind`
  // and follow the others in the same list. Keys by index work for the rows and setup states
  // because those arrays are constant and never reordered. The found dialog closes the same way
  // whether it is dismissed or reviewed.
  return (
    <Section title="Connectors">
      <Specimens name="In a list">
        <ul className={LIST}>
          {ROWS.map((specimen, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the specimens never change.
            <li key={index} className={ROW}>
              <ConnectorIcon definition={specimen.row.entry.definition} />
              <ConnectorRowState {...specimen} />
            </li>
          ))}
          {(["cua-driver", "claude-in-chrome"] as const).map((kind) => (
            <li key={kind} className={ROW}>
              <BrowserToolIcon kind={kind} />
              <ConnectorRowTitle
                kind={kind}
                name={kind === "cua-driver" ? "Computer use" : "Claude in Chrome"}
              />
            </li>
          ))}
        </ul>
      </Specimens>
      <Specimens name="Setup">
        {SETUPS.map((setup, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the specimens never change.
          <div key={index} className="w-measure-narrow max-w-full">
            <ConnectorSetupStatus setup={setup} name="Notes" runtime="Node.js" retry={nothing} />
          </div>
        ))}
      </Specimens>
      <Specimens name="In the catalog">
        <div className="grid w-dialog-wide max-w-full grid-cols-4 gap-space-12">
          {CATALOG.map((entry) => (
            <RegistryCard key={entry.id} entry={entry} canAdd onAdd={nothing} />
          ))}
        </div>
      </Specimens>
      <Specimens name="Dialogs">
        {DIALOGS.map((dialog) => (
          <Button
            key={dialog}
            variant="secondary"
            track="connectors.add.title"
            availableReadOnly
            onClick={() => setOpen(dialog)}
          >
            {dialog}
          </Button>
        ))}
      </Specimens>
      {open === "found" && (
        <FoundConnectorsReview
          found={FOUND}
          client={{ importFound: async () => null }}
          accountVersion={1}
          onClose={close}
          onChange={nothing}
          onReviewed={close}
        />
      )}
      {open === "by address" && (
        <AddConnectorByAddress
          accountVersion={1}
          onClose={close}
          onSaved={nothing}
          onAdd={async () => null}
        />
      )}
      {open === "key" && (
        <ConnectorKeyDialog
          title="Add the key"
          keyName="API_KEY"
          busy={false}
          failed={false}
          onClose={close}
          onSave={async () => false}
        />
      )}
      {open === "private address" && <ConnectorConfirmDialog mode="address" {...confirm} />}
      {open === "confirm" && (
        <ConnectorConfirmDialog
          mode="key"
          publisher="mail.example"
          publisherInstructions="Find your key under Settings."
          {...confirm}
        />
      )}
    </Section>
  );
}
