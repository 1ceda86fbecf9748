/*
 * Two buttons that control the side panel: one shows or hides it as a whole, the other opens or
 * closes its details tab. Neither keeps state: both read what the panel's hooks give them and call
 * back into these.
 */
import type { Ref } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { BaseButton } from "../../ui/button";
import { Icon } from "../../ui/icon";
import type { SidePanelState } from "./state";
import { DETAILS_TAB } from "./tabs";
import { openDetailsTab, type ViewsPanel } from "./views-panel";

/**
 * Shared by both buttons, so that they look alike; only the details button passes a pressed state.
 */
const TOGGLE_CLASSES =
  "mivo-touch relative inline-flex size-control-sm shrink-0 items-center justify-center rounded-md text-secondary transition-colors duration-(--duration-fast) ease-out enabled:hover:bg-raised enabled:hover:text-primary aria-pressed:bg-raised aria-pressed:text-primary";

interface SidePanelToggleProps {
  readonly panel: Pick<SidePanelState, "visible" | "changed" | "toggle">;
  readonly ref?: Ref<HTMLButtonElement>;
}

/** Shows and hides the side panel. A dot says that there is something new in it. */
export function SidePanelToggle({ panel: { visible, changed, toggle }, ref }: SidePanelToggleProps) {
  const { text } = useI18n();
  // Being visible comes first, so a panel that is open is always offered for hiding. The same key
  // names the label, the tooltip and the tracked event.
  const label = visible ? "panel.hide" : changed ? "panel.showChanged" : "panel.show";
  return (
    <BaseButton
      ref={ref}
      track={label}
      label={text(label)}
      title={text(label)}
      availableReadOnly
      expanded={visible}
      onClick={toggle}
      className={TOGGLE_CLASSES}
    >
      <Icon name={visible ? "panel-right-close" : "panel-right-open"} />
      {changed && (
        <span
          aria-hidden="true"
          data-testid="panel-dot"
          className="absolute top-space-2 right-space-2 size-dot rounded-full bg-accent-indicator ring-(length:--spacing-space-2) ring-canvas"
        />
      )}
    </BaseButton>
  );
}

interface DetailsToggleProps {
  readonly views: ViewsPanel;
  readonly panel: Pick<SidePanelState, "visible">;
}

/** Opens and closes what there is to know about the chat. */
export function DetailsToggle({ views, panel }: DetailsToggleProps) {
  const { text } = useI18n();
  // A details tab that is selected in a hidden panel does not count as open, so the click brings
  // it up instead of closing it. Closing removes the tab, and the panel stays open with the next
  // one if there is any.
  const isOpen = panel.visible && views.state.selected === DETAILS_TAB;
  return (
    <BaseButton
      track="chat.details.title"
      label={text("chat.details.title")}
      title={text("chat.details.title")}
      availableReadOnly
      pressed={isOpen}
      onClick={() => (isOpen ? views.close(DETAILS_TAB) : openDetailsTab(views))}
      className={TOGGLE_CLASSES}
    >
      <Icon name="info" />
    </BaseButton>
  );
}
