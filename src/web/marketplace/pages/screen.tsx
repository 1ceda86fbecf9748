/*
 * Decides what the marketplace route shows: nothing while the account loads, a prompt to sign in
 * without one, and otherwise the list or a listing's detail. `MarketplaceShell` owns what both
 * pages share, namely the client, the list and whether the marketplace has refused the account.
 * Either page reports a refusal through the same callback, which swaps the whole shell for the
 * prompt.
 */
import type { ExactVersion } from "@mivo/shared/marketplace/contract";
import { type ReactNode, useCallback, useState } from "react";
import { bridgeOf } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { SETTINGS_HASH } from "../../router/hashes";
import type { Route } from "../../router/parse-route";
import { navigate } from "../../router/router";
import { useAccount } from "../../stores/account";
import { EmptyState } from "../../ui/empty-state";
import { BelowTitleBar, CenteredBelowTitleBar } from "../../window/chrome";
import { createMarketplaceCaller } from "../caller";
import { MarketplaceBrowse } from "./browse";
import { MarketplaceDetail } from "./detail";
import { useListings } from "./listings";

type MarketplaceRoute = Extract<Route, { readonly name: "marketplace" | "marketplace-detail" }>;

interface MarketplaceScreensProps {
  readonly route: MarketplaceRoute;
  /** There is room for one column only. */
  readonly narrow: boolean;
}

/** What people publish for each other. Nothing of it outlives a change of account. */
export function MarketplaceScreens({ route, narrow }: MarketplaceScreensProps) {
  const { phase, account } = useAccount();
  // Deciding before the account is known would flash the prompt at someone who is signed in.
  if (phase === "loading") return null;
  if (!account) return <MarketplaceSignInPrompt />;
  // A changed key remounts the shell and so drops its client, list and refusal. JSON keeps the two
  // ids apart: ["a","bc"] and ["ab","c"] differ, though both join to "abc".
  const key = JSON.stringify([account.organization_id, account.user_id]);
  return <MarketplaceShell key={key} route={route} narrow={narrow} />;
}

function MarketplaceSignInPrompt() {
  const { text } = useI18n();
  return (
    <CenteredBelowTitleBar>
      <EmptyState
        pose="peeking"
        title={text("marketplace.signIn")}
        body={text("marketplace.signInBody")}
        action={{
          label: text("marketplace.signIn"),
          track: "marketplace.signIn",
          availableReadOnly: true,
          onClick: () => navigate(SETTINGS_HASH),
        }}
      />
    </CenteredBelowTitleBar>
  );
}

const createCaller = () =>
  createMarketplaceCaller({
    // The bridge is looked up at each call, and without one the answer is undefined.
    marketplace: async (payload) => bridgeOf()?.marketplace?.(payload),
  });

function MarketplaceShell({ route, narrow }: MarketplaceScreensProps) {
  // The function itself is passed, so React makes the client once and keeps it across renders.
  const [client] = useState(createCaller);
  const [isRefused, setIsRefused] = useState(false);
  const [opened, setOpened] = useState<ExactVersion | null>(null);
  // It has to stay the same function, because the request effect in `useListings` depends on it
  // and would otherwise abort and ask again on each render.
  const refuse = useCallback(() => setIsRefused(true), []);
  const listings = useListings(client, refuse);
  // Nothing sets this back, so the prompt stays until the shell is mounted anew.
  if (isRefused) return <MarketplaceSignInPrompt />;
  const detail = route.name === "marketplace-detail" ? route : null;
  // The list is hidden, not unmounted, while a detail is open, so coming back finds it as it was.
  // The detail is keyed by listing and version, so another one starts fresh, and `opened` is
  // passed on only when its version id matches the route.
  return (
    <>
      <div hidden={detail !== null}>
        <MarketplacePage>
          <MarketplaceBrowse listings={listings} visible={detail === null} onOpen={setOpened} />
        </MarketplacePage>
      </div>
      {detail && (
        <MarketplacePage key={`${detail.listingId} ${detail.versionId}`}>
          <MarketplaceDetail
            client={client}
            listingId={detail.listingId}
            versionId={detail.versionId}
            opened={opened?.version.version_id === detail.versionId ? opened : null}
            narrow={narrow}
            onUnauthorized={refuse}
            onKind={listings.showKind}
          />
        </MarketplacePage>
      )}
    </>
  );
}

function MarketplacePage({ children }: { readonly children: ReactNode }) {
  const { text } = useI18n();
  return (
    <BelowTitleBar>
      <div className="mx-auto flex min-h-full w-full max-w-dialog-wide shrink-0 flex-col gap-space-20 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        {children}
        <p className="sr-only">{text("marketplace.public")}</p>
      </div>
    </BelowTitleBar>
  );
}
