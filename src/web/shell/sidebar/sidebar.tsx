import { type KeyboardEvent, type Ref, useRef } from "react";
import type { WindowPlatform } from "../../device/platform";
import { useMacTitleInset } from "../../device/window-state";
import { useI18n } from "../../i18n/use-i18n";
import { COWORKERS_HASH, isSettingsRoute } from "../../router/hashes";
import { type CurrentRoute, navigate } from "../../router/router";
import { useStartupTraceEnd } from "../../telemetry/traces";
import { BaseButton, Button, IconButton } from "../../ui/button";
import { trapTabKey } from "../../ui/focus";
import { useKeptFocus } from "../../ui/kept-focus";
import { MascotMark } from "../../ui/mascot/pictures";
import { UpdateBanner } from "../updates";
import type { SidebarModel } from "./destinations";
import { AccountRow, CoworkerList } from "./rows";

export interface SidebarProps {
  readonly model: SidebarModel;
  readonly route: CurrentRoute;
  readonly platform: WindowPlatform;
  readonly expanded: boolean;
  /** Lies over the page, for as long as the person chooses where to go. */
  readonly overlay: boolean;
  readonly onToggle: () => void;
}

const currentChatOf = (route: CurrentRoute): string | null =>
  route.name === "chat" ? route.sessionId : null;

function currentPageOf(route: CurrentRoute): string | null {
  if (route.name === "coworker" || route.name === "trained-task") return route.coworkerId;
  return route.name === "project" ? route.projectId : null;
}

export function Sidebar(props: SidebarProps) {
  const { text } = useI18n();
  useStartupTraceEnd(props.model.coworkers.length > 0);
  // Each look has its own button for the other one.
  const toggle = useRef<HTMLButtonElement>(null);
  useKeptFocus(props.expanded, () => toggle.current);
  if (!props.expanded) return <SidebarRail {...props} toggle={toggle} />;
  if (!props.overlay) return <SidebarPanel {...props} toggle={toggle} />;
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    trapTabKey(event);
    if (event.key === "Escape" && !event.defaultPrevented) props.onToggle();
  };
  return (
    <>
      <SidebarRail {...props} />
      <BaseButton
        track="sidebar.collapse"
        label={text("sidebar.collapse")}
        availableReadOnly
        tabIndex={-1}
        onClick={props.onToggle}
        className="mivo-no-drag fixed inset-0 z-(--z-sheet) bg-scrim"
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of whatever has focus inside. */}
      <div
        onKeyDown={onKeyDown}
        className="mivo-sidebar-sheet fixed inset-y-0 left-0 z-(--z-sheet) flex shadow-overlay"
      >
        <SidebarPanel {...props} toggle={toggle} />
      </div>
    </>
  );
}

/** The button above everything else: a new chat or, from the settings, the way back to a first coworker. */
function beginning({ newChat }: SidebarModel, route: CurrentRoute) {
  if (newChat) return { hash: newChat, label: "sidebar.newChat" } as const;
  return isSettingsRoute(route) ? ({ hash: COWORKERS_HASH, label: "coworkers.add" } as const) : null;
}

interface SidebarLookProps extends SidebarProps {
  readonly toggle?: Ref<HTMLButtonElement>;
}

function SidebarPanel({ model, route, platform, onToggle, toggle }: SidebarLookProps) {
  const { text } = useI18n();
  const hasMacButtons = useMacTitleInset(platform);
  const begin = beginning(model, route);
  return (
    <nav
      aria-label={text("sidebar.phone.label")}
      className="flex h-full w-sidebar shrink-0 flex-col border-subtle border-r bg-sidebar"
    >
      <div
        className={`mivo-drag flex h-header shrink-0 items-center gap-space-10 pr-space-10 ${hasMacButtons ? "pl-[calc(2*var(--spacing-space-20)+var(--spacing-space-52))]" : "pl-space-20"}`}
      >
        <MascotMark size="md" />
        <span className="min-w-0 flex-1 truncate font-strong text-subheading">{text("app.name")}</span>
        <IconButton
          icon="panel-left-close"
          label={text("sidebar.collapse")}
          track="sidebar.collapse"
          availableReadOnly
          ref={toggle}
          onClick={onToggle}
        />
      </div>
      {begin && (
        <div className="px-space-10 pb-space-8">
          <Button
            variant="secondary"
            track={begin.label}
            className="w-full"
            onClick={() => navigate(begin.hash)}
          >
            {text(begin.label)}
          </Button>
        </div>
      )}
      <div className="min-h-0 flex-1 overflow-y-auto px-space-10 pt-space-4 pb-space-12">
        <CoworkerList
          coworkers={model.coworkers}
          currentChat={currentChatOf(route)}
          currentPage={currentPageOf(route)}
        />
      </div>
      <div className="flex shrink-0 flex-col gap-space-8 border-subtle border-t p-space-10">
        <UpdateBanner />
        <AccountRow current={isSettingsRoute(route)} />
      </div>
    </nav>
  );
}

function SidebarRail({ model, route, platform, expanded, onToggle, toggle }: SidebarLookProps) {
  const { text } = useI18n();
  const hasMacButtons = useMacTitleInset(platform);
  const begin = beginning(model, route);
  return (
    <nav
      aria-label={text("sidebar.phone.label")}
      inert={expanded}
      className={`mivo-drag flex h-full shrink-0 flex-col items-center gap-space-8 border-subtle border-r bg-sidebar py-space-16 ${hasMacButtons ? "w-[calc(2*var(--spacing-space-20)+var(--spacing-space-52))] pt-header" : "w-rail"}`}
    >
      <MascotMark size="md" />
      <IconButton
        icon="panel-left-open"
        label={text("sidebar.expand")}
        track="sidebar.expand"
        availableReadOnly
        ref={toggle}
        onClick={onToggle}
      />
      {begin && (
        <IconButton
          icon="plus"
          label={text(begin.label)}
          track={begin.label}
          onClick={() => navigate(begin.hash)}
        />
      )}
      <span className="flex-1" />
      <UpdateBanner rail />
      <AccountRow current={isSettingsRoute(route)} tile />
    </nav>
  );
}
