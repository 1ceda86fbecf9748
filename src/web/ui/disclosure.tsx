import { type ReactNode, useState } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { BaseButton } from "./button";
import { Icon } from "./icon";

/** The keys under which showing and hiding what an AI app did are counted. */
export const detailsTrack = (expanded: boolean): MessageKey =>
  expanded ? "chat.ask.hideDetails" : "chat.ask.showDetails";

interface DisclosureProps {
  readonly label: ReactNode | ((expanded: boolean) => ReactNode);
  readonly track?: MessageKey;
  /** Called when it is open, where making them is work. */
  readonly children: ReactNode | (() => ReactNode);
}

/** A quiet line that opens what belongs to it. */
export function Disclosure({ label, track, children }: DisclosureProps) {
  const [expanded, setExpanded] = useState(false);
  return (
    <div className="flex min-w-0 flex-col items-start gap-space-8">
      <BaseButton
        track={track ?? detailsTrack(expanded)}
        availableReadOnly
        expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="mivo-touch flex max-w-full gap-space-6 rounded-sm text-left text-secondary text-small transition-colors duration-(--duration-fast) ease-out hover:text-primary"
      >
        <span className="flex h-lh items-center">
          <Icon
            name="chevron-right"
            size={14}
            className={`transition-transform duration-(--duration-fast) ${expanded ? "rotate-90" : ""}`}
          />
        </span>
        {typeof label === "function" ? label(expanded) : label}
      </BaseButton>
      {expanded && (
        <div className="flex w-full min-w-0 flex-col gap-space-8">
          {typeof children === "function" ? children() : children}
        </div>
      )}
    </div>
  );
}

/** What an AI app itself said, as it said it. */
export function RawText({ text, scrolls = false }: { readonly text: string; readonly scrolls?: boolean }) {
  return (
    <pre
      data-private="true"
      className={`wrap-anywhere w-full whitespace-pre-wrap font-mono text-mono text-secondary ${scrolls ? "max-h-[160px] overflow-y-auto rounded-md border border-subtle bg-canvas px-space-12 py-space-8" : ""}`}
    >
      {text}
    </pre>
  );
}
