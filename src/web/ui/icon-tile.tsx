/*
 * Sets an icon of the default size in the middle of a small raised tile.
 */
import { Icon } from "./icon";
import type { IconName } from "./icons";

export function IconTile({ icon }: { readonly icon: IconName }) {
  return (
    <span className="flex size-tile shrink-0 items-center justify-center rounded-sm bg-raised text-secondary">
      <Icon name={icon} />
    </span>
  );
}
