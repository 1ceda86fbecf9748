import type { ItemKind } from "@mivo/shared/marketplace/items";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import type { IconName } from "../../ui/icons";

/** How each kind of item is drawn and called, alone and among others of its kind. */
export const ITEM_KINDS: Readonly<
  Record<ItemKind, { readonly icon: IconName; readonly one: MessageKey; readonly many: MessageKey }>
> = {
  skill: { icon: "sparkles", one: "marketplace.skill", many: "marketplace.tasks" },
  coworker: { icon: "user", one: "marketplace.coworker", many: "marketplace.coworkers" },
};
