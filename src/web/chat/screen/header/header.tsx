import type { ReactNode } from "react";
import type { WindowPlatform } from "../../../device/platform";
import { useCompactHeader } from "../../../ui/page-chrome";
import { headerBarClass } from "../../../ui/page-classes";

interface ChatHeaderProps {
  readonly platform: WindowPlatform;
  readonly narrow: boolean;
  /** The title. */
  readonly children: ReactNode;
}

/** The bar above a chat, by which a person also moves the window. On a phone the page's own bar stands for it. */
export function ChatHeader({ platform, narrow, children }: ChatHeaderProps) {
  const isInBar = useCompactHeader();
  return isInBar ? children : <header className={headerBarClass(narrow, platform, true)}>{children}</header>;
}
