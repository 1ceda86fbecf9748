import type { WindowPlatform } from "../device/platform";

export const SCREEN_TITLE_CLASS = "wrap-anywhere m-0 text-balance font-strong text-heading";
export const SCREEN_BODY_CLASS = "wrap-anywhere m-0 max-w-filter-panel text-balance text-secondary";

/** A list whose rows stand in one card. */
export const CARD_CLASSES = "rounded-lg border border-subtle bg-surface";
export const LIST_CARD_CLASSES = `divide-y divide-subtle ${CARD_CLASSES}`;

/** What stands in a person's or coworker's avatar that has no picture. */
export function initialOf(name: string): string {
  const [first] = name.trim();
  return first?.toLocaleUpperCase() ?? "?";
}

/** The bar at the top of a page, by which a person also moves the window. */
export function headerBarClass(narrow: boolean, platform: WindowPlatform, reserveCaption = narrow): string {
  const left =
    narrow || (reserveCaption && platform === "windows")
      ? "px-space-24 [--chat-header-padding:var(--spacing-space-24)]"
      : "px-space-32 [--chat-header-padding:var(--spacing-space-32)]";
  const besideCaptionButtons =
    reserveCaption && platform === "windows"
      ? "pr-[calc(var(--spacing-window-controls)+var(--spacing-space-12))]"
      : "";
  return `mivo-drag flex h-header shrink-0 items-center gap-space-12 border-subtle border-b ${left} ${besideCaptionButtons}`;
}
