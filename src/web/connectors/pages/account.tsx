/*
 * Works out what a connector still needs before chats can use it, and shows that in two places. A
 * row and the record of failed sign-ins become one AccountState, which both the banners and the
 * aside take, so the two agree. Banners carry what is urgent, the aside the standing facts and the
 * everyday buttons. No dialog is rendered here: clicks go up through onOpen or onSignOut, and busy
 * disables the buttons meanwhile.
 */
import type { ReactNode } from "react";
import { featureOff } from "../../device/bridge";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { Banner, type BannerAction } from "../../ui/banner";
import { Button } from "../../ui/button";
import { Disclosure, RawText } from "../../ui/disclosure";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { type ConnectorClient, useFailedConnectorSignIns } from "../client";
import { connectorSignInRowKey } from "../names";
import { type ConnectorRow, connectorKey, needsConnectorSignIn } from "../rows";
import { connectorPackageLabel } from "../setup";

/** What the connector needs of the person to be let in. */
export interface AccountState {
  /** Null where it has none. An address with a key in it can be missing too. */
  readonly key: "saved" | "missing" | null;
  readonly signIn: "signedIn" | "expired" | "needed" | null;
  /**
   * True only while signIn is "needed" or "expired"; a failure from before a successful sign-in
   * doesn't count.
   */
  readonly signInFailed: boolean;
}

/**
 * Kept free of hooks so that it can be tested with plain rows. For example, signIn "expired" with
 * a failed attempt gives signIn "expired" and signInFailed true, while "signed_in" with the same
 * failure gives "signedIn" and false.
 */
export function connectorAccountState(row: ConnectorRow, hasSignInFailed: boolean): AccountState {
  const key = connectorKey(row);
  // A missing address counts even where connectorKey gives null, so a connector without a key of
  // its own can still be "missing".
  const isKeyMissing = row.missingAddress || key?.isMissing;
  const signIns = { signed_in: "signedIn", expired: "expired" } as const;
  // Other states, such as "signed_out" and "pending", give null here; whether they matter is left
  // to needsConnectorSignIn.
  const known = row.signIn === "signed_in" || row.signIn === "expired" ? signIns[row.signIn] : null;
  // The need for a sign-in goes first. A signed-out row with a saved key needs none and falls
  // through to null, so nothing about signing in is shown.
  const signIn = needsConnectorSignIn(row) ? "needed" : known;
  const isWanted = signIn === "needed" || signIn === "expired";
  return {
    key: isKeyMissing ? "missing" : key && "saved",
    signIn,
    signInFailed: hasSignInFailed && isWanted,
  };
}

export const useAccountState = (client: ConnectorClient, row: ConnectorRow): AccountState =>
  connectorAccountState(row, useFailedConnectorSignIns(client).has(row.entry.id));

/**
 * The parent owns the dialogs; this only names the one to open.
 */
type Opener = (dialog: "signIn" | "key" | "remove") => void;

interface AccountBannersProps {
  readonly row: ConnectorRow;
  readonly name: string;
  readonly account: AccountState;
  readonly busy: boolean;
  readonly onOpen: Opener;
}

/** What keeps chats from using the connector. */
export function AccountBanners({ row, name, account, busy, onOpen }: AccountBannersProps) {
  const { text } = useI18n();
  // The refusal is itself the app's name that goes into the texts. Its absence is undefined, which
  // is what the banner tests for.
  const { policyRefusal: app } = row;
  // One message key serves as both the label and the tracking name, so the two can't drift apart.
  const action = (key: MessageKey, dialog: "signIn" | "key"): BannerAction => ({
    label: text(key),
    track: key,
    variant: "primary",
    disabled: busy,
    onClick: () => onOpen(dialog),
  });
  // The policy, key and sign-in banners are independent and can stand together. Within sign-in, a
  // failed attempt is tested before "expired", because an expired row can have both and should get
  // one banner.
  return (
    <>
      {app !== undefined && (
        <Banner
          tone="neutral"
          icon="info"
          title={text("connectors.detail.blockedTitle", { app, name })}
          detail={text("connectors.detail.blockedPolicy", { app, name })}
        />
      )}
      {account.key === "missing" && (
        <Banner
          tone="error"
          icon="key"
          title={text("connectors.detail.keyMissingTitle", { name })}
          detail={text(here("connectors.detail.keyMissingBody", "connectors.detail.keyMissingBodyWeb"))}
          action={action("connectors.detail.addKey", "key")}
        />
      )}
      {account.signInFailed ? (
        <Banner
          tone="error"
          icon="circle-alert"
          title={text("connectors.signIn.failed", { name })}
          detail={text("connectors.signIn.failedDetail")}
          action={action("common.tryAgain", "signIn")}
        />
      ) : (
        account.signIn === "expired" && (
          <Banner
            tone="error"
            icon="circle-alert"
            title={text("connectors.detail.signInExpiredTitle", { name })}
            detail={text("connectors.detail.signInExpiredBody", { name })}
            action={action("connectors.reconnect", "signIn")}
          />
        )
      )}
    </>
  );
}

/** The page may be away from the computer that the connector runs on. */
const here = (onThisComputer: MessageKey, onYourComputer: MessageKey): MessageKey =>
  featureOff("localHost") ? onYourComputer : onThisComputer;

interface ConnectorAsideProps {
  readonly row: ConnectorRow;
  readonly account: AccountState;
  readonly busy: boolean;
  readonly onOpen: Opener;
  readonly onSignOut: () => void;
}

/**
 * Takes the same account as the banners and leaves some actions to them: a missing key gets a line
 * without a button here, since its banner already has one to add the key.
 */
export function ConnectorAside({ row, account, busy, onOpen, onSignOut }: ConnectorAsideProps) {
  const { text } = useI18n();
  const { definition } = row.entry;
  const { transport, registry_package } = definition;
  // Testing this constant also narrows the transport's type, which is what lets the code below
  // read transport.url when it is false.
  const isLocal = transport.type === "stdio";
  return (
    <>
      <AsideLine icon={isLocal ? "monitor" : "globe"}>
        {text(
          isLocal
            ? here("connectors.detail.kindLocal", "connectors.detail.kindLocalWeb")
            : "connectors.detail.kindWeb",
        )}
      </AsideLine>
      {registry_package && <HiddenDetails value={connectorPackageLabel(registry_package, text)} />}
      {account.key && (
        <div className="flex flex-col items-start gap-space-8">
          <AsideLine icon="key">
            {text(
              account.key === "missing"
                ? "connectors.row.keyMissing"
                : here("connectors.detail.keySaved", "connectors.detail.keySavedWeb"),
            )}
          </AsideLine>
          {account.key === "saved" && (
            <AsideButton track="connectors.detail.replaceKey" disabled={busy} onClick={() => onOpen("key")} />
          )}
        </div>
      )}
      <SignInState row={row} account={account} busy={busy} onOpen={onOpen} onSignOut={onSignOut} />
      {!isLocal && <HiddenDetails value={hostOf(transport.url)} />}
      <AsideButton track="connectors.detail.remove" disabled={busy} onClick={() => onOpen("remove")} />
    </>
  );
}

const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).host : url);

/**
 * Covers each value of signIn, with a button only where no banner offers the same step.
 */
function SignInState({ row, account, busy, onOpen, onSignOut }: ConnectorAsideProps) {
  const { text } = useI18n();
  switch (account.signIn) {
    case "signedIn":
      return (
        <div className="flex flex-col items-start gap-space-8">
          <AsideLine icon="circle-check">
            {text(here("connectors.detail.signedIn", "connectors.detail.signedInWeb"))}
          </AsideLine>
          <AsideButton track="common.signOut" disabled={busy} onClick={onSignOut} />
        </div>
      );
    case "expired":
      // Only a line, because the banner for an expired sign-in has the button to reconnect or try
      // again.
      return <AsideLine icon="circle-alert">{text("connectors.row.signInExpired")}</AsideLine>;
    case "needed":
      // After a failed attempt the banner explains it and offers another try, so this stays empty
      // rather than asking twice.
      return account.signInFailed ? null : (
        <div className="flex flex-col items-start gap-space-8">
          <AsideLine icon="circle-alert">{text(connectorSignInRowKey(row.entry))}</AsideLine>
          <AsideButton track="engines.signedOut.signIn" disabled={busy} onClick={() => onOpen("signIn")} />
        </div>
      );
    case null:
      return null;
  }
}

interface AsideLineProps {
  readonly icon: IconName;
  readonly children: ReactNode;
}

/**
 * The icon's box is one line high, which keeps it level with the first line when the text wraps.
 */
const AsideLine = ({ icon, children }: AsideLineProps) => (
  <p className="flex gap-space-8">
    <span className="flex h-lh items-center text-secondary">
      <Icon name={icon} size={14} />
    </span>
    <span className="wrap-anywhere min-w-0">{children}</span>
  </p>
);

interface AsideButtonProps {
  /** What it says. */
  readonly track: MessageKey;
  readonly disabled: boolean;
  readonly onClick: () => void;
}

/**
 * The track is taken out because it is also the visible text; the rest goes to the button
 * untouched.
 */
function AsideButton({ track, ...button }: AsideButtonProps) {
  const { text } = useI18n();
  return (
    <Button variant="secondary" size="sm" track={track} {...button}>
      {text(track)}
    </Button>
  );
}

/**
 * Technical values stay folded away until asked for, and the label changes with the open state.
 */
function HiddenDetails({ value }: { readonly value: string }) {
  const { text } = useI18n();
  return (
    <Disclosure label={(isOpen) => text(isOpen ? "chat.ask.hideDetails" : "chat.ask.showDetails")}>
      <RawText text={value} />
    </Disclosure>
  );
}
