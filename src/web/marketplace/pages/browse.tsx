/*
 * Draws the page where marketplace listings are searched, filtered and opened. The listings object
 * holds the search, kind, phase and items; the page calls its functions and draws what it holds.
 * Items go down through groups to single cards, and a click comes back up with the item and its
 * link, so that focus can return to that link later. The link lives in a ref, so the component has
 * to stay mounted while visible is false.
 */
import type { ExactVersion } from "@mivo/shared/marketplace/contract";
import { withHiddenShown } from "@mivo/shared/values/hidden-characters";
import { memo, useEffect, useId, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { COWORKERS_HASH, marketplaceHash } from "../../router/hashes";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { EmptyState } from "../../ui/empty-state";
import { SearchField } from "../../ui/field";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { Select } from "../../ui/select";
import { ITEM_KINDS } from "./kind";
import type { KindFilter, Listings } from "./listings";

interface MarketplaceBrowseProps {
  readonly listings: Listings;
  /** False while the person reads one of the listings. */
  readonly visible: boolean;
  readonly onOpen: (item: ExactVersion) => void;
}

/**
 * The order here is the order of the options. The select's value is looked up in this table to get
 * a KindFilter, and one that is not found counts as "all".
 */
const FILTERS = [
  ["all", "marketplace.all"],
  ["skill", "marketplace.tasks"],
  ["coworker", "marketplace.coworkers"],
] as const satisfies readonly (readonly [KindFilter, string])[];

/**
 * The cards and the button for more depend on items and next_cursor, not on phase, so cards
 * already held stay in view during a load or below the failure banner. The empty state also needs
 * the ready phase, or it would show while a first read is still running.
 */
export function MarketplaceBrowse({ listings, visible, onOpen }: MarketplaceBrowseProps) {
  const { text } = useI18n();
  const { phase, items, next_cursor, search, isSearchValid, kind } = listings;
  // Joins the search field to its error: the field gets this id only while the search is invalid,
  // which is also the only time the element with that id exists.
  const limitId = useId();
  const opened = useRef<HTMLAnchorElement | null>(null);
  // The memoised grid, groups and cards compare onOpen by identity, so a fresh function at each
  // render would draw every card again with each letter typed.
  const open = useStableCallback((item: ExactVersion, link: HTMLAnchorElement) => {
    opened.current = link;
    onOpen(item);
  });
  // Going out of view leaves the ref alone; coming back moves focus to the link that was followed.
  useEffect(() => {
    if (!visible) return;
    focusElement(opened.current);
    // Emptied after use, so a later return that began without a card does not send focus to an old
    // link.
    opened.current = null;
  }, [visible]);

  return (
    <>
      {visible && (
        <Breadcrumbs
          ancestors={[{ href: COWORKERS_HASH, track: "coworkers.title", label: text("coworkers.title") }]}
          current={text("marketplace.title")}
        />
      )}
      <PageHeader title={text("marketplace.title")} />
      <search className="flex flex-wrap items-center gap-space-8">
        <SearchField
          label={text("marketplace.search")}
          value={search}
          onChange={listings.setSearch}
          errorId={isSearchValid ? undefined : limitId}
          clearOnEscape
        />
        <Select
          label={text("marketplace.show")}
          track="marketplace.show"
          reportValue
          availableReadOnly
          value={kind}
          onChange={(value) => listings.showKind(FILTERS.find(([filter]) => filter === value)?.[0] ?? "all")}
        >
          {FILTERS.map(([filter, label]) => (
            <option key={filter} value={filter}>
              {text(label)}
            </option>
          ))}
        </Select>
        {phase === "loading" && (
          <p role="status" className="flex items-center gap-space-8 text-secondary text-small">
            <Icon name="loader" size={14} className="animate-spin" />
            {text("marketplace.loading")}
          </p>
        )}
      </search>
      {!isSearchValid && (
        <div id={limitId}>
          <AlertLine>{text("marketplace.searchLimit")}</AlertLine>
        </div>
      )}
      {phase === "failed" && (
        <Banner
          tone="error"
          icon="triangle-alert"
          title={text("marketplace.unavailable")}
          detail={text("marketplace.unavailableBody")}
          action={{
            label: text("marketplace.retry"),
            track: "marketplace.retry",
            availableReadOnly: true,
            onClick: listings.retry,
          }}
        />
      )}
      {phase === "ready" && items.length === 0 && (
        <EmptyState
          tone="dashed"
          icon={<Icon name="search" />}
          title={text("marketplace.noMatches")}
          body={text("marketplace.noMatchesBody")}
          action={{
            label: text("marketplace.showAll"),
            track: "marketplace.showAll",
            variant: "secondary",
            availableReadOnly: true,
            onClick: listings.showAll,
          }}
        />
      )}
      {items.length > 0 && <MarketplaceGrid items={items} onOpen={open} />}
      {next_cursor !== null && (
        <div className="flex justify-center">
          <Button
            variant="secondary"
            track="marketplace.loadMore"
            availableReadOnly
            disabled={phase === "loading"}
            onClick={listings.loadMore}
          >
            {text("marketplace.loadMore")}
          </Button>
        </div>
      )}
    </>
  );
}

/** A multiple of every number of columns that there may be, so that no row of a group stays open. */
const GROUP_CARDS = 12;

interface MarketplaceGridProps {
  readonly items: readonly ExactVersion[];
  /**
   * The link goes along with the item because the page needs the element itself to focus it later.
   */
  readonly onOpen: (item: ExactVersion, link: HTMLAnchorElement) => void;
}

/** Cards in groups: one that is out of sight costs nothing, however many there are. */
const MarketplaceGrid = memo(function MarketplaceGrid({ items, onOpen }: MarketplaceGridProps) {
  // Start index of each group: 30 items give Math.ceil(30 / 12) = 3 groups at 0, 12 and 24, the
  // last with 6 cards. As the start is also the key, items added at the end leave earlier groups
  // in place.
  const starts = Array.from({ length: Math.ceil(items.length / GROUP_CARDS) }, (_, at) => at * GROUP_CARDS);
  return (
    <div className="flex flex-col gap-space-16">
      {starts.map((start) => (
        <MarketplaceCards key={start} items={items.slice(start, start + GROUP_CARDS)} onOpen={onOpen} />
      ))}
    </div>
  );
});

/**
 * The grid cuts a new array for each group whenever it renders, so memo's own comparison would
 * never find two equal. Items are compared by identity instead: when 20 grow to 32, the group at 0
 * is skipped, while the one at 12 goes from 8 to 12 cards and is drawn again.
 */
const MarketplaceCards = memo(
  function MarketplaceCards({ items, onOpen }: MarketplaceGridProps) {
    return (
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,var(--spacing-aside)),1fr))] gap-space-16 [contain-intrinsic-size:auto_1000px] [content-visibility:auto]">
        {items.map((item) => (
          <MarketplaceCard key={item.listing.listing_id} item={item} onOpen={onOpen} />
        ))}
      </ul>
    );
  },
  (before, now) =>
    before.onOpen === now.onOpen &&
    before.items.length === now.items.length &&
    before.items.every((item, at) => item === now.items[at]),
);

interface MarketplaceCardProps {
  readonly item: ExactVersion;
  readonly onOpen: (item: ExactVersion, link: HTMLAnchorElement) => void;
}

/**
 * The link's after element is stretched over the whole card, so a click anywhere on it follows the
 * link. The list item must stay relative for that, or the link would cover a larger area.
 */
const MarketplaceCard = memo(function MarketplaceCard({ item, onOpen }: MarketplaceCardProps) {
  const { text } = useI18n();
  // Both ids come from the version, so the address leads to exactly the version whose text is on
  // the card.
  const { listing_id, version_id, metadata } = item.version;
  const { icon, one } = ITEM_KINDS[metadata.kind];
  return (
    <li className="relative flex min-w-0 flex-col gap-space-10 rounded-lg border border-subtle bg-surface p-space-16 transition-colors duration-(--duration-fast) ease-out has-[a:focus-visible]:outline-(length:--spacing-space-2) has-[a:focus-visible]:outline-focus-ring has-[a:focus-visible]:-outline-offset-2 hover:border-control">
      <div className="flex items-center gap-space-12">
        <span className="flex size-control shrink-0 items-center justify-center rounded-md bg-accent-soft text-accent-text">
          <Icon name={icon} />
        </span>
        <div className="flex min-w-0 flex-col">
          <NavLink
            href={marketplaceHash(listing_id, version_id)}
            track="marketplace.view"
            onClick={({ currentTarget }) => onOpen(item, currentTarget)}
            className="wrap-anywhere font-semibold outline-none after:absolute after:inset-0"
          >
            {withHiddenShown(metadata.title)}
          </NavLink>
          <span className="text-caption text-secondary">{text(one)}</span>
        </div>
      </div>
      <p className="wrap-anywhere line-clamp-4 text-pretty text-secondary text-small">
        {withHiddenShown(metadata.description)}
      </p>
      <p className="wrap-anywhere mt-auto text-caption text-secondary">
        {text("marketplace.author", { author: withHiddenShown(metadata.author) })}
      </p>
    </li>
  );
});
