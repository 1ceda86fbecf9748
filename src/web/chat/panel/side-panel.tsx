import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { IconButton } from "../../ui/button";
import { focusElement } from "../../ui/focus";
import { useKeptFocus } from "../../ui/kept-focus";
import { DropdownMenu } from "../../ui/menu";
import { useCompactHeader } from "../../ui/page-chrome";
import type { ViewSurface } from "../views/panel/context";
import { ViewSurfaceHost } from "../views/panel/surface-host";
import { SidePanelFrame } from "./frame";
import { FullScreenView } from "./full-screen";
import type { SidePanelState } from "./state";
import { type NamedTab, PANEL_TAB_ICONS, SidePanelTabs } from "./tab-strip";
import type { ViewsPanel } from "./views-panel";

interface TabContent {
  /** Names the tab. */
  readonly title: string;
  readonly content: ReactNode;
}

/** What decides whether the panel takes the focus. It outlives the panel, which is not there while it is hidden. */
export interface PanelFocus {
  /** How often somebody asked for a tab by the time the panel last took it. */
  requests: number;
  wasHidden: boolean;
}

export interface ChatSidePanelProps {
  readonly focus: RefObject<PanelFocus>;
  readonly panel: SidePanelState;
  readonly views: ViewsPanel;
  readonly details: TabContent;
  readonly tasks: TabContent & { readonly label: string };
}

/** What stands beside a chat: its tabs, and what the selected one holds. */
export function ChatSidePanel({ focus, panel, views, details, tasks }: ChatSidePanelProps) {
  const isPhone = useCompactHeader();
  const { state, requests, widened, full } = views;
  const header = useRef<HTMLDivElement>(null);
  const selectedTab = () => header.current?.querySelector<HTMLElement>("[aria-selected=true]");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab is looked for when it is wanted.
  useEffect(() => {
    const isAsked = requests > focus.current.requests;
    // The button that shows the panel is gone by now.
    const isLost = focus.current.wasHidden && document.activeElement === document.body;
    focus.current = { requests, wasHidden: false };
    if (isAsked || isLost) focusElement(selectedTab());
  }, [requests]);
  useKeptFocus(full, selectedTab);
  const titleOfFull = state.tabs.find(({ id }) => id === full?.id)?.title ?? "";
  if (full)
    return (
      <FullScreenView title={titleOfFull}>
        <ViewSurfaceHost view={full} />
      </FullScreenView>
    );
  const selected = state.tabs.find(({ id }) => id === state.selected);
  if (!panel.visible || !selected) return null;
  // A finger has no use for the strip of the chat that would be left beside a view.
  const isWhole = isPhone || (panel.tablet && selected.kind === "view");
  const tabs = state.tabs.map((tab) => ({
    ...tab,
    title: tab.title ?? (tab.kind === "details" ? details : tasks).title,
  }));
  return (
    <SidePanelFrame
      panel={panel}
      fullWidth={isWhole}
      widened={widened}
      label={selected.title ?? (selected.kind === "details" ? details.title : tasks.label)}
      header={
        <div
          ref={header}
          className="flex h-header-phone shrink-0 items-center gap-space-4 border-subtle border-b px-space-8"
        >
          <PanelHeader panel={panel} views={views} tabs={tabs} canWiden={!isWhole} />
        </div>
      }
    >
      {selected.kind === "view" ? (
        <OpenView view={views.views.get(selected.id)} />
      ) : selected.kind === "details" ? (
        details.content
      ) : (
        tasks.content
      )}
    </SidePanelFrame>
  );
}

/** Nothing until the view's code is there, or the chat's links have told of it again. */
const OpenView = ({ view }: { readonly view: ViewSurface | undefined }) =>
  view && <ViewSurfaceHost key={view.id} view={view} />;

interface PanelHeaderProps {
  readonly panel: SidePanelState;
  readonly views: ViewsPanel;
  readonly tabs: readonly NamedTab[];
  readonly canWiden: boolean;
}

function PanelHeader({ panel, views, tabs, canWiden }: PanelHeaderProps) {
  const { text } = useI18n();
  const [overflows, setOverflows] = useState(false);
  const { selected } = views.state;
  const widen = views.widened ? "panel.narrow" : "panel.widen";
  return (
    <>
      <SidePanelTabs
        tabs={tabs}
        selected={selected}
        onSelect={views.select}
        onClose={views.close}
        onMove={views.move}
        onOverflow={setOverflows}
      />
      {overflows && (
        <DropdownMenu
          variant="ghost"
          icon="chevron-down"
          track="panel.allTabs"
          label={text("panel.allTabs")}
          items={tabs.map(({ id, kind, title }) => ({
            id,
            label: title,
            icon: PANEL_TAB_ICONS[kind],
            checked: id === selected,
            track: "panel.allTabs",
            availableReadOnly: true,
            onSelect: () => views.select(id),
          }))}
        />
      )}
      {canWiden && (
        <IconButton
          icon={views.widened ? "minimize-2" : "maximize-2"}
          label={text(widen)}
          track={widen}
          availableReadOnly
          onClick={views.toggleWidened}
        />
      )}
      <IconButton
        icon="panel-right-close"
        label={text("panel.hide")}
        track="panel.hide"
        availableReadOnly
        onClick={panel.hide}
      />
    </>
  );
}
