/*
 * Lists the account's connectors in settings, built-in ones before saved ones, with where they are
 * on or off and what stops a saved one from working. The rows come first; once they are ready and
 * not empty, the places are handed on so that the switches of each can be read and turned into a
 * line per row. A shared reload count goes to both reads, so raising it refreshes rows and places
 * together. Reviewing found connectors and signing in share one open state, and both dialogs need
 * the account version from a ready snapshot.
 */
import type { ConnectorBuiltIn } from "@mivo/shared/connectors/store";
import { useMemo, useRef, useState } from "react";
import { featureOff } from "../../device/bridge";
import { useStoreSelector } from "../../hooks/use-store";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { accountStore } from "../../stores/account";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { EmptyState } from "../../ui/empty-state";
import { Icon } from "../../ui/icon";
import { useKeptFocus } from "../../ui/kept-focus";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { type ConnectorClient, useConnectorsClient, useFailedConnectorSignIns } from "../client";
import {
  BrowserToolIcon,
  ConnectorAvatar,
  ConnectorNameLink,
  ConnectorRowTitle,
  LocalConnectorNote,
} from "../display";
import { browserToolName, connectorName, connectorSignInRowKey } from "../names";
import { type ConnectorRow, needsConnectorSignIn, useConnectorRows, useSignInsElsewhere } from "../rows";
import { type ConnectorPlace, useConnectorPlaces, useConnectorScopeReads } from "../scopes";
import { ConnectorSignInDialog } from "../sign-in-dialog";
import {
  connectorsFoundStorageKey,
  connectorsIntroKey,
  FoundConnectorsBanner,
  markReviewed,
  openConnectorBrowse,
  useFoundConnectors,
  wasReviewed,
} from "./found";
import { FoundConnectorsReview } from "./found-review";
import { builtInOffText, placesByConnector, whereOnText } from "./where-on";

/** The person's connectors; another account starts over. */
export function ConnectorsSettingsSection() {
  // The storage key differs by account and also serves as the React key, so a change of account
  // remounts the list and resets its state.
  const reviewKey = useStoreSelector(accountStore, ({ account }) => connectorsFoundStorageKey(account));
  return <ConnectorsList key={reviewKey} reviewKey={reviewKey} />;
}

/**
 * One shared array, because a new empty one in each render would make the memo below run again
 * every time.
 */
const NO_PLACES: readonly ConnectorPlace[] = [];

export function ConnectorsList({ reviewKey }: { readonly reviewKey: string | null }) {
  const { text, formatNumber } = useI18n();
  const client = useConnectorsClient();
  // The number itself carries no meaning beyond being new; a change of it is what asks the hooks
  // to read again.
  const [reload, setReload] = useState(0);
  // For a sign-in this holds the row as it was when pressed, so the dialog keeps that entry even
  // if a reload brings newer rows.
  const [open, setOpen] = useState<"review" | ConnectorRow | null>(null);
  // Read once per mount. It is right for the current account only because the parent remounts the
  // list when the key changes.
  const [hasReviewed, setHasReviewed] = useState(() => wasReviewed(reviewKey));
  const heading = useRef<HTMLHeadingElement>(null);
  const { snapshot, status } = useConnectorRows(client, reload);
  const rows = snapshot?.rows ?? [];
  const builtIns = snapshot?.builtIns ?? [];
  const isReady = status === "ready";
  // Counts as empty only when ready, since the fallback arrays above are empty during loading as
  // well.
  const isEmpty = isReady && rows.length === 0 && builtIns.length === 0;
  // Found connectors are looked for once the rows are ready, if they were not reviewed before and
  // the local host feature is not off. Otherwise the hook below gets null in place of the client,
  // because a hook cannot be skipped.
  const canReview = isReady && !hasReviewed && !featureOff("localHost");
  const found = useFoundConnectors(canReview ? client : null);
  const allPlaces = useConnectorPlaces();
  // Until there are rows to describe, no places are passed on, so the scope reads have nothing to
  // ask for.
  const places = isReady && !isEmpty ? allPlaces : NO_PLACES;
  const { readReload, byScope } = useConnectorScopeReads(client, places, reload);
  const onByConnector = useMemo(() => placesByConnector(places, byScope), [places, byScope]);
  // Works from the latest count, so two calls before the next render raise it by two and neither
  // is lost.
  const readAgain = () => setReload((count) => count + 1);
  useSignInsElsewhere(rows, readAgain);

  // With the review its banner goes too, which had the focus before.
  useKeptFocus(hasReviewed, () => heading.current);

  // Must stay below the hooks: React needs the same hooks in the same order in every render, also
  // when the client appears later.
  if (!client) return null;
  const whereOn = (id: string) => {
    // With -1 the switches are not known yet, and null keeps the row from claiming that the
    // connector is off. After that, an id missing from the map means no places, and the text says
    // so.
    if (readReload === -1) return null;
    const { key, values } = whereOnText(onByConnector.get(id) ?? [], formatNumber);
    return text(key, values);
  };
  // Null when no coworker or project does without it; the row then has no second line.
  const whereOff = (builtIn: ConnectorBuiltIn) => {
    const off = builtInOffText(builtIn, places, byScope);
    return off && text(off.key, off.values);
  };
  return (
    <section id="connectors" aria-labelledby="connectors-title" className="flex flex-col gap-space-8">
      <h2
        id="connectors-title"
        ref={heading}
        tabIndex={-1}
        className="font-semibold text-secondary text-small outline-none"
      >
        {text("connectors.title")}
      </h2>
      {/* What it says depends on the connectors, so it keeps its room until they are known. */}
      <p className={`text-pretty text-secondary text-small ${status === "loading" ? "invisible" : ""}`}>
        {text(connectorsIntroKey(builtIns))}
      </p>
      {found.length > 0 && <FoundConnectorsBanner count={found.length} onReview={() => setOpen("review")} />}
      {!isReady || !snapshot ? (
        <ListWait failed={status === "failed"} onRetry={readAgain} />
      ) : isEmpty ? (
        <EmptyState
          tone="dashed"
          pose="connector"
          title={text("connectors.empty.title")}
          body={text("connectors.empty.body")}
          action={{
            label: text("connectors.add.title"),
            track: "connectors.add.title",
            onClick: openConnectorBrowse,
          }}
        />
      ) : (
        <>
          <ul className={`${LIST_CARD_CLASSES} overflow-hidden`}>
            {builtIns.map((builtIn) => (
              <BuiltInRow key={builtIn.id} builtIn={builtIn} off={whereOff(builtIn)} />
            ))}
            {rows.map((row) => (
              <SavedRow
                key={row.entry.id}
                client={client}
                row={row}
                whereOn={whereOn(row.entry.id)}
                onSignIn={() => setOpen(row)}
              />
            ))}
          </ul>
          <div className="flex justify-start">
            <Button variant="secondary" track="connectors.add.title" onClick={openConnectorBrowse}>
              <Icon name="plus" size={14} />
              {text("connectors.add.title")}
            </Button>
          </div>
        </>
      )}
      {isReady && snapshot && open === "review" && (
        <FoundConnectorsReview
          found={found}
          client={client}
          accountVersion={snapshot.accountVersion}
          onClose={() => setOpen(null)}
          onChange={readAgain}
          onReviewed={() => {
            // The stored mark counts for later mounts and the state for this one. As the mark was
            // read just once, storing it alone would leave the banner up; setting the state turns
            // canReview false and moves the focus to the heading.
            markReviewed(reviewKey);
            setHasReviewed(true);
            setOpen(null);
          }}
        />
      )}
      {isReady && snapshot && open !== null && open !== "review" && (
        <ConnectorSignInDialog
          name={connectorName(open, text)}
          connector={{ entry: open.entry }}
          client={client}
          accountVersion={snapshot.accountVersion}
          onClose={() => setOpen(null)}
          onChange={readAgain}
        />
      )}
    </section>
  );
}

interface ListWaitProps {
  readonly failed: boolean;
  readonly onRetry: () => void;
}

/** Keeps the list's place until it can be shown. */
function ListWait({ failed, onRetry }: ListWaitProps) {
  const { text } = useI18n();
  // Both the waiting and the failed state reserve room for the texts of the empty list, so passing
  // from one to another shifts the page less.
  const reserveSpaceFor = { title: text("connectors.empty.title"), body: text("connectors.empty.body") };
  if (!failed)
    return (
      <EmptyState
        tone="dashed"
        pose="laptop"
        title={text("connectors.load.pending")}
        body={<Icon name="loader" className="animate-spin" />}
        reserveSpaceFor={reserveSpaceFor}
      />
    );
  return (
    <EmptyState
      tone="dashed"
      pose="offlineTangle"
      title={text("connectors.load.failed")}
      reserveSpaceFor={reserveSpaceFor}
      action={{
        label: text("common.tryAgain"),
        track: "common.tryAgain",
        variant: "secondary",
        availableReadOnly: true,
        onClick: onRetry,
      }}
    />
  );
}

const ROW_CLASSES = "flex items-start gap-space-12 px-space-14 py-space-12";

interface BuiltInRowProps {
  readonly builtIn: ConnectorBuiltIn;
  /** Who does without it. */
  readonly off: string | null;
}

/**
 * The key here is a field of the built-in connector that picks its icon and name. It is not
 * React's key, which never reaches a component.
 */
function BuiltInRow({ builtIn: { id, key }, off }: BuiltInRowProps) {
  const { text } = useI18n();
  return (
    <li className={ROW_CLASSES}>
      <BrowserToolIcon kind={key} />
      <ConnectorRowTitle kind={key} name={<ConnectorNameLink id={id} name={browserToolName(key, text)} />}>
        {off !== null && <span className="wrap-anywhere text-caption text-secondary">{off}</span>}
      </ConnectorRowTitle>
    </li>
  );
}

interface SavedRowProps {
  readonly client: ConnectorClient;
  readonly row: ConnectorRow;
  /** Null until it is known. */
  readonly whereOn: string | null;
  readonly onSignIn: () => void;
}

/**
 * Under the name stands where the connector is on, or a notice when its status is unavailable.
 * While the place is unknown, a no-break space holds the line open so the row does not grow later.
 * Signing in and reconnecting both call onSignIn, which opens the same dialog.
 */
function SavedRow({ client, row, whereOn, onSignIn }: SavedRowProps) {
  const { text } = useI18n();
  const { entry, signIn } = row;
  const name = connectorName(row, text);
  const needsSignIn = needsConnectorSignIn(row);
  const isExpired = signIn === "expired";
  // A failed attempt matters only while a sign-in is still wanted. If the id is still among the
  // failures but the connector is neither signed out nor expired, this is false and no error
  // shows. The hook stands first so that it runs in every render.
  const hasFailed = useFailedConnectorSignIns(client).has(entry.id) && (needsSignIn || isExpired);
  const problem = rowProblem(row, hasFailed);
  return (
    <li className={ROW_CLASSES}>
      <ConnectorAvatar client={client} definition={entry.definition} />
      <div className="flex min-w-0 flex-1 flex-col items-start gap-space-2">
        <ConnectorNameLink id={entry.id} name={name} />
        <span className="wrap-anywhere text-caption text-secondary">
          {row.statusUnavailable ? text("connectors.row.statusUnavailable") : (whereOn ?? "\u00a0")}
        </span>
        {problem && (
          <span className="flex gap-space-6 text-danger text-small">
            <span className="flex h-lh items-center">
              <Icon name="circle-alert" size={14} />
            </span>
            {text(problem, { name })}
          </span>
        )}
        {needsSignIn && (
          <span className="flex flex-wrap items-baseline gap-x-space-8 text-caption text-secondary">
            {!problem && text(connectorSignInRowKey(entry))}
            <BaseButton
              track={hasFailed ? "common.tryAgain" : "engines.signedOut.signIn"}
              haspopup="dialog"
              onClick={onSignIn}
              className={LINK_BUTTON_CLASSES}
            >
              {text(hasFailed ? "common.tryAgain" : "engines.signedOut.signIn")}
            </BaseButton>
          </span>
        )}
        {entry.definition.transport.type === "stdio" && <LocalConnectorNote />}
      </div>
      {isExpired && (
        <Button variant="ghost" size="sm" track="connectors.reconnect" onClick={onSignIn}>
          {text("connectors.reconnect")}
        </Button>
      )}
    </li>
  );
}

/** What keeps chats from using the connector. */
function rowProblem({ keys, missingAddress, signIn }: ConnectorRow, hasFailed: boolean): MessageKey | null {
  // The order sets which problem is named, as a row shows one at most. A false value marks a
  // missing key: with keys { a: true, b: false } the row reports the key even if the sign-in has
  // expired too. No keys at all is no problem.
  if (missingAddress || Object.values(keys).includes(false)) return "connectors.row.keyMissing";
  // Goes before expiry, so an expired connector whose new sign-in failed reports the failure.
  if (hasFailed) return "connectors.signIn.failed";
  return signIn === "expired" ? "connectors.row.signInExpired" : null;
}
