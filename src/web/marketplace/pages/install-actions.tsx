/*
 * Offers the control that adds one marketplace version and reports how the attempt is going.
 * `useMarketplaceInstall` does the work; the state of its outcome decides which control is shown,
 * whether an error toast is raised and which line `InstallStatus` draws. A task goes to a coworker
 * picked from a menu, while another kind of item gets a plain button. The runtime's state gates
 * both controls, so an outdated or unconfirmed runtime cannot start an install from here.
 */
import type { ExactVersion } from "@mivo/shared/marketplace/contract";
import type { ReactNode } from "react";
import { refreshHarnesses } from "../../engines/apps/harness-refresher";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { coworkerRoute, MARKETPLACE_HASH, SETTINGS_HASH, trainedTaskHash } from "../../router/hashes";
import { useCurrentAppApi, useOutdatedRuntime } from "../../stores/connection";
import { useHarnesses } from "../../stores/harnesses";
import { rereadRecordTables } from "../../stores/record-tables";
import { useCoworkers } from "../../stores/records";
import { Banner } from "../../ui/banner";
import { Button, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { DropdownMenu } from "../../ui/menu";
import { NavLink } from "../../ui/nav-link";
import { initialOf } from "../../ui/page-classes";
import { type ToastText, useErrorToast } from "../../ui/toasts";
import type { MarketplaceCaller } from "../caller";
import type { MarketplaceInstallOutcome } from "../install";
import { useMarketplaceInstall } from "../use-install";

interface MarketplaceInstallActionsProps {
  readonly item: ExactVersion;
  readonly client: MarketplaceCaller;
  readonly onUnauthorized: () => void;
}

/**
 * Taken from the outcome type, so a state renamed there breaks the tables below at compile time.
 */
type State = MarketplaceInstallOutcome["state"];

/** After these there is nothing more to do here. */
const ENDED: ReadonlySet<State | undefined> = new Set<State>([
  "committed",
  "already",
  "repair",
  "withdrawn",
  "too_large",
]);

interface Problem {
  readonly title: ToastText;
  readonly detail?: ToastText;
}

/**
 * Only these states hand a problem to the error toast. For the others the lookup gives undefined,
 * and the status line has to say what happened.
 */
const PROBLEMS: { readonly [Name in State]?: Problem } = {
  failed: { title: { key: "marketplace.failed" } },
  too_large: { title: { key: "marketplace.addFailedTitle" }, detail: { key: "marketplace.installTooLarge" } },
  conflict: { title: { key: "marketplace.addFailedTitle" }, detail: { key: "marketplace.conflict" } },
};

const UNCHECKED = {
  title: { key: "marketplace.compatibilityFailedTitle" },
  detail: { key: "marketplace.compatibilityFailed" },
} as const satisfies Problem;

/** Adds a copy of a version, and says how that went. */
export function MarketplaceInstallActions({ item, client, onUnauthorized }: MarketplaceInstallActionsProps) {
  // The hooks all run before anything is chosen for display, and the values derived below are
  // worked out afresh on each render.
  const { text } = useI18n();
  const coworkers = useCoworkers();
  const isCurrent = useCurrentAppApi();
  const isOutdated = useOutdatedRuntime();
  const { error: listError } = useHarnesses();
  const options = { item, client, onUnauthorized, onInstalled: rereadRecordTables };
  const { outcome, target, busy, connected, run } = useMarketplaceInstall(options);
  const state = outcome?.state;
  const isTask = item.version.metadata.kind === "skill";
  // Compatibility is unknown only when all four hold: there is a connection, the app API is not
  // current, the runtime is not marked outdated, and reading the harnesses failed. Without the
  // `isOutdated` test, an outdated runtime would raise this toast next to its own update line.
  const isUnchecked = connected && !isCurrent && !isOutdated && listError !== null;
  // Being offline does not disable the control by itself: with `connected` false the last part is
  // false, and only `busy` and `isOutdated` count.
  const isDisabled = busy || isOutdated || (connected && !isCurrent);

  // Before the first outcome `state` is undefined, and so is the problem.
  const problem = state && PROBLEMS[state];
  // Only `failed` carries a retry. For `conflict` the spread of `false` adds nothing, so its toast
  // keeps just the title and detail. The retry passes no coworker id, which leaves the target to
  // the install hook.
  useErrorToast(problem, problem?.title, { ...problem, ...(state === "failed" && { retry: () => run() }) });
  useErrorToast(isUnchecked, UNCHECKED.title, {
    detail: UNCHECKED.detail,
    retry: () => void refreshHarnesses(),
  });

  // The menu exists to name a coworker, whose id goes to `run`. In the `pending` state a task gets
  // the plain button as well, because the attempt already under way is being checked and no new
  // target is wanted.
  const action =
    isTask && state !== "pending" ? (
      <DropdownMenu
        variant="primary"
        align="left"
        track="marketplace.addToTeammate"
        label={text("marketplace.addToTeammate")}
        caption={text("marketplace.addCopyTo")}
        busy={busy}
        disabled={isDisabled || coworkers.length === 0}
        items={coworkers.map(({ id, value: { name } }) => ({
          id,
          label: name,
          initial: initialOf(name),
          track: "marketplace.addToTeammate" as const,
          onSelect: () => run(id),
        }))}
      />
    ) : (
      <Button
        variant="primary"
        track="marketplace.addItem"
        busy={busy}
        disabled={isDisabled || state === "conflict"}
        onClick={() => run()}
      >
        {text(
          state === "pending"
            ? "marketplace.checkResult"
            : state === "failed"
              ? "marketplace.retry"
              : "marketplace.addItem",
        )}
      </Button>
    );
  // The action stays until a state in `ENDED` arrives. Undefined is not in that set, so the action
  // also shows before the first attempt. `target_missing` is left out too, which keeps the menu
  // there for another choice.
  return (
    // In one line where there is room, so that the page stays in place while a copy is made.
    <div className="flex min-h-control flex-wrap items-center gap-x-space-16 gap-y-space-10">
      {!isUnchecked && !ENDED.has(state) && action}
      {isTask && coworkers.length === 0 && (
        <StatusLine link={{ label: "marketplace.findCoworker", href: MARKETPLACE_HASH }}>
          {text("marketplace.noTargetBody")}
        </StatusLine>
      )}
      {isOutdated && (
        <StatusLine link={{ label: "marketplace.update", href: SETTINGS_HASH }}>
          {text("marketplace.updateBody")}
        </StatusLine>
      )}
      <InstallStatus
        outcome={outcome}
        busy={busy}
        isTask={isTask}
        hasCoworkers={coworkers.length > 0}
        name={isTask ? (coworkers.find(({ id }) => id === target)?.value.name ?? null) : null}
      />
    </div>
  );
}

interface StatusLineProps {
  readonly children?: ReactNode;
  readonly link?: { readonly label: MessageKey; readonly href: string };
}

/**
 * Text and link are each optional: `too_large` gives a link alone, `withdrawn` gives text alone.
 * The link's message key also serves as its tracking name.
 */
function StatusLine({ children, link }: StatusLineProps) {
  const { text } = useI18n();
  return (
    <p
      role="status"
      className="flex flex-wrap items-baseline gap-x-space-10 gap-y-space-4 text-pretty text-small"
    >
      {children && <span className="text-secondary">{children}</span>}
      {link && (
        <NavLink href={link.href} track={link.label} className={LINK_BUTTON_CLASSES}>
          {text(link.label)}
        </NavLink>
      )}
    </p>
  );
}

interface InstallStatusProps {
  readonly outcome: MarketplaceInstallOutcome | null;
  readonly busy: boolean;
  readonly isTask: boolean;
  readonly hasCoworkers: boolean;
  /** The coworker's who gets a task. */
  readonly name: string | null;
}

/**
 * Busy is tested first, so a running attempt hides the outcome of the one before it. `failed` and
 * `conflict` end in the default branch and draw nothing, because their toasts already speak for
 * them.
 */
function InstallStatus({ outcome, busy, isTask, hasCoworkers, name }: InstallStatusProps) {
  const { text } = useI18n();
  if (busy)
    return (
      <StatusLine>
        {isTask && name !== null && `${text("marketplace.installing", { name })} `}
        {text("marketplace.installingBody")}
      </StatusLine>
    );
  switch (outcome?.state) {
    case "committed":
    case "already": {
      const { coworker_id, task_id } = outcome.intent;
      // Without a task id the link opens the coworker itself; with one it opens that task under
      // the coworker.
      const href = task_id === null ? coworkerRoute(coworker_id) : trainedTaskHash(coworker_id, task_id);
      return (
        <StatusLine link={{ label: "marketplace.openInstalled", href }}>
          <span className="inline-flex gap-space-6 text-primary">
            <span className="flex h-lh items-center text-success">
              <Icon name="circle-check" />
            </span>
            <span className="self-baseline">
              {outcome.state === "already"
                ? text("marketplace.already")
                : isTask && name !== null
                  ? text("marketplace.installedTo", { name })
                  : text("marketplace.installed")}
            </span>
          </span>
        </StatusLine>
      );
    }
    case "pending":
      return (
        <StatusLine>
          {text(outcome.unreachable ? "marketplace.reconnectBody" : "marketplace.checkBody")}
        </StatusLine>
      );
    case "target_missing":
      // With no coworkers there is nothing to choose from, and the line about finding one is
      // already on the page for a task.
      return hasCoworkers && <StatusLine>{text("marketplace.chooseLocalTarget")}</StatusLine>;
    case "too_large":
      // The toast explains the size, so only the way back is left to show here.
      return <StatusLine link={{ label: "marketplace.backMarketplace", href: MARKETPLACE_HASH }} />;
    case "withdrawn":
      return <StatusLine>{text("marketplace.withdrawnBody")}</StatusLine>;
    case "repair":
      return <Banner tone="error" icon="triangle-alert" title={text("marketplace.repairBody")} />;
    default:
      return null;
  }
}
