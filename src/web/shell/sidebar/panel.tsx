import { type Ref, useEffect, useRef } from "react";
import type { WindowPlatform } from "../../device/platform";
import { useMacTitleInset } from "../../device/window-state";
import { useI18n } from "../../i18n/use-i18n";
import type { CurrentRoute } from "../../router/router";
import { useStartupTraceEnd } from "../../telemetry/traces";
import { IconButton } from "../../ui/button";
import { MascotMark } from "../../ui/mascot/pictures";
import { PortalSlot } from "../notice-slot";
import { UpdateBanner } from "../updates";
import { useSidebarModel } from "./destinations";
import { AccountRow, NeedsYouEntry, NewChatEntry, ReportEntry, SectionLinks, SkipToPage } from "./entries";
import { currentChatOf, currentPageOf, SidebarLists } from "./lists";
import { isGroupCollapsed } from "./storage";

export interface SidebarLookProps {
  readonly route: CurrentRoute;
  readonly platform: WindowPlatform;
  readonly onToggle: () => void;
  readonly toggle?: Ref<HTMLButtonElement>;
}

interface SidebarPanelProps extends SidebarLookProps {
  /** Closes the panel where it lies over the page. */
  readonly onLeave?: () => void;
}

export function SidebarPanel({ route, platform, onToggle, toggle, onLeave }: SidebarPanelProps) {
  const { text } = useI18n();
  const hasMacButtons = useMacTitleInset(platform);
  return (
    <nav
      aria-label={text("sidebar.phone.label")}
      className="flex h-full w-full flex-col border-subtle border-r bg-sidebar"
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
      <div className="flex shrink-0 flex-col gap-space-2 px-space-10 pb-space-8">
        <NewChatEntry route={route} />
        <NeedsYouEntry route={route} />
        <SkipToPage />
        <PortalSlot />
      </div>
      <Lists route={route} />
      <div className="flex shrink-0 flex-col gap-space-2 border-subtle border-t p-space-10">
        <UpdateBanner />
        <SectionLinks route={route} />
        <ReportEntry onLeave={onLeave} />
        <AccountRow route={route} />
      </div>
    </nav>
  );
}

/** Apart from the rest, which does not change with the chats. */
function Lists({ route }: Pick<SidebarLookProps, "route">) {
  const model = useSidebarModel();
  const hasChats = model.coworkers.length > 0;
  useStartupTraceEnd(hasChats && !isGroupCollapsed("teammates"));
  const scroller = useRef<HTMLDivElement>(null);
  const place = currentChatOf(route) ?? currentPageOf(route);
  useEffect(() => {
    if (place !== null && hasChats)
      scroller.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [place, hasChats]);
  return (
    <div
      ref={scroller}
      data-sidebar-scroller
      className="mivo-sidebar-lists mivo-scroll-edge min-h-0 flex-1 overflow-y-auto px-space-10 pt-space-4 pb-space-16"
    >
      <SidebarLists model={model} route={route} />
    </div>
  );
}
