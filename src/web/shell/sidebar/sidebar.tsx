import { type KeyboardEvent, useRef } from "react";
import type { WindowPlatform } from "../../device/platform";
import { useI18n } from "../../i18n/use-i18n";
import type { CurrentRoute } from "../../router/router";
import { useDraftIds } from "../../stores/drafts";
import { BaseButton } from "../../ui/button";
import { trapTabKey } from "../../ui/focus";
import { useKeptFocus } from "../../ui/kept-focus";
import { pressedKey } from "../../ui/keys";
import { SidebarPanel } from "./panel";
import { SidebarRail } from "./rail";
import { SidebarResizeFrame } from "./resize";
import { RowMenus } from "./row-menus";
import { FilledDrafts } from "./row-state";

export interface SidebarProps {
  readonly route: CurrentRoute;
  readonly platform: WindowPlatform;
  readonly expanded: boolean;
  /** Lies over the page, for as long as the person chooses where to go. */
  readonly overlay: boolean;
  readonly onToggle: () => void;
}

/** The way to everything that the person has in Mivo, beside every screen. */
export const Sidebar = (props: SidebarProps) => (
  <FilledDrafts value={useDraftIds()}>
    <RowMenus>
      <SidebarFrame {...props} />
    </RowMenus>
  </FilledDrafts>
);

function SidebarFrame({ expanded, overlay, ...look }: SidebarProps) {
  const { text } = useI18n();
  // Each look has its own button for the other one.
  const toggle = useRef<HTMLButtonElement>(null);
  // A narrower window brings the other look too, whether or not anybody uses the keyboard.
  const hadFocus = document.activeElement !== document.body;
  useKeptFocus(expanded, () => (hadFocus ? toggle.current : null));
  if (!expanded) return <SidebarRail {...look} inert={false} toggle={toggle} />;
  const panel = <SidebarPanel {...look} toggle={toggle} {...(overlay && { onLeave: look.onToggle })} />;
  if (!overlay) return <SidebarResizeFrame>{panel}</SidebarResizeFrame>;
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    trapTabKey(event);
    if (pressedKey(event) === "Escape" && !event.defaultPrevented) look.onToggle();
  };
  return (
    <>
      <SidebarRail {...look} inert />
      <BaseButton
        track="sidebar.collapse"
        label={text("sidebar.collapse")}
        availableReadOnly
        tabIndex={-1}
        onClick={look.onToggle}
        className="mivo-no-drag fixed inset-0 z-(--z-sheet) bg-scrim"
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of whatever has focus inside. */}
      <div
        onKeyDown={onKeyDown}
        // Also where the person is there already.
        onClick={({ target }) => target instanceof Element && target.closest("a") && look.onToggle()}
        className="mivo-sidebar-sheet fixed inset-y-0 left-0 z-(--z-sheet) flex w-sidebar shadow-overlay"
      >
        {panel}
      </div>
    </>
  );
}
