import type { MessageKey } from "../../i18n/catalogs/en/index";
import { useI18n } from "../../i18n/use-i18n";
import { openReportOrFeedback } from "../../report/dialog-state";
import { useTakesReports } from "../../report/info";
import { ALL_PROJECTS_HASH, COWORKERS_HASH, isSettingsRoute, SETTINGS_HASH } from "../../router/hashes";
import type { Route } from "../../router/parse-route";
import { type CurrentRoute, currentRoute, navigate } from "../../router/router";
import { useAccountIdentity } from "../../stores/account";
import { useCoworkers } from "../../stores/records";
import { Avatar } from "../../ui/avatar";
import { BaseButton } from "../../ui/button";
import { focusableElements, focusElement } from "../../ui/focus";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { NavLink } from "../../ui/nav-link";
import { initialOf } from "../../ui/page-classes";
import { newChatTarget, useNeedsYouCount } from "./destinations";
import { NeedsCount } from "./rows";

// The places that stand by themselves, above and below the lists. On the rail each is a tile.

interface EntryProps {
  readonly route: CurrentRoute;
  readonly tile?: boolean;
}

const ENTRY =
  "flex min-w-0 items-center rounded-md text-small transition-colors duration-(--duration-fast) ease-out focus-visible:-outline-offset-2";
/** Leaves the lists their room. */
const IN_LOW_WINDOW = "[@media(max-height:800px)_and_(min-width:641px)]:h-sidebar-row-sm";
const rowClass = (tile: boolean) =>
  tile
    ? `relative size-rail-tile shrink-0 justify-center ${ENTRY}`
    : `h-sidebar-row w-full gap-space-8 px-space-10 phone:h-control-lg ${IN_LOW_WINDOW} ${ENTRY}`;
const look = (current: boolean) =>
  current ? "bg-raised text-primary" : "text-secondary hover:bg-raised hover:text-primary";

const EntryIcon = ({ name, tile }: { readonly name: IconName; readonly tile: boolean }) => (
  <span className="flex w-avatar-sm shrink-0 justify-center">
    <Icon name={name} size={tile ? 18 : 16} />
  </span>
);

/** What waits for the person, wherever it came up. */
export function NeedsYouEntry({ route, tile = false }: EntryProps) {
  const { text } = useI18n();
  const count = useNeedsYouCount();
  const label = text("sidebar.needsYou");
  const current = route.name === "needs-you";
  const waiting = count > 0 && !current;
  return (
    <NavLink
      href="#/needs-you"
      track="sidebar.needsYou"
      current={current}
      {...(tile && { label, title: label })}
      className={`${rowClass(tile)} ${waiting ? "bg-accent-soft text-primary" : look(current)}`}
    >
      <span className={count > 0 ? "text-accent-text" : ""}>
        <EntryIcon name="inbox" tile={tile} />
      </span>
      {!tile && <span className="min-w-0 flex-1 truncate">{label}</span>}
      <span className={tile ? "absolute top-0 right-0" : "contents"}>
        <NeedsCount value={count} />
      </span>
    </NavLink>
  );
}

/** Past the lists, which may be long. It shows only to who comes to it by keyboard, and moves nothing. */
export function SkipToPage() {
  const { text } = useI18n();
  return (
    <div className="relative">
      <BaseButton
        track="sidebar.skip"
        availableReadOnly
        onClick={() => focusElement(focusableElements(document.querySelector("main"))[0])}
        className={`pointer-events-none absolute inset-x-0 top-0 z-(--z-bar) bg-raised! text-primary opacity-0 focus-visible:opacity-100 ${rowClass(false)}`}
      >
        <EntryIcon name="chevron-right" tile={false} />
        <span className="truncate">{text("sidebar.skip")}</span>
      </BaseButton>
    </div>
  );
}

/** Begins a chat that fits where the person is or, for somebody new in the settings, leads to a first teammate. */
export function NewChatEntry({ route, tile = false }: EntryProps) {
  const { text } = useI18n();
  const isAlone = useCoworkers().length === 0;
  if (isAlone && !isSettingsRoute(route)) return null;
  const key = isAlone ? "coworkers.add" : "sidebar.newChat";
  const label = text(key);
  return (
    <BaseButton
      track={key}
      label={tile ? label : undefined}
      title={tile ? label : undefined}
      onClick={() => navigate(isAlone ? COWORKERS_HASH : (newChatTarget(currentRoute()) ?? "#/"))}
      className={`text-left disabled:text-disabled ${rowClass(tile)} ${look(false)}`}
    >
      <EntryIcon name="plus" tile={tile} />
      {!tile && <span className="truncate">{label}</span>}
    </BaseButton>
  );
}

interface Section {
  readonly href: string;
  readonly label: MessageKey;
  readonly icon: IconName;
  readonly routes: readonly Route["name"][];
}

const ALL_PROJECTS: Section = {
  href: ALL_PROJECTS_HASH,
  label: "sidebar.allProjects",
  icon: "folder",
  routes: ["all-projects"],
};
const ALL_COWORKERS: Section = {
  href: COWORKERS_HASH,
  label: "sidebar.coworkers",
  icon: "users",
  routes: ["coworkers", "coworker", "trained-task", "marketplace", "marketplace-detail"],
};
const ACTIVITY: Section = {
  href: "#/activity",
  label: "sidebar.activity",
  icon: "activity",
  routes: ["activity"],
};

interface SectionLinkProps extends EntryProps {
  readonly section: Section;
}

/** A page that lists everything of one kind. */
function SectionLink({ section, route, tile = false }: SectionLinkProps) {
  const { text } = useI18n();
  const { href, icon, routes } = section;
  const label = text(section.label);
  const current = routes.includes(route.name);
  return (
    <NavLink
      href={href}
      track={section.label}
      current={current}
      {...(tile && { label, title: label })}
      className={`${rowClass(tile)} ${look(current)}`}
    >
      <EntryIcon name={icon} tile={tile} />
      {!tile && <span className="truncate">{label}</span>}
    </NavLink>
  );
}

export const ActivityLink = (entry: EntryProps) => <SectionLink section={ACTIVITY} {...entry} />;

export const SectionLinks = (entry: EntryProps) => (
  <>
    <SectionLink section={ALL_PROJECTS} {...entry} />
    <SectionLink section={ALL_COWORKERS} {...entry} />
    <ActivityLink {...entry} />
  </>
);

interface ReportEntryProps extends Pick<EntryProps, "tile"> {
  /** Closes what the entry lies in, before the window's picture is taken. */
  readonly onLeave?: (() => void) | undefined;
}

export function ReportEntry({ tile = false, onLeave }: ReportEntryProps) {
  const { text } = useI18n();
  const label = text("sidebar.report");
  if (!useTakesReports()) return null;
  return (
    <BaseButton
      track="sidebar.report"
      label={tile ? label : undefined}
      title={tile ? label : undefined}
      availableReadOnly
      onClick={() => {
        onLeave?.();
        void openReportOrFeedback();
      }}
      className={`text-left ${rowClass(tile)} ${look(false)}`}
    >
      <EntryIcon name="message" tile={tile} />
      {!tile && <span className="truncate">{label}</span>}
    </BaseButton>
  );
}

export function AccountRow({ route, tile = false }: EntryProps) {
  const { text } = useI18n();
  const { email, picture } = useAccountIdentity();
  const label = text("sidebar.account");
  const current = isSettingsRoute(route) || route.name === "health";
  return (
    <NavLink
      href={SETTINGS_HASH}
      track="sidebar.account"
      current={current}
      {...(tile && { label, title: label })}
      className={`${rowClass(tile)} ${look(current)}`}
    >
      <Avatar initial={initialOf(email ?? label)} size={tile ? "md" : "sm"} picture={picture} />
      {!tile && label}
    </NavLink>
  );
}
