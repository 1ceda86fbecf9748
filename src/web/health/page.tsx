/*
 * Checks how the parts that Mivo depends on are doing, when the page opens and again on request,
 * and lists the answers. useHealth runs collectHealth and keeps the newest outcome, healthRows
 * turns the snapshot into sections, and Section draws each of them. While a new check runs, the
 * rows of the last one stay in place. A check that finds nothing leaves only the header with its
 * status line.
 */
import type { HealthSnapshot } from "@mivo/shared/report/health";
import { useEffect, useId, useRef, useState } from "react";
import { featureOff } from "../device/bridge";
import { useStableCallback } from "../hooks/stable-callback";
import { useI18n } from "../i18n/use-i18n";
import { SETTINGS_HASH } from "../router/hashes";
import { SkeletonLine, StatusBadge } from "../ui/badge";
import { Button } from "../ui/button";
import { Breadcrumbs, PageHeader } from "../ui/page-chrome";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { BelowTitleBar } from "../window/chrome";
import { collectHealth } from "./collect";
import { HEALTH_STATE_TONES, type HealthSection, healthRows } from "./rows";

interface Health {
  /** What the last check found. */
  readonly snapshot: HealthSnapshot | null;
  /** When its answer came; null before the first. */
  readonly checkedAt: Date | null;
  /**
   * True from the first render on, before the effect has started a check, so the page opens as
   * loading and not as failed.
   */
  readonly isChecking: boolean;
}

function useHealth(): Health & { readonly check: () => void } {
  const [health, setHealth] = useState<Health>({ snapshot: null, checkedAt: null, isChecking: true });
  // The number of the newest check. An answer counts only if its own number is still this one.
  const latest = useRef(0);
  const check = useStableCallback(async () => {
    latest.current += 1;
    const own = latest.current;
    // Keeps the last snapshot and time, so that the page doesn't go empty during a check.
    setHealth((last) => ({ ...last, isChecking: true }));
    const snapshot = await collectHealth();
    // If check 2 starts before check 1 has answered, the late answer finds 1 against 2 and is
    // dropped; check 2 alone ends the loading. A null snapshot is stored as well, so a failed
    // check clears what an earlier one found.
    if (own === latest.current) setHealth({ snapshot, checkedAt: new Date(), isChecking: false });
  });
  // This relies on check keeping its identity between renders. If it changed, every render would
  // start a new check, and each check renders again.
  useEffect(() => {
    void check();
    return () => {
      // Makes a check under way out of date, so its answer sets no state after the page is gone.
      // If React mounts the page twice in development, check 1 is overtaken here by 2, and the
      // second mount's check goes on as 3.
      latest.current += 1;
    };
  }, [check]);
  return { ...health, check };
}

/** How all that Mivo depends on is doing; nothing where nobody can tell. */
export const HealthPage = () => (featureOff("health") ? null : <HealthChecks />);

/**
 * A component of its own, so that its hooks, and with them the check, run only where the feature
 * is on.
 */
function HealthChecks() {
  const i18n = useI18n();
  const { text, formatTime } = i18n;
  const { snapshot, checkedAt, isChecking, check } = useHealth();
  // There are three cases: a snapshot gives all sections, a check with no snapshot yet gives just
  // the AI apps, and a failed check gives none.
  const sections = snapshot || isChecking ? healthRows(snapshot, i18n) : [];
  // A failed check has a time too, which is why the status line below asks for the snapshot as
  // well before it names the time.
  const time = checkedAt && formatTime(checkedAt);
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-measure flex-col gap-space-24 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <Breadcrumbs
          ancestors={[{ href: SETTINGS_HASH, track: "settings.title", label: text("settings.title") }]}
          current={text("health.title")}
        />
        <PageHeader
          title={text("health.title")}
          description={text("health.body")}
          actions={
            <Button
              variant="secondary"
              track="health.checkAgain"
              availableReadOnly
              disabled={isChecking}
              onClick={check}
            >
              {text("health.checkAgain")}
            </Button>
          }
        >
          <p role="status" className="min-h-lh text-secondary text-small">
            {!isChecking && (snapshot && time ? text("health.checkedAt", { time }) : text("health.failed"))}
          </p>
        </PageHeader>
        {sections.map((section) => (
          <Section
            key={section.title}
            section={section}
            isLoading={isChecking && section.title === "health.engines"}
          />
        ))}
      </div>
    </BelowTitleBar>
  );
}

interface SectionProps {
  readonly section: HealthSection;
  /**
   * Set for the AI apps alone, and only during a check; the other sections keep their earlier
   * details meanwhile.
   */
  readonly isLoading: boolean;
}

/**
 * A row without a tone falls back to that of its state. Names serve as keys, so they must differ
 * within a section.
 */
function Section({ section: { title, rows }, isLoading }: SectionProps) {
  const { text } = useI18n();
  const titleId = useId();
  const checking = text("health.checking");
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-space-8">
      <h2 id={titleId} className="font-semibold">
        {text(title)}
      </h2>
      <dl aria-busy={isLoading} className={`${LIST_CARD_CLASSES} overflow-hidden`}>
        {rows.map(({ name, detail, state, tone = HEALTH_STATE_TONES[state] }) => (
          <div
            key={name}
            className="flex min-h-row items-center gap-x-space-16 gap-y-space-2 px-space-14 py-space-8 phone:flex-wrap"
          >
            <dt className="w-illustration shrink-0 font-semibold phone:flex-1">{name}</dt>
            <dd className="wrap-anywhere min-w-0 flex-1 text-secondary text-small phone:order-last phone:basis-full">
              {isLoading ? <SkeletonLine label={checking} compact /> : detail}
            </dd>
            <dd className="shrink-0">
              <StatusBadge
                label={text(`health.state.${state}`)}
                tone={tone}
                pending={isLoading ? checking : undefined}
              />
            </dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
