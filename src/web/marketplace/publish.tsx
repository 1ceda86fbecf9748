/*
 * Supplies a menu entry and the dialog it opens as two separate values, so the caller has to
 * render both. Selecting the entry sets the open state, and closing the dialog clears it and
 * unmounts the dialog.
 */
import type { ExportItem } from "@mivo/shared/marketplace/export";
import { type ReactNode, Suspense, useState } from "react";
import { featureOff } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { lazyComponent } from "../ui/lazy-component";
import type { MenuEntry } from "../ui/menu-items";

/**
 * The dialog's module is imported on demand, and `Suspense` without a fallback shows nothing
 * meanwhile.
 */
const PublishDialog = lazyComponent(async () => (await import("./publish-dialog")).PublishDialog);

/** Lets the person publish a coworker or task of theirs, where this build can. */
export function usePublishMenuItem(item: ExportItem): {
  readonly items: readonly MenuEntry[];
  readonly dialog: ReactNode;
} {
  const { text } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  // Stays below the hooks, which must run in the same order on each render.
  if (featureOff("marketplacePublish")) return { items: [], dialog: null };
  return {
    items: [
      {
        label: text("marketplace.publish"),
        track: "marketplace.publish",
        icon: "share",
        onSelect: () => setIsOpen(true),
      },
    ],
    dialog: isOpen && (
      <Suspense>
        <PublishDialog item={item} onClose={() => setIsOpen(false)} />
      </Suspense>
    ),
  };
}
