/*
 * Shows the page of one connector, with its state, its account and the places where it is on. The
 * route first asks whether the id is built in and then picks one of two detail pages, which share
 * the frame, the columns and the switches. For a connector that the person added, changes are not
 * patched into the page: signing out, saving a key, a sign-in, a setup step or a failed switch
 * raises a counter, and the entry is read again under it. Removing is the exception, as it leads
 * back to the settings.
 */
import type { ConnectorBuiltIn } from "@mivo/shared/connectors/store";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { CLAUDE_EXTENSION_URL } from "../../engines/claude-extension";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { SETTINGS_HASH } from "../../router/hashes";
import { navigate } from "../../router/router";
import { Avatar } from "../../ui/avatar";
import { LINK_BUTTON_CLASSES } from "../../ui/button";
import { ConfirmDialog } from "../../ui/dialog";
import { EmptyState } from "../../ui/empty-state";
import { useKeptFocus } from "../../ui/kept-focus";
import { NavLink } from "../../ui/nav-link";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { BelowTitleBar } from "../../window/chrome";
import { type ConnectorClient, useConnectorsClient, useRegistryAvatar } from "../client";
import { ConnectorRowTitle, RetryFailedLine } from "../display";
import { browserToolName, connectorName } from "../names";
import { useReading } from "../reading";
import { type ConnectorRow, connectorAccountStatus, useSignInsElsewhere } from "../rows";
import { SavedConnectorKeyDialog } from "../saved-key-dialog";
import { useConnectorPlaces, useConnectorSwitches } from "../scopes";
import { ConnectorSetupStatus, useConnectorSetup } from "../setup";
import { ConnectorSignInDialog } from "../sign-in-dialog";
import { AccountBanners, ConnectorAside, useAccountState } from "./account";
import { ConnectorWhereUsed } from "./where-used";

const SITE = "connectors.page";

interface ConnectorScreenProps {
  readonly route: { readonly id: string };
  readonly narrow: boolean;
}

/**
 * The id is the key, so moving to another connector mounts the page anew; an open dialog, a
 * failure line or the memory of a setup does not carry over.
 */
export const ConnectorScreen = ({ route: { id }, narrow }: ConnectorScreenProps) => (
  <ConnectorRoute key={id} id={id} narrow={narrow} />
);

interface ConnectorRouteProps {
  readonly id: string;
  readonly narrow: boolean;
}

async function readBuiltIn(client: ConnectorClient, id: string) {
  // A client that knows no built-in connectors has every id treated as one that the person added.
  // The version can be null here, because that page reads its own.
  if (!client.supportsBuiltIns) return { builtIn: null, accountVersion: null };
  const [builtIn, status] = await Promise.all([client.builtIn(id), client.status()]);
  // Without a status there is no version, and the route then draws nothing for a built-in
  // connector, as its switches need one.
  return { builtIn, accountVersion: status?.account_version ?? null };
}

/** The page of one connector, be it the person's or one that is built in. */
export function ConnectorRoute({ id, narrow }: ConnectorRouteProps) {
  const client = useConnectorsClient();
  const { value } = useReading(client, id, (reader) => readBuiltIn(reader, id), SITE);
  // Nothing is drawn until it is known which kind the id is, so the wrong page does not flash up
  // first.
  if (!client || !value) return null;
  const { builtIn, accountVersion } = value;
  const page = { client, narrow };
  if (!builtIn) return <ConnectorDetail id={id} {...page} />;
  return (
    accountVersion !== null && (
      <BuiltInConnectorDetail builtIn={builtIn} accountVersion={accountVersion} {...page} />
    )
  );
}

interface ConnectorPageProps {
  readonly name: string | null;
  readonly children: ReactNode;
}

/** Without a name the way back is all that there is of it. */
function ConnectorPage({ name, children }: ConnectorPageProps) {
  const { text } = useI18n();
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-dialog-wide flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <Breadcrumbs
          ancestors={[
            { href: SETTINGS_HASH, track: "settings.title", label: text("settings.title") },
            { href: SETTINGS_HASH, track: "connectors.title", label: text("connectors.title") },
          ]}
          {...(name !== null && { current: name })}
        />
        {children}
      </div>
    </BelowTitleBar>
  );
}

interface DetailColumnsProps {
  readonly narrow: boolean;
  readonly aside: ReactNode;
  readonly children: ReactNode;
}

/**
 * When narrow, the aside drops below the children behind a top border; otherwise it stands beside
 * them as a box of fixed width.
 */
const DetailColumns = ({ narrow, aside, children }: DetailColumnsProps) => (
  <div className={`flex gap-space-28 ${narrow ? "flex-col" : "items-start"}`}>
    {children}
    <aside
      className={`flex flex-col items-start gap-space-16 text-small ${narrow ? "border-subtle border-t pt-space-20" : "w-aside shrink-0 rounded-lg border border-subtle bg-surface p-space-16"}`}
    >
      {aside}
    </aside>
  </div>
);

async function readConnector(client: ConnectorClient, id: string) {
  const [entry, status] = await Promise.all([client.get(id), client.status()]);
  const accountVersion = status?.account_version;
  // The account status is asked for only when both the entry and a version are there. The version
  // is compared with undefined rather than tested for truth, so that 0 would count as a version.
  const row =
    entry && accountVersion !== undefined && (await connectorAccountStatus(client, entry, accountVersion));
  // A missing entry, status or row all come out as one null, so the page never has a row without
  // the version that goes with it.
  return row ? { row, accountVersion } : null;
}

interface ConnectorDetailProps extends ConnectorRouteProps {
  readonly client: ConnectorClient;
}

/** A connector that the person has added. */
export function ConnectorDetail({ id, client, narrow }: ConnectorDetailProps) {
  const { text } = useI18n();
  const [reload, setReload] = useState(0);
  // Raising the count gives the reading a new key, which is what makes it read again. The updater
  // form counts rightly even when two callers ask before the next render.
  const readAgain = () => setReload((count) => count + 1);
  const { value, status } = useReading(client, reload, (reader) => readConnector(reader, id), SITE);
  // A hook has to run on every render, so before there is a row it gets an empty list instead of
  // being skipped.
  useSignInsElsewhere(value ? [value.row] : [], readAgain);
  // The value is looked at before the status, so the page for a failed load comes up only when
  // there is no row to show.
  if (value)
    return (
      <ReadConnectorDetail {...value} client={client} narrow={narrow} reload={reload} readAgain={readAgain} />
    );
  if (status !== "failed") return null;
  return (
    <ConnectorPage name={null}>
      <EmptyState
        tone="dashed"
        pose="offlineTangle"
        title={text("connectors.load.failed")}
        action={{
          label: text("common.tryAgain"),
          track: "common.tryAgain",
          variant: "secondary",
          availableReadOnly: true,
          onClick: readAgain,
        }}
      />
    </ConnectorPage>
  );
}

interface ReadConnectorDetailProps extends Pick<ConnectorDetailProps, "client" | "narrow"> {
  readonly row: ConnectorRow;
  /**
   * Goes along with each change that the page sends to the client, and comes from the same reading
   * as the row.
   */
  readonly accountVersion: number;
  /**
   * The row is already the new one when this changes; the count is passed on so that the switches
   * are read again with it.
   */
  readonly reload: number;
  readonly readAgain: () => void;
}

function ReadConnectorDetail(props: ReadConnectorDetailProps) {
  const { row, accountVersion, client, narrow, reload, readAgain } = props;
  const { text } = useI18n();
  // One field for three dialogs, so at most one of them can be open.
  const [open, setOpen] = useState<"signIn" | "key" | "remove" | null>(null);
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  const places = useConnectorPlaces();
  // A switch that fails has the whole page read again, which brings in a new row and version as
  // well.
  const switches = useConnectorSwitches({ client, places, accountVersion, reload, onFailed: readAgain });
  const { entry } = row;
  const { id, definition } = entry;
  const { transport } = definition;
  const name = connectorName(row, text);
  const avatar = useRegistryAvatar(client, definition.registry_id);
  const account = useAccountState(client, row);
  const closeDialog = () => setOpen(null);
  const heading = useRef<HTMLHeadingElement>(null);
  // What the person has seen to goes, and with it the button that led there.
  useKeptFocus(`${account.key} ${account.signIn}`, () => heading.current);

  /** Runs one change of the connector itself. */
  async function run(change: () => Promise<boolean>): Promise<boolean> {
    setBusy(true);
    setFailed(false);
    const isDone = await change();
    setFailed(!isDone);
    setBusy(false);
    return isDone;
  }
  async function signOut(): Promise<void> {
    // Null from the client means that signing out failed, and run needs that as false. Only a
    // success reads the page again; after a failure the row stays as it is, under the retry line.
    if (await run(async () => (await client.signIn(accountVersion, entry, "sign_out")) !== null)) readAgain();
  }
  async function remove(): Promise<void> {
    const isRemoved = await run(() => client.remove(accountVersion, entry));
    // The dialog closes either way, because the line about a failure is on the page behind it.
    // Leaving for the settings happens only when the connector is really gone.
    closeDialog();
    if (isRemoved) navigate(SETTINGS_HASH);
  }

  return (
    <ConnectorPage name={name}>
      <PageHeader
        title={name}
        heading={heading}
        icon={transport.type === "stdio" ? "monitor" : "globe"}
        avatar={avatar === null ? undefined : <Avatar size="header" initial="" picture={avatar} />}
      />
      <SetupBanner
        client={client}
        row={row}
        name={name}
        accountVersion={accountVersion}
        readAgain={readAgain}
      />
      <AccountBanners row={row} name={name} account={account} busy={busy} onOpen={setOpen} />
      <RetryFailedLine failed={failed || switches.failed} />
      <DetailColumns
        narrow={narrow}
        aside={
          <ConnectorAside
            row={row}
            account={account}
            busy={busy}
            onOpen={setOpen}
            onSignOut={() => void signOut()}
          />
        }
      >
        <ConnectorWhereUsed
          client={client}
          connectorId={id}
          places={places}
          switches={switches}
          start="off"
        />
      </DetailColumns>
      {open === "key" && (
        <SavedConnectorKeyDialog
          client={client}
          row={row}
          accountVersion={accountVersion}
          onClose={closeDialog}
          onSaved={() => {
            // The dialog goes first, so the new reading does not run with a form open for the old
            // row.
            closeDialog();
            readAgain();
          }}
        />
      )}
      {open === "signIn" && (
        <ConnectorSignInDialog
          name={name}
          connector={{ entry }}
          client={client}
          accountVersion={accountVersion}
          onClose={closeDialog}
          onChange={readAgain}
        />
      )}
      <ConfirmDialog
        open={open === "remove"}
        title={text("connectors.detail.removeTitle", { name })}
        body={text("connectors.detail.removeBody", { name })}
        cancelLabel={text("common.cancel")}
        cancelTrack="common.cancel"
        confirmLabel={text("connectors.detail.remove")}
        confirmTrack="connectors.detail.remove"
        danger
        busy={busy}
        onCancel={closeDialog}
        onConfirm={() => void remove()}
      />
    </ConnectorPage>
  );
}

interface SetupBannerProps {
  readonly client: ConnectorClient;
  readonly row: ConnectorRow;
  readonly name: string;
  readonly accountVersion: number;
  readonly readAgain: () => void;
}

/** How far the package of a connector of the catalog is; that it is ready shows once. */
function SetupBanner({ client, row, name, accountVersion, readAgain }: SetupBannerProps) {
  const { id, definition } = row.entry;
  const selection = definition.registry_package;
  // Without a package the id is held back, yet the hook still runs, as hooks must.
  const setup = useConnectorSetup(client, selection && id);
  // Read once, when the banner mounts. On a first visit this is false and a ready setup shows;
  // leaving adds the id below, and the next visit starts with true and stays quiet. A live reading
  // could hide the banner while the person is looking at it.
  const [wasSeen] = useState(() => client.seenReady.getSnapshot().has(id));
  const state = setup?.state;
  useEffect(() => {
    if (state !== "ready") return;
    // The id is noted in the cleanup, so ready counts as seen only when the banner goes or the
    // state moves on. The snapshot is taken at that moment and copied, which keeps ids that were
    // added in the meantime.
    return () => client.seenReady.set(new Set([...client.seenReady.getSnapshot(), id]));
  }, [client, id, state]);
  // Which version it is shows only once the package is there.
  const isUnpinned = selection !== undefined && selection.version === undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the step that the setup has reached is the reason to read.
  useEffect(() => {
    // Runs once for each step reached, not for each bit of download progress, because only the
    // state is watched. A package with a set version has nothing new to tell, so it is not read
    // again.
    if (isUnpinned && (state === "installing" || state === "ready")) readAgain();
  }, [isUnpinned, state]);
  // Quiet without a package, before a setup is known, and for a ready one that was seen on an
  // earlier visit. A setup in another state shows even if the id was seen.
  if (!selection || !setup || (state === "ready" && wasSeen)) return null;
  return (
    <ConnectorSetupStatus
      setup={setup}
      name={name}
      runtime={selection.registry === "npm" ? "Node.js" : "Python"}
      retry={() => void client.retrySetup(accountVersion, id)}
    />
  );
}

interface BuiltInConnectorDetailProps extends Pick<ConnectorDetailProps, "client" | "narrow"> {
  readonly builtIn: ConnectorBuiltIn;
  readonly accountVersion: number;
}

/** A connector that came with Mivo: it can be turned off but not removed. */
export function BuiltInConnectorDetail(props: BuiltInConnectorDetailProps) {
  const { builtIn, accountVersion, client, narrow } = props;
  const { text } = useI18n();
  const [reload, setReload] = useState(0);
  const places = useConnectorPlaces();
  // The count only feeds the switches here; the connector itself came from the route's reading and
  // is not read again.
  const onFailed = () => setReload((count) => count + 1);
  const switches = useConnectorSwitches({ client, places, accountVersion, reload, onFailed });
  // The id finds the connector in the places and switches, while the key picks its name, its icon
  // and the extra link.
  const { id, key } = builtIn;
  return (
    <ConnectorPage name={browserToolName(key, text)}>
      <PageHeader title={browserToolName(key, text)} icon={key === "cua-driver" ? "monitor" : "globe"}>
        <ConnectorRowTitle kind={key} />
      </PageHeader>
      <RetryFailedLine failed={switches.failed} />
      <DetailColumns
        narrow={narrow}
        aside={
          <>
            <p className="text-pretty text-secondary">{text("connectors.builtIn.aside")}</p>
            {key === "claude-in-chrome" && <ExtensionLink text={text} />}
          </>
        }
      >
        <ConnectorWhereUsed
          client={client}
          connectorId={id}
          places={places}
          switches={switches}
          start={builtIn.off_by_default ? "builtInOff" : "builtInOn"}
        />
      </DetailColumns>
    </ConnectorPage>
  );
}

const ExtensionLink = ({ text }: Pick<I18n, "text">) => (
  <NavLink
    href={CLAUDE_EXTENSION_URL}
    external
    track="engines.extensions.get"
    className={LINK_BUTTON_CLASSES}
  >
    {text("engines.extensions.get", { engine: "Claude", browser: "Chrome" })}
  </NavLink>
);
