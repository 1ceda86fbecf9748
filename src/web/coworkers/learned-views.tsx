/*
 * Shows what a coworker has learned, as a short preview and as a full list with a filter. Both
 * pass the path of its AGENTS.md to useLearnedItems, which returns the rows newest first, and both
 * word the origin of a row through sourceText. The preview shows that origin as plain text, the
 * list with a link to the chat. When reading fails, the preview stays away while the list offers
 * another try.
 */
import { LEARNED_KINDS, type LearnedKind } from "@mivo/shared/coworkers/learned";
import { useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { chatHash } from "../router/hashes";
import { StatusBadge } from "../ui/badge";
import { Banner } from "../ui/banner";
import { EmptyState } from "../ui/empty-state";
import { NavLink } from "../ui/nav-link";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SegmentedControl } from "../ui/segmented";
import { type LearnedItem, useLearnedItems } from "./learning";

/**
 * The rows come newest first, so the first three are the latest.
 */
const LEARNED_PREVIEW_COUNT = 3;

/**
 * The const assertion keeps the literal type of the key, so the compiler can check it against the
 * known messages.
 */
const learnedKindKey = (kind: LearnedKind) => `profile.learned.${kind}` as const;

/** Stands where the title of the chat belongs, and in no title. */
const CHAT_PLACE = "\uE000";

/**
 * The two kinds of missing chat differ: null is the run of a schedule, undefined a chat that is
 * gone. The strict comparisons keep them apart, and title counts only when there is a chat.
 */
function sourceText({ text }: I18n, { chat }: LearnedItem, when: string, title = chat?.title ?? ""): string {
  if (chat === null) return text("profile.learned.fromScheduledRun", { when });
  if (chat === undefined) return text("profile.learned.fromGoneChat", { when });
  return text("profile.learned.fromChat", { when, chat: title });
}

/** Where the coworker learned it, with a link to the chat. */
export function learnedSourceLine(i18n: I18n, item: LearnedItem, when: string) {
  // The translated sentence decides where the title goes, so it is built with the marker and cut
  // there. A message "In {chat}, {when}" would give "In " before the link and the comma with the
  // time after it.
  const [before, after] = sourceText(i18n, item, when, CHAT_PLACE).split(CHAT_PLACE);
  // Without the marker in the sentence, split returns one piece and after is undefined. A title at
  // the very end gives an empty string instead, which still gets its link.
  if (!item.chat || after === undefined) return sourceText(i18n, item, when);
  return (
    <>
      {before}
      <NavLink href={chatHash(item.chat.id)} track="shell.open.chat" className="rounded-sm underline">
        {item.chat.title}
      </NavLink>
      {after}
    </>
  );
}

interface LearnedPreviewProps {
  /** The coworker's AGENTS.md. */
  readonly file: string;
  /** Leads to all that it has learned. */
  readonly href: string;
  /**
   * Only "aside" sets a width, and keeps the section from shrinking.
   */
  readonly placement: "aside" | "inline";
}

/** What the coworker learned last. */
export function LearnedPreview({ file, href, placement }: LearnedPreviewProps) {
  const i18n = useI18n();
  const { text, formatWhen } = i18n;
  // Rows are missing both while the file is read and after a failure; the default treats either
  // like an empty list, and nothing is shown.
  const { rows = [] } = useLearnedItems(file);
  if (rows.length === 0) return null;
  const now = new Date();
  return (
    <section
      aria-label={text("profile.learned.title")}
      className={`flex flex-col gap-space-12 ${placement === "aside" ? "w-aside shrink-0" : ""}`}
    >
      <div className="flex items-baseline justify-between gap-space-12">
        <h2 className="font-strong text-subheading">{text("profile.learned.title")}</h2>
        <NavLink
          href={href}
          track="profile.learned.seeAll"
          className="shrink-0 rounded-sm text-secondary text-small hover:underline"
        >
          {text("profile.learned.seeAll")}
        </NavLink>
      </div>
      <ul className={LIST_CARD_CLASSES}>
        {rows.slice(0, LEARNED_PREVIEW_COUNT).map((item, index) => {
          // Kept as a string because it also serves as the tooltip, which shows the whole line
          // where the visible one is cut off.
          const source = sourceText(i18n, item, formatWhen(item.at, now));
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: two changes may say the same.
            <li key={index} className="flex flex-col gap-space-4 px-space-14 py-space-12">
              <span className="text-caption text-secondary">{text(learnedKindKey(item.kind))}</span>
              <span className="wrap-anywhere text-small">{item.text}</span>
              <span title={source} className="truncate text-caption text-secondary">
                {source}
              </span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}

const FILTERS = ["all", ...LEARNED_KINDS] as const;
type Filter = (typeof FILTERS)[number];
/**
 * The satisfies check makes a kind added to LEARNED_KINDS without a label here a type error.
 */
const FILTER_LABELS = {
  all: "profile.learned.filter.all",
  habit: "profile.learned.filter.habits",
  standard: "profile.learned.filter.standards",
  task: "profile.learned.filter.tasks",
} as const satisfies Readonly<Record<Filter, MessageKey>>;

/** All that the coworker has learned from its work. */
export function LearnedList({ file }: { readonly file: string }) {
  const { text } = useI18n();
  const { rows, failed, retry } = useLearnedItems(file);
  const [filter, setFilter] = useState<Filter>("all");
  // Has to come before the check for missing rows: they are missing after a failure too, and the
  // banner with its retry would never show.
  if (failed) {
    const title = text("profile.learned.loadFailed.title");
    return (
      <Banner
        tone="error"
        icon="triangle-alert"
        title={title}
        detail={text("profile.learned.loadFailed.body")}
        report={{ title, code: "profile.learned.loadFailed.title", key: "profile.learned.loadFailed.title" }}
        action={{ label: text("common.tryAgain"), track: "common.tryAgain", onClick: retry }}
      />
    );
  }
  if (!rows) return null;
  // Nothing learned at all replaces the whole view. When only the chosen filter matches nothing,
  // the control stays so that the person can choose another.
  if (rows.length === 0) return <EmptyState pose="peeking" title={text("profile.learned.empty")} />;
  const shown = rows.filter(({ kind }) => filter === "all" || kind === filter);
  return (
    <div className="flex flex-col items-start gap-space-16">
      <SegmentedControl
        label={text("profile.learned.filter.label")}
        options={FILTERS.map((value) => ({ value, label: text(FILTER_LABELS[value]) }))}
        value={filter}
        onChange={setFilter}
        track="profile.learned.filter.label"
      />
      {shown.length === 0 ? (
        <p role="status" className="text-secondary">
          {text("profile.learned.filter.empty")}
        </p>
      ) : (
        <ul aria-label={text("profile.tabs.learned")} className={`${LIST_CARD_CLASSES} w-full`}>
          {shown.map((item, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two changes may say the same.
            <LearnedRow key={index} item={item} />
          ))}
        </ul>
      )}
    </div>
  );
}

function LearnedRow({ item }: { readonly item: LearnedItem }) {
  const i18n = useI18n();
  return (
    <li className="flex items-center gap-space-12 px-space-14 py-space-12 phone:flex-col phone:items-start phone:gap-space-8">
      <div className="flex min-w-0 flex-1 flex-col gap-space-4">
        <span className="wrap-anywhere font-semibold">{item.text}</span>
        <span className="wrap-anywhere text-caption text-secondary">
          {learnedSourceLine(i18n, item, i18n.formatWhen(item.at, new Date()))}
        </span>
      </div>
      <StatusBadge label={i18n.text(learnedKindKey(item.kind))} tone="neutral" dot={false} />
    </li>
  );
}
