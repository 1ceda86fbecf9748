/*
 * Draws one app's plan usage: a heading with the time of the last check, a button to ask again,
 * banners for a failed or outdated reading, and a row for each window of time. The state comes in
 * as a `UsageReading`; nothing here fetches, and the button just calls the `refresh` in it. While
 * a reading is under way, the last reported windows give the skeleton its rows. Once reported, the
 * windows are put in order by `withUsageWindows`, split into lists by `UsageWindows` and drawn by
 * `UsageWindowRow`.
 */
import { useId } from "react";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { SkeletonLine } from "../../ui/badge";
import { Banner } from "../../ui/banner";
import { Button } from "../../ui/button";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { DEFAULT_USAGE_WINDOWS, type UsageWindow, withUsageWindows } from "./reading";
import type { UsageReading } from "./use-reading";
import { remainingText, usageDateText } from "./words";

interface UsagePanelProps {
  readonly app: string;
  readonly reading: UsageReading;
  /** The app's plans have a limit for five hours and one for a week. */
  readonly hasPlan: boolean;
}

/** How much of the person's plan with an app is left, and when it comes back. */
export function UsagePanel({ app, reading, hasPlan }: UsagePanelProps) {
  const { text } = useI18n();
  const headingId = useId();
  // `known` matters only while `usage` is loading: it then supplies the old time and the rows of
  // the skeleton. In the other states `usage` alone decides what is shown.
  const { usage, known, refresh } = reading;
  const isLoading = usage.status === "loading";
  // The button stays mounted while loading, so that it can turn busy without losing focus. Without
  // a `refresh` it is disabled and not busy, for example while readiness is still being checked
  // and there is no reader. Signed out and unavailable have no button, and a report has one only
  // if `canRefresh` is set.
  const isRefreshable =
    isLoading || usage.status === "error" || (usage.status === "reported" && usage.canRefresh);
  // The status picks one of the branches below, but a report may be stale and partial at once and
  // still lists its windows. When loading with nothing known, an app with a plan gets the two
  // default rows, and others an empty list.
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-space-12">
      <div className="flex flex-wrap items-center justify-between gap-x-space-16 gap-y-space-8">
        <div className="flex min-w-0 flex-col gap-space-2">
          <h2 id={headingId} className="font-strong text-subheading">
            {text("engines.details.usage")}
          </h2>
          <CheckedLine app={app} reading={reading} />
        </div>
        {isRefreshable && (
          <Button
            variant="secondary"
            size="sm"
            track="engines.action.checkAgain"
            disabled={!refresh}
            busy={isLoading && refresh !== null}
            keepFocusWhileBusy
            onClick={() => refresh?.()}
          >
            {text("engines.action.checkAgain")}
          </Button>
        )}
      </div>
      {usage.status === "error" && (
        <Banner
          tone="error"
          icon="circle-alert"
          title={text("engines.details.loadFailed")}
          detail={text("engines.details.loadFailedBody", { app })}
        />
      )}
      {usage.status === "unavailable" && (
        <Banner
          tone="neutral"
          icon="info"
          title={text("engines.details.unavailable")}
          detail={text("engines.details.unavailableBody", { app })}
        />
      )}
      {usage.status === "signedOut" && (
        <p className="text-secondary text-small">{text("engines.details.signInForUsage")}</p>
      )}
      {usage.status === "reported" && usage.stale && (
        <Banner
          tone="neutral"
          icon="clock"
          title={text("engines.details.staleTitle")}
          detail={text("engines.details.staleBody")}
        />
      )}
      {isLoading && (
        <LoadingWindows app={app} windows={known?.windows ?? (hasPlan ? DEFAULT_USAGE_WINDOWS : [])} />
      )}
      {usage.status === "reported" && (
        <UsageWindows app={app} windows={withUsageWindows(usage.windows, hasPlan)} />
      )}
      {usage.status === "reported" && usage.partial && (
        <p className="text-secondary text-small">{text("engines.details.partial")}</p>
      )}
    </section>
  );
}

function CheckedLine({ app, reading: { usage, known } }: Pick<UsagePanelProps, "app" | "reading">) {
  const i18n = useI18n();
  const isLoading = usage.status === "loading";
  // A report brings its own time, and loading borrows that of the last report. Errors, signed out
  // and unavailable end up with null, so they show no line at all.
  const checkedAt = usage.status === "reported" ? usage.checkedAt : isLoading ? known?.checkedAt : null;
  // Loading without a known time passes this check and says that the app is being checked. A
  // report whose time is null shows nothing.
  if (!checkedAt && !isLoading) return null;
  return (
    <p className="text-caption text-secondary">
      {checkedAt ? usageDateText(i18n, "checked", checkedAt) : i18n.text("engines.details.checking", { app })}
    </p>
  );
}

/**
 * The `satisfies` clause makes a new window kind fail to compile until it has a label here.
 */
const LABELS = {
  fiveHour: "engines.details.fiveHour",
  weekly: "engines.details.weekly",
  otherWindow: "engines.details.otherWindow",
  modelLimit: "engines.details.modelLimit",
} as const satisfies Readonly<Record<UsageWindow["kind"], MessageKey>>;

/**
 * Used by the skeleton and the real list alike, so that rows keep their frame when the reading
 * arrives.
 */
const LIST_CLASSES = `${LIST_CARD_CLASSES} flex flex-col`;
const ROW_CLASSES = "flex flex-col gap-space-8 px-space-14 py-space-12";

function LoadingWindows({
  app,
  windows,
}: {
  readonly app: string;
  readonly windows: readonly UsageWindow[];
}) {
  const { text } = useI18n();
  const label = text("engines.details.checking", { app });
  // With no rows to imitate, a single line stands for the whole list.
  if (windows.length === 0) return <SkeletonLine label={label} />;
  return (
    <ul aria-busy className={LIST_CLASSES}>
      {windows.map(({ id, kind, model = "" }) => (
        <li key={id} className={ROW_CLASSES}>
          <span className="flex items-center justify-between gap-space-16">
            <span className="font-semibold">{text(LABELS[kind], { model })}</span>
            <SkeletonLine label={label} width="w-space-52" compact />
          </span>
          <SkeletonLine label={label} width="w-full" compact />
        </li>
      ))}
    </ul>
  );
}

interface UsageWindowsProps {
  readonly app: string;
  readonly windows: readonly UsageWindow[];
}

/** Limits that single models have stand apart, unless they only showed in a refusal. */
function UsageWindows({ app, windows }: UsageWindowsProps) {
  const isOfModel = ({ kind }: UsageWindow) => kind === "modelLimit";
  // A five-hour window and an observed model limit share one list without headings. If that model
  // limit was reported instead, the list is split in two, and then observed model limits move to
  // the second list as well.
  if (!windows.some((window) => isOfModel(window) && window.source !== "observed"))
    return <WindowList app={app} windows={windows} />;
  // Either filter may come out empty, for example when all windows are model limits; `WindowList`
  // then leaves out its heading too.
  return (
    <>
      <WindowList
        app={app}
        heading="engines.details.allModels"
        windows={windows.filter((window) => !isOfModel(window))}
      />
      <WindowList app={app} heading="engines.details.eachModel" windows={windows.filter(isOfModel)} />
    </>
  );
}

/**
 * `heading` is passed only when the windows are split into two lists.
 */
function WindowList({ app, heading, windows }: UsageWindowsProps & { readonly heading?: MessageKey }) {
  const { text } = useI18n();
  if (windows.length === 0) return null;
  return (
    <div className="flex flex-col gap-space-8">
      {heading && <h3 className="font-semibold text-secondary text-small">{text(heading)}</h3>}
      <ul className={LIST_CLASSES}>
        {windows.map((window) => (
          <UsageWindowRow key={window.id} app={app} window={window} />
        ))}
      </ul>
    </div>
  );
}

function UsageWindowRow({ app, window }: { readonly app: string; readonly window: UsageWindow }) {
  const i18n = useI18n();
  const { text } = i18n;
  const { kind, model = "", source, observedAt, remaining, resetsAt } = window;
  // Also names the progress bar for screen readers, as `left` gives its value in words. `model`
  // falls back to an empty string, because only model limits carry one.
  const label = text(LABELS[kind], { model });
  const left = remainingText(i18n, remaining);
  // Exactly zero, in step with `remainingText`: 0.004 is still "less than 1%" and null is unknown,
  // so neither turns red.
  const isUsedUp = remaining === 0;
  // Adds the note about the used-up limit only if a reported limit of the whole plan is at zero
  // and its reset is still ahead. A model limit doesn't count, as it concerns one model. The clock
  // is read on render, so the note stays past the reset until something renders the row again.
  const isBlocked =
    isUsedUp && kind !== "modelLimit" && source !== "observed" && resetsAt !== null && resetsAt > Date.now();
  // Without a known share there is a note in place of the bar, since an empty bar would look like
  // a used-up limit. The reset line is left out only if both the share and the reset are null, as
  // in the placeholder for a plan window. The bar runs from 0 to 100: 0.4 gives 40, and 0.004
  // gives 0.4, which is raised to 1.
  return (
    <li className={ROW_CLASSES}>
      <span className="flex flex-wrap items-baseline justify-between gap-x-space-16">
        <span className="wrap-anywhere min-w-0 font-semibold">{label}</span>
        <span
          className={`flex items-center gap-space-6 text-small tabular-nums ${isUsedUp ? "font-semibold text-danger" : "text-secondary"}`}
        >
          {isUsedUp && <span aria-hidden="true" className="size-dot rounded-full bg-danger" />}
          {left}
        </span>
      </span>
      {source === "observed" && (
        <span className="text-caption text-secondary">
          {[
            text("engines.details.observedLimit"),
            ...(observedAt ? [usageDateText(i18n, "observed", observedAt)] : []),
          ].join(" · ")}
        </span>
      )}
      {remaining === null ? (
        <span className="text-caption text-secondary">{text("engines.details.notShared", { app })}</span>
      ) : (
        <progress
          className="mivo-download-progress"
          aria-label={label}
          aria-valuetext={left}
          max={100}
          // As long as something is left, there is something to see.
          value={isUsedUp ? 0 : Math.max(1, remaining * 100)}
        />
      )}
      {(resetsAt !== null || remaining !== null) && (
        <span className="text-caption text-secondary">
          {resetsAt === null ? text("engines.details.resetUnknown") : usageDateText(i18n, "reset", resetsAt)}
          {isBlocked && ` · ${text("engines.details.exhaustedNext", { app })}`}
        </span>
      )}
    </li>
  );
}
