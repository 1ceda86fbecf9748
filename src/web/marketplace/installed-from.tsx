/*
 * Shows, for a record installed from the marketplace, a disclosure with its author, its notices
 * and a link to the exact listing version. The hook reads the source for the signed-in account and
 * hands it on only while both record and owner match, so the component has a single null to treat
 * as nothing to show.
 */
import type { MarketplaceSourceRecord } from "@mivo/shared/marketplace/install";
import { withHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { marketplaceHash } from "../router/hashes";
import { useAccount } from "../stores/account";
import { useRuntimeClient } from "../stores/current-runtime";
import { LINK_BUTTON_CLASSES } from "../ui/button";
import { Disclosure } from "../ui/disclosure";
import { NavLink } from "../ui/nav-link";
import { readMarketplaceSource } from "./source";

function useMarketplaceSource(recordId: string): MarketplaceSourceRecord | null {
  const tools = useRuntimeClient();
  const { account } = useAccount();
  // The id is kept beside the source, so an answer for record A is not shown once recordId is B.
  const [found, setFound] = useState<{ id: string; source: MarketplaceSourceRecord | null } | null>(null);
  // Taken out as plain ids, so a new account object with the same ids starts no second read.
  const { organization_id, user_id } = account ?? {};
  useEffect(() => {
    if (!tools || !organization_id || !user_id) return;
    const stop = new AbortController();
    void readMarketplaceSource(tools, recordId, { organization_id, user_id }, stop.signal).then((source) => {
      if (!stop.signal.aborted) setFound({ id: recordId, source });
    });
    return () => stop.abort();
  }, [tools, recordId, organization_id, user_id]);
  const source = found?.id === recordId ? found.source : null;
  // When the account changes but the record does not, the id above still matches; comparing the
  // owner hides the old source in that very render, before the new read answers.
  return source && source.user_id === user_id && source.organization_id === organization_id ? source : null;
}

/** Says of a coworker or task that was installed who made it. */
export function InstalledFromLine({ recordId }: { readonly recordId: string }) {
  const { text } = useI18n();
  const source = useMarketplaceSource(recordId);
  if (!source) return null;
  return (
    <Disclosure label={text("marketplace.source")} track="marketplace.source">
      <div className="wrap-anywhere flex flex-col items-start gap-space-8 text-small">
        <p className="text-pretty text-secondary">{text("marketplace.pinnedCopy")}</p>
        <p>{text("marketplace.author", { author: withHiddenShown(source.author) })}</p>
        {source.notices.map(({ path, author }) => (
          <p key={`${path} ${author}`}>{withHiddenShown(`${path} · ${author}`)}</p>
        ))}
        <NavLink
          href={marketplaceHash(source.listing_id, source.version_id)}
          track="marketplace.viewListing"
          className={LINK_BUTTON_CLASSES}
        >
          {text("marketplace.viewListing")}
        </NavLink>
      </div>
    </Disclosure>
  );
}
