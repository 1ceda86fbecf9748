import type { MouseEvent, ReactNode } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { noteLinkPress } from "../router/router";
import { trackUsage } from "../telemetry/usage";
import { BaseButton } from "./button";
import { useReadOnly } from "./read-only";

/** Links that start something new, which the page's read-only copy cannot do. */
const STARTS_SOMETHING: ReadonlySet<MessageKey | null> = new Set<MessageKey>([
  "project.channel.newThread",
  "project.overview.add",
]);

interface NavLinkProps {
  readonly href: string;
  /** The message key under which presses are counted; null counts none. */
  readonly track: MessageKey | null;
  readonly children: ReactNode;
  readonly className?: string;
  readonly title?: string;
  readonly label?: string;
  /** The link leads to where the person is. */
  readonly current?: boolean;
  /** Opens outside the page. */
  readonly external?: boolean;
  readonly onClick?: (event: MouseEvent<HTMLAnchorElement>) => void;
}

export function NavLink({
  href,
  track,
  children,
  className = "",
  title,
  label,
  current = false,
  external = false,
  onClick,
}: NavLinkProps) {
  const readOnly = useReadOnly();
  if (readOnly && STARTS_SOMETHING.has(track))
    return (
      <BaseButton
        track={track}
        label={label}
        title={title}
        disabled
        className={`${className} border-0! bg-transparent! text-disabled!`}
      >
        {children}
      </BaseButton>
    );
  return (
    <a
      href={href}
      className={className}
      title={title}
      aria-label={label}
      aria-current={current ? "page" : undefined}
      {...(external && { target: "_blank", rel: "noreferrer" })}
      onClick={(event) => {
        if (track) trackUsage("action", track);
        onClick?.(event);
        noteLinkPress(href);
      }}
    >
      {children}
    </a>
  );
}
