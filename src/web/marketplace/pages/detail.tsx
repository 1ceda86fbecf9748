/*
 * Reads one marketplace listing and draws its page: a header with install actions and tabs, or a
 * notice when the listing is withdrawn or cannot be read. The page component holds a phase and an
 * item; each read ends in one answer, which decides what is drawn. What the list already knew
 * fills the header before that answer comes. File contents are read apart from the listing, on
 * request, and the tabs are handed a callback through which a withdrawal met there changes the
 * phase of the whole page.
 */
import type { ExactVersion } from "@mivo/shared/marketplace/contract";
import type { ExportFile } from "@mivo/shared/marketplace/export";
import type { ItemKind, Metadata } from "@mivo/shared/marketplace/items";
import { withHiddenShown } from "@mivo/shared/values/hidden-characters";
import { Fragment, type ReactNode, type Ref, useEffect, useId, useRef, useState } from "react";
import { StrangersTextContext } from "../../chat/markdown/links";
import { MarkdownText, useMarkdownLabels } from "../../chat/markdown/text";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { MARKETPLACE_HASH } from "../../router/hashes";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { Disclosure } from "../../ui/disclosure";
import { EmptyState } from "../../ui/empty-state";
import { focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { TabList } from "../../ui/tabs";
import { useErrorToast } from "../../ui/toasts";
import type { MarketplaceCaller } from "../caller";
import { SourceText, useFileBytes } from "../file-text";
import { MarketplaceInstallActions } from "./install-actions";
import { ITEM_KINDS } from "./kind";
import { useMarketplacePreview } from "./preview";
import { MarketplaceReportDialog } from "./report";

interface MarketplaceDetailProps {
  readonly client: MarketplaceCaller;
  readonly listingId: string;
  /** Null for the newest. */
  readonly versionId: string | null;
  /** What the list knew already. */
  readonly opened: ExactVersion | null;
  readonly narrow: boolean;
  /**
   * The read effect depends on this function, so a new one aborts the running read and starts
   * another; pass one that keeps its identity.
   */
  readonly onUnauthorized: () => void;
  /** Has the list show one kind. */
  readonly onKind: (kind: ItemKind) => void;
}

type Phase = "loading" | "ready" | "withdrawn" | "failed";

/**
 * How one read ends. Of the failures, "unauthorized" alone is no Phase: it goes to the caller's
 * handler and leaves the page's state as it was.
 */
type Answer = ExactVersion | "unauthorized" | "withdrawn" | "failed";

/**
 * Brings two kinds of read to one shape. A named version is asked for directly; without one, the
 * detail reply is cut down to its listing and first version. Error replies come back as plain
 * strings, which the effect tells from an item by their type.
 */
async function readListing(
  { client, listingId, versionId }: Pick<MarketplaceDetailProps, "client" | "listingId" | "versionId">,
  signal: AbortSignal,
): Promise<Answer> {
  // These two errors are handled in their own way; each other one becomes "failed", which offers a
  // retry.
  const failure = (error: string) => (error === "unauthorized" || error === "withdrawn" ? error : "failed");
  if (versionId !== null) {
    const reply = await client.version(listingId, versionId, signal);
    return reply.ok ? reply.value : failure(reply.error);
  }
  const reply = await client.detail(listingId, {}, signal);
  if (!reply.ok) return failure(reply.error);
  const { listing, versions } = reply.value;
  // The first version in the reply stands for the newest, so this rests on the order of the reply.
  // With an empty list there is nothing to show or install, and the listing is treated as
  // withdrawn.
  return versions[0] ? { listing, version: versions[0] } : "withdrawn";
}

/** One listing: what it is, every file in it, and how to get a copy. */
export function MarketplaceDetail(props: MarketplaceDetailProps) {
  const { client, listingId, versionId, opened, narrow, onUnauthorized, onKind } = props;
  const { text } = useI18n();
  // The item is kept apart from the phase, so the header and breadcrumb stay in place when a read
  // fails or finds the listing withdrawn. If opened is null, there is no header until the first
  // good answer.
  const [state, setState] = useState<{ readonly phase: Phase; readonly item: ExactVersion | null }>({
    phase: "loading",
    item: opened,
  });
  // Serves only to change the read effect's dependencies: going from 0 to 1 has the same listing
  // read again.
  const [reload, setReload] = useState(0);
  // Held here and not in the tabs, so the report dialog stays open when a change of phase takes
  // the tabs away.
  const [isReporting, setIsReporting] = useState(false);
  // Null while there is no item, as the header is not drawn then. An effect hands it to
  // focusElement after the first render and after each change of phase, when the control that had
  // focus may be gone.
  const heading = useRef<HTMLHeadingElement>(null);
  const { phase, item } = state;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the person may ask once more.
  useEffect(() => {
    const stop = new AbortController();
    void readListing({ client, listingId, versionId }, stop.signal).then((answer) => {
      // An aborted read can still settle. Its answer belongs to an earlier listing, version or
      // attempt and must not overwrite newer state.
      if (stop.signal.aborted) return;
      if (answer === "unauthorized") onUnauthorized();
      else if (typeof answer === "string") setState((known) => ({ ...known, phase: answer }));
      else setState({ phase: "ready", item: answer });
    });
    // Runs on unmount and before each new read, so no more than one read at a time can still
    // change the state.
    return () => stop.abort();
  }, [client, listingId, versionId, reload, onUnauthorized]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each phase the page is another one.
  useEffect(() => focusElement(heading.current), [phase]);

  // Keeps the item, so the banner gives way to the loading line under an unchanged header. The
  // read does not depend on the phase, so setting that alone would ask for nothing; the counter
  // has to change too.
  const retry = () => {
    setState({ phase: "loading", item });
    setReload(reload + 1);
  };
  // One button for two places: beside the tabs when the item is ready, and by itself in each other
  // phase, so that a listing can be reported even when it could not be read. The dialog gets the
  // item's version id if there is an item, otherwise the id that was asked for, which may be null.
  const report = (
    <Button
      variant="secondary"
      size="sm"
      track="marketplace.reportItem"
      availableReadOnly
      onClick={() => setIsReporting(true)}
    >
      {text("marketplace.reportItem")}
    </Button>
  );
  // The install actions and the tabs are keyed by version id, so another version mounts them
  // afresh, with the overview tab chosen again.
  return (
    <>
      <MarketplaceBreadcrumb metadata={item?.version.metadata ?? null} onKind={onKind} />
      {item && (
        <MarketplaceDetailHeader metadata={item.version.metadata} heading={heading}>
          {phase === "ready" && (
            <MarketplaceInstallActions
              key={item.version.version_id}
              item={item}
              client={client}
              onUnauthorized={onUnauthorized}
            />
          )}
        </MarketplaceDetailHeader>
      )}
      {phase === "loading" && (
        <p role="status" className="text-secondary">
          {text("marketplace.loading")}
        </p>
      )}
      {phase === "withdrawn" && (
        <EmptyState
          tone="dashed"
          icon={<Icon name="archive" />}
          title={text("marketplace.withdrawn")}
          body={text("marketplace.withdrawnBody")}
        />
      )}
      {phase === "failed" && (
        <Banner
          tone="error"
          icon="triangle-alert"
          title={text("marketplace.unavailable")}
          action={{
            label: text("marketplace.retry"),
            track: "marketplace.retry",
            availableReadOnly: true,
            onClick: retry,
          }}
        />
      )}
      {phase === "ready" && item ? (
        <MarketplaceDetailTabs
          key={item.version.version_id}
          client={client}
          item={item}
          narrow={narrow}
          report={report}
          onUnauthorized={onUnauthorized}
          onWithdrawn={() => setState({ phase: "withdrawn", item })}
        />
      ) : (
        <div className="flex">{report}</div>
      )}
      {isReporting && (
        <MarketplaceReportDialog
          client={client}
          listingId={listingId}
          versionId={item?.version.version_id ?? versionId}
          onUnauthorized={onUnauthorized}
          onClose={() => setIsReporting(false)}
        />
      )}
    </>
  );
}

interface MarketplaceBreadcrumbProps {
  readonly metadata: Metadata | null;
  readonly onKind: (kind: ItemKind) => void;
}

/**
 * Without metadata there is only the link to the marketplace. Otherwise the kind comes between it
 * and the title: its crumb has the same address, and it is the click handler that has the list
 * show just that kind.
 */
function MarketplaceBreadcrumb({ metadata, onKind }: MarketplaceBreadcrumbProps) {
  const { text } = useI18n();
  // One key serves both as the message for the label and as the tracking name.
  const ancestor = (key: MessageKey) => ({ href: MARKETPLACE_HASH, track: key, label: text(key) });
  const home = ancestor("marketplace.title");
  if (!metadata) return <Breadcrumbs ancestors={[home]} />;
  const kind = {
    ...ancestor(ITEM_KINDS[metadata.kind].many),
    onClick: () => onKind(metadata.kind),
  };
  return <Breadcrumbs ancestors={[home, kind]} current={withHiddenShown(metadata.title)} />;
}

interface MarketplaceDetailHeaderProps {
  readonly metadata: Metadata;
  /**
   * Passed on to PageHeader, so that the page can move focus to the title.
   */
  readonly heading: Ref<HTMLHeadingElement>;
  readonly children: ReactNode;
}

function MarketplaceDetailHeader({ metadata, heading, children }: MarketplaceDetailHeaderProps) {
  const { text } = useI18n();
  const { icon, one } = ITEM_KINDS[metadata.kind];
  // The author and version label come from the listing, so their hidden characters are made
  // visible before they go into the sentence. The kind is one of the app's own messages and needs
  // no such step.
  const meta = {
    kind: text(one),
    author: withHiddenShown(metadata.author),
    version: withHiddenShown(metadata.version_label),
  };
  return (
    <PageHeader
      title={withHiddenShown(metadata.title)}
      icon={icon}
      meta={text("marketplace.meta", meta)}
      heading={heading}
    >
      <p className="wrap-anywhere max-w-measure-narrow whitespace-pre-line text-pretty text-secondary">
        {withHiddenShown(metadata.description)}
      </p>
      {children}
    </PageHeader>
  );
}

interface MarketplaceDetailTabsProps {
  readonly client: MarketplaceCaller;
  readonly item: ExactVersion;
  readonly narrow: boolean;
  /** The button for it. */
  readonly report: ReactNode;
  readonly onUnauthorized: () => void;
  /**
   * The page answers by entering the withdrawn phase, which unmounts these tabs.
   */
  readonly onWithdrawn: () => void;
}

/**
 * The preview is held here and not in the files tab, which is unmounted whenever the overview is
 * chosen. Its state therefore outlives a switch between tabs.
 */
function MarketplaceDetailTabs(props: MarketplaceDetailTabsProps) {
  const { client, item, narrow, report, onUnauthorized, onWithdrawn } = props;
  const { text, formatNumber } = useI18n();
  const { version } = item;
  // The manifest's list of files leaves out the manifest, so one is added for the count: 3 listed
  // files are shown as 4, both on the tab and among the details.
  const { metadata, manifest } = version;
  const [tab, setTab] = useState<"overview" | "files">("overview");
  // One panel serves both tabs and changes its content, so a single id is enough for the tab list
  // to point to.
  const panel = useId();
  const preview = useMarketplacePreview({ client, version, onUnauthorized, onWithdrawn });
  // A failed preview is told here alone: the files tab has no view for it and keeps showing its
  // list. The retry runs the same load as the button in that tab.
  useErrorToast(
    preview.phase === "failed",
    { key: "marketplace.previewFailedTitle" },
    { detail: { key: "marketplace.previewFailed" }, retry: () => void preview.load() },
  );
  // With the manifest itself.
  const count = formatNumber(manifest.files.length + 1);
  return (
    <div className="flex flex-col gap-space-20">
      <TabList
        label={withHiddenShown(metadata.title)}
        tabs={[
          { id: "overview", label: text("marketplace.overview"), track: "marketplace.overview" },
          { id: "files", label: text("marketplace.filesTab", { count }), track: "marketplace.filesTab" },
        ]}
        selected={tab}
        controls={panel}
        onSelect={setTab}
      />
      <div className={`flex gap-space-28 ${narrow ? "flex-col" : ""}`}>
        <div id={panel} role="tabpanel" className="flex min-w-0 flex-1 flex-col gap-space-28">
          {tab === "overview" ? (
            <>
              <MarketplaceHowItWorks metadata={metadata} />
              <MarketplaceSkillList skills={metadata.skills} />
            </>
          ) : (
            <MarketplaceFilesTab item={item} preview={preview} />
          )}
        </div>
        <MarketplaceDetailAside metadata={metadata} count={count} narrow={narrow}>
          {report}
        </MarketplaceDetailAside>
      </div>
    </div>
  );
}

/**
 * The order here is the order on the page. Keeping the field names literal lets metadata[field] be
 * typed as text, and satisfies checks them against Metadata and the labels against the message
 * keys.
 */
const STEPS = [
  { field: "inputs", label: "marketplace.youBring", icon: "inbox" },
  { field: "requirements", label: "marketplace.itUses", icon: "cpu" },
  { field: "outputs", label: "marketplace.youGet", icon: "file" },
] as const satisfies readonly { field: keyof Metadata; label: MessageKey; icon: IconName }[];

function MarketplaceHowItWorks({ metadata }: { readonly metadata: Metadata }) {
  const { text } = useI18n();
  const labels = useMarkdownLabels();
  // Blank steps are dropped before they are numbered, so arrows stand only between steps that are
  // shown. With inputs blank, requirements gets index 0 and no arrow, and outputs gets index 1 and
  // one arrow. A field of nothing but spaces counts as blank.
  const steps = STEPS.filter(({ field }) => metadata[field].trim() !== "");
  return (
    <section className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("marketplace.howItWorks")}</h2>
      <StrangersTextContext value={true}>
        {steps.map(({ field, label, icon }, index) => (
          <Fragment key={field}>
            {index > 0 && <Icon name="chevron-down" className="self-center text-secondary" />}
            <div className="flex min-w-0 flex-col gap-space-8 rounded-lg border border-subtle bg-surface p-space-14">
              <h3 className="flex items-center gap-space-8 font-semibold text-small">
                <Icon name={icon} className="text-accent-text" />
                {text(label)}
              </h3>
              <div className="text-secondary text-small">
                <MarkdownText text={withHiddenShown(metadata[field])} labels={labels} />
              </div>
            </div>
          </Fragment>
        ))}
      </StrangersTextContext>
      <p className="text-pretty text-secondary text-small">{text("marketplace.howItWorksNote")}</p>
    </section>
  );
}

/**
 * A listing without skills gets no section at all, instead of a heading over an empty list. Each
 * skill's text is also its key, so the texts have to differ from one another.
 */
function MarketplaceSkillList({ skills }: Pick<Metadata, "skills">) {
  const { text } = useI18n();
  if (skills.length === 0) return null;
  return (
    <section className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("marketplace.tasks")}</h2>
      <ul className={LIST_CARD_CLASSES}>
        {skills.map((skill) => (
          <li key={skill} className="wrap-anywhere flex gap-space-10 px-space-14 py-space-10 text-small">
            <span className="flex h-lh items-center text-secondary">
              <Icon name="sparkles" size={14} />
            </span>
            {withHiddenShown(skill)}
          </li>
        ))}
      </ul>
    </section>
  );
}

interface MarketplaceFilesTabProps {
  readonly item: ExactVersion;
  readonly preview: ReturnType<typeof useMarketplacePreview>;
}

/**
 * Names and sizes come from the manifest, which arrives with the listing, so they are there before
 * anything is loaded. The manifest is not among its own files and gets a fixed row without a size.
 * Contents are asked for when the button calls load, and are drawn below whenever files is set,
 * whatever the phase.
 */
function MarketplaceFilesTab({ item, preview }: MarketplaceFilesTabProps) {
  const { text } = useI18n();
  const bytes = useFileBytes();
  const { manifest, metadata } = item.version;
  const isLoading = preview.phase === "loading";
  return (
    <>
      <section className="flex flex-col gap-space-12">
        <h2 className="font-strong text-subheading">{text("marketplace.filesHeading")}</h2>
        <ul className={`${LIST_CARD_CLASSES} text-small`}>
          <li className="px-space-14 py-space-10">manifest.json</li>
          {manifest.files.map((file) => (
            <li
              key={file.path}
              className="flex items-baseline justify-between gap-space-12 px-space-14 py-space-10"
            >
              <span className="wrap-anywhere min-w-0">{withHiddenShown(file.path)}</span>
              <span className="shrink-0 text-caption text-secondary">{bytes(file.bytes)}</span>
            </li>
          ))}
        </ul>
        {metadata.notices.map(({ path, author }) => (
          <p key={`${path} ${author}`} className="wrap-anywhere text-secondary text-small">
            {withHiddenShown(`${path} · ${author}`)}
          </p>
        ))}
        <p className="text-pretty text-secondary text-small">{text("marketplace.filesHint")}</p>
        <div className="flex flex-wrap items-center gap-space-12">
          <Button
            variant="secondary"
            track="marketplace.viewFiles"
            busy={isLoading}
            onClick={() => void preview.load()}
          >
            {text("marketplace.viewFiles")}
          </Button>
          {isLoading && (
            <p role="status" className="text-secondary text-small">
              {text("marketplace.loading")}
            </p>
          )}
        </div>
      </section>
      {preview.files && <MarketplaceFileList files={preview.files} />}
    </>
  );
}

function MarketplaceFileList({ files }: { readonly files: readonly ExportFile[] }) {
  const { text } = useI18n();
  return (
    <section className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("marketplace.files")}</h2>
      {files.map((file) => (
        <MarketplaceFilePreview key={file.path} file={file} />
      ))}
      <p className="text-pretty text-secondary text-small">{text("marketplace.notices")}</p>
    </section>
  );
}

/**
 * A null text means there is nothing to show as text, and a message takes its place. The check is
 * for null alone, so an empty file whose text is "" still goes to SourceText.
 */
function MarketplaceFilePreview({ file }: { readonly file: ExportFile }) {
  const { text } = useI18n();
  const bytes = useFileBytes();
  return (
    <Disclosure
      track="marketplace.sourcePreview"
      label={
        <span className="wrap-anywhere min-w-0">
          {[text("marketplace.sourcePreview"), withHiddenShown(file.path), bytes(file.bytes)].join(" · ")}
        </span>
      }
    >
      {file.text === null ? (
        <p className="text-secondary text-small">{text("marketplace.binaryPreview")}</p>
      ) : (
        <SourceText text={file.text} />
      )}
    </Disclosure>
  );
}

interface MarketplaceDetailAsideProps {
  readonly metadata: Metadata;
  /** How many files there are, as it is shown. */
  readonly count: string;
  /**
   * Takes away the fixed width, because the tabs then stack this part below the panel instead of
   * beside it.
   */
  readonly narrow: boolean;
  readonly children: ReactNode;
}

function MarketplaceDetailAside({ metadata, count, narrow, children }: MarketplaceDetailAsideProps) {
  const { text } = useI18n();
  // Each message key is also the React key of its row, so a label can be used only once. With as
  // const the keys stay literal types and do not widen to string when they are passed to text.
  const rows = [
    ["marketplace.detailType", text(ITEM_KINDS[metadata.kind].one)],
    ["marketplace.publisher", withHiddenShown(metadata.author)],
    ["marketplace.version", withHiddenShown(metadata.version_label)],
    ["marketplace.detailFiles", count],
  ] as const;
  return (
    <aside className={`flex shrink-0 flex-col items-start gap-space-16 ${narrow ? "" : "w-aside"}`}>
      <h2 className="font-strong text-subheading">{text("marketplace.details")}</h2>
      <dl className="grid w-full grid-cols-[auto_1fr] gap-x-space-16 gap-y-space-8 text-small">
        {rows.map(([label, value]) => (
          <Fragment key={label}>
            <dt className="text-secondary">{text(label)}</dt>
            <dd className="wrap-anywhere min-w-0">{value}</dd>
          </Fragment>
        ))}
      </dl>
      {children}
    </aside>
  );
}
