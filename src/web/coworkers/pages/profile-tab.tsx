/*
 * Shows what a coworker was told, as cards, together with its limits and the line on where it was
 * installed from. The record supplies `instructions`, `useFileText` reads the instructions file,
 * and `ProfileSections` merges both into one list of `Section` values that `SectionCard` draws.
 * The preview of what was learned stands beside this column, or within it when `narrow` is set.
 */
import type { Coworker } from "@mivo/shared/records/coworker";
import { MarkdownText, useMarkdownLabels } from "../../chat/markdown/text";
import { useI18n } from "../../i18n/use-i18n";
import { CoworkerLimitsSection } from "../../limits/sections";
import { InstalledFromLine } from "../../marketplace/installed-from";
import { coworkerRoute } from "../../router/hashes";
import { Banner } from "../../ui/banner";
import { EmptyState } from "../../ui/empty-state";
import { Icon } from "../../ui/icon";
import { AskToChangeButton } from "../ask-to-change";
import { instructionsFile, useFileText } from "../file-text";
import { useHelperRuns } from "../helper-runs";
import { LearnedPreview } from "../learned-views";
import { parseLevelTwoSections, type Section } from "../level-two-sections";
import type { ProfileProps } from "./profile";

/** What the coworker was told to do and not to do, wherever it works. */
export function ProfileTab({ coworker: { id, value }, narrow }: ProfileProps) {
  const { text } = useI18n();
  // Placed in exactly one spot: inside `about` when narrow, otherwise as the second column.
  // `placement` has to agree with that spot, so both follow `narrow`.
  const learned = (
    <LearnedPreview
      file={instructionsFile(id)}
      href={coworkerRoute(id, "learned")}
      placement={narrow ? "inline" : "aside"}
    />
  );
  const about = (
    <>
      <div className="flex flex-wrap items-center justify-between gap-space-12">
        <p className="text-secondary">{text("profile.layer.everywhereNote")}</p>
        <AskToChangeButton coworkerId={id} />
      </div>
      <ProfileSections coworkerId={id} coworker={value} />
      {narrow && learned}
      <CoworkerLimitsSection name={value.name} coworkerId={id} />
      <InstalledFromLine recordId={id} />
    </>
  );
  if (narrow) return about;
  return (
    <div className="flex gap-space-28">
      <div className="flex min-w-0 flex-1 flex-col gap-space-28">{about}</div>
      {learned}
    </div>
  );
}

interface ProfileSectionsProps {
  readonly coworkerId: string;
  readonly coworker: Pick<Coworker, "name" | "instructions">;
}

function ProfileSections({ coworkerId, coworker: { name, instructions = "" } }: ProfileSectionsProps) {
  const { text } = useI18n();
  // The result is told apart in three ways below: `failed` shows a banner whose button calls
  // `file.retry`, `undefined` shows nothing, and anything else, null included, goes on to become
  // cards.
  const file = useFileText(instructionsFile(coworkerId), useHelperRuns().finished);
  if (file.failed) {
    const title = text("profile.readFailed.title");
    return (
      <Banner
        tone="error"
        icon="triangle-alert"
        title={title}
        detail={text("profile.readFailed.body")}
        report={{ title, code: "profile.readFailed.title", key: "profile.readFailed.title" }}
        action={{ label: text("common.tryAgain"), track: "common.tryAgain", onClick: file.retry }}
      />
    );
  }
  if (file.text === undefined) return null;
  // Null counts as an empty text, so the `instructions` of the record still get their card, and
  // the empty state appears only if they are blank too.
  const written = file.text ?? "";
  const parts = parseLevelTwoSections(written);
  // What the coworker was set up with has no heading, nor has a file that somebody wrote in one piece.
  const plain = [instructions, ...(parts.length === 0 ? [written] : [])].filter((text) => text.trim() !== "");
  // Texts without a heading come first. With the instructions "Be brief" and a file that parses
  // into two sections, `plain` holds one text and three cards result; if the file parses into
  // none, its whole text becomes the second of two cards.
  const sections = [...plain.map((body): Section => ({ heading: "", body })), ...parts];
  if (sections.length === 0)
    return (
      <EmptyState
        tone="dashed"
        icon={<Icon name="user" />}
        title={text("profile.empty.title", { agent: name })}
      />
    );
  return (
    <div className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,var(--spacing-aside)),1fr))] gap-space-16">
      {sections.map((section, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two sections may have the same heading.
        <SectionCard key={index} section={section} />
      ))}
    </div>
  );
}

/**
 * An empty heading or body is left out instead of drawn as an empty element, which lets the texts
 * from `plain` share this card with parsed sections.
 */
function SectionCard({ section: { heading, body } }: { readonly section: Section }) {
  const labels = useMarkdownLabels();
  return (
    <section className="flex min-w-0 flex-col gap-space-8 rounded-lg border border-subtle bg-surface p-space-16">
      {heading && <h2 className="wrap-anywhere font-strong text-subheading">{heading}</h2>}
      {body && <MarkdownText text={body} labels={labels} />}
    </section>
  );
}
