/*
 * Draws one app's row: checkbox, icon tile, name, the lines below it, then the badge and buttons.
 * What it says is settled beforehand by `rowView`, whose result comes in as `view`; the code here
 * turns message keys into text and lays them out. `EngineRow` hands its props on to `RowLines`,
 * which adds the alert for an app that was not found and the bar for an install under way. No
 * state is kept here: presses go out through `onToggle` and `onAction`, while giving up a sign-in
 * calls `cancelFollowedLogin` directly.
 */
import type { InstallProgress } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { useI18n } from "../../i18n/use-i18n";
import { engineHash } from "../../router/hashes";
import { StatusBadge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Checkbox } from "../../ui/choice";
import { AlertLine } from "../../ui/dialog";
import { DownloadProgress } from "../../ui/download-progress";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";
import { noticeParts } from "../../ui/notice-parts";
import { cancelFollowedLogin } from "../actions/login-follow";
import { isChoosable } from "../status/rows";
import { ENGINE_STATUS_KEYS, engineStatusTone, signInGuideLink } from "../status/words";
import { EngineIconTile } from "./icon";
import type { RowButton, RowView } from "./row-view";

interface EngineRowProps {
  /**
   * Read the status from `view.row`: in the "add" mode `rowView` can turn a ready app into a
   * logged-out one, so it may differ from the row that went in.
   */
  readonly view: RowView;
  /** The name leads to the app's own page. */
  readonly linked: boolean;
  /**
   * Has an effect only with `onToggle` and on an app that `isChoosable` accepts, as there is no
   * checkbox otherwise.
   */
  readonly chosen: boolean;
  /** Where apps are chosen in the list: rows that can't be keep the place of the checkbox. */
  readonly onToggle: ((engine: EngineId, on: boolean) => void) | undefined;
  /** It was installed, and the Runtime never found it. */
  readonly notFound: boolean;
  /**
   * Used only while the status is "installing" or "finishing". Undefined leaves the bar without a
   * caption.
   */
  readonly progress: InstallProgress | undefined;
  /** Its sign-in can be given up here. */
  readonly cancellable: boolean;
  /**
   * Gets the action that `rowView` chose for the button, which can be "add" besides the engine
   * actions.
   */
  readonly onAction: (engine: EngineId, action: RowButton["action"]) => void;
}

/**
 * The list item has to stay `relative`: the checkbox and the link each stretch an `inset-0` layer
 * over it, and without a positioned row those layers would spread over whatever ancestor is
 * positioned.
 */
export function EngineRow(props: EngineRowProps) {
  const { view, linked, chosen, onToggle, cancellable, onAction } = props;
  // `busy` and `button.busy` differ: with "adding" pending the button is busy, but the badge does
  // not say that the app is being checked.
  const { row, badge, busy, button } = view;
  const { id, name } = row;
  const { text } = useI18n();
  return (
    <li
      aria-busy={busy}
      className={`relative flex items-start gap-space-12 px-space-14 py-space-12 ${linked ? "has-[a:focus-visible]:outline-(length:--spacing-space-2) has-[a:focus-visible]:outline-focus-ring has-[a:focus-visible]:-outline-offset-2 first:rounded-t-lg last:rounded-b-lg hover:bg-raised" : ""}`}
    >
      {onToggle && (
        <span className="flex h-row-sm w-space-16 shrink-0 items-center">
          {isChoosable(row) && (
            <Checkbox
              checked={chosen}
              track="setup.chooseEngines.use"
              onChange={(on) => onToggle(id, on)}
              // The whole row can be pressed.
              className="before:absolute before:inset-0 [&_input]:relative"
            >
              <span className="sr-only">{text("setup.chooseEngines.use", { engine: name })}</span>
            </Checkbox>
          )}
        </span>
      )}
      <span className="flex h-row-sm items-center">
        <EngineIconTile engine={id} />
      </span>
      <div className="flex min-h-row-sm min-w-0 flex-1 flex-wrap items-center gap-x-space-16 gap-y-space-8 phone:gap-x-space-8">
        <div className="flex min-w-0 flex-1 basis-card-min flex-col gap-space-2 phone:basis-[100px]">
          <div className="flex flex-wrap items-center gap-x-space-8 gap-y-space-2 font-semibold">
            {linked ? (
              <NavLink
                href={engineHash(id)}
                track="engines.title"
                // The whole row can be pressed.
                className="mivo-touch outline-none after:absolute after:inset-0"
              >
                {name}
              </NavLink>
            ) : (
              name
            )}
            {!linked && row.experimental && (
              <StatusBadge tone="neutral" dot={false} label={text("engines.badge.experimental")} />
            )}
          </div>
          <RowLines {...props} />
        </div>
        {(badge || cancellable || button) && (
          <div className="ml-auto flex max-w-full flex-wrap items-center justify-end gap-space-8">
            {badge && (
              <StatusBadge
                label={text(ENGINE_STATUS_KEYS[badge])}
                tone={engineStatusTone(badge)}
                {...(busy && { pending: text("engines.status.checking", { app: name }) })}
              />
            )}
            {cancellable && (
              <Button variant="ghost" size="sm" track="common.cancel" onClick={() => cancelFollowedLogin(id)}>
                {text("common.cancel")}
              </Button>
            )}
            {button && (
              <Button
                variant={button.variant}
                size="sm"
                track={button.label}
                busy={button.busy}
                keepFocusWhileBusy
                onClick={() => onAction(id, button.action)}
              >
                {text(button.label)}
              </Button>
            )}
          </div>
        )}
      </div>
    </li>
  );
}

/**
 * Needs a class for each `tone` of `RowView`, because `RowLines` looks it up by that value.
 */
const TONES = { accent: "text-accent-text", success: "text-success", secondary: "text-secondary" } as const;

/** What there is to say below the app's name. */
function RowLines({ view, notFound, progress }: EngineRowProps) {
  // `line` can be null while `guide` is true: a logged-out app with a guide in the "add" mode
  // shows the link alone, in the same paragraph.
  const { row, line, tone, icon, guide, note } = view;
  const { text, locale } = useI18n();
  const values = { engine: row.name };
  // The link depends on the language, and an empty result leaves it out even where `guide` is
  // true.
  const guideUrl = guide ? signInGuideLink(row, locale) : null;
  // Goes by the status and not by `progress`, so the bar is there before a first step is reported
  // and stays through "finishing".
  const isUnderWay = row.status === "installing" || row.status === "finishing";
  return (
    <>
      {(line || guideUrl) && (
        <p className={`flex flex-wrap items-center gap-x-space-6 text-small ${TONES[tone]}`}>
          {line && (
            <span className="flex min-w-0 gap-space-6">
              {icon && (
                <span className="flex h-lh items-center">
                  <Icon name={icon} size={14} className={icon === "loader" ? "animate-spin" : ""} />
                </span>
              )}
              <span className="wrap-anywhere min-w-0">{text(line, values)}</span>
            </span>
          )}
          {guideUrl && (
            <NavLink
              href={guideUrl}
              external
              track="engines.signIn.guide"
              className="mivo-touch font-semibold text-accent-text underline underline-offset-2"
            >
              {text("engines.signIn.guide")}
            </NavLink>
          )}
        </p>
      )}
      {note && (
        <p role="status" className="text-pretty text-secondary text-small">
          {text(note, values)}
        </p>
      )}
      {notFound && <InstallNotFound engine={row.name} />}
      {isUnderWay && <InstallBar engine={row.name} progress={progress} />}
    </>
  );
}

function InstallNotFound({ engine }: { readonly engine: string }) {
  const { text } = useI18n();
  // There may be no report button to show; the alert then stands alone.
  const { ReportThisButton } = noticeParts();
  // The same key gives the shown text and identifies the report, so a report can be matched to its
  // message whatever language `title` is in.
  const key = "engines.install.notFound";
  const title = text(key, { engine });
  return (
    <>
      <AlertLine>{title}</AlertLine>
      {ReportThisButton && (
        <span className="flex">
          <ReportThisButton look="link" report={{ title, code: key, key }} />
        </span>
      )}
    </>
  );
}

interface InstallBarProps {
  readonly engine: string;
  readonly progress: InstallProgress | undefined;
}

/**
 * The caption follows what is known: 40 percent fills 40 of 100 and shows the percent text, index
 * 2 of count 5 without a percentage shows the step text, and no progress shows neither.
 */
function InstallBar({ engine, progress }: InstallBarProps) {
  const { text } = useI18n();
  // Null means that the amount is unknown. `??` keeps a percentage of 0, which shows as 0 of 100
  // and not as unknown.
  const percent = progress?.percent ?? null;
  return (
    <div className="flex flex-col gap-space-4 pt-space-4">
      <DownloadProgress
        label={text("engines.installingProgress", { engine })}
        status={percent === null ? null : { size: 100, downloaded: percent }}
      />
      {progress && (
        <span className="text-caption text-secondary tabular-nums">
          {percent === null
            ? text("engines.progress.step", { step: String(progress.index), count: String(progress.count) })
            : text("engines.progress.percent", { percent: String(percent) })}
        </span>
      )}
    </div>
  );
}
