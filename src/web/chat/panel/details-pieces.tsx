/*
 * Small presentational pieces from which a chat's details are put together, with no state of their
 * own. A section names itself by its heading, and a row yields a dt and dd pair, so rows belong
 * inside a dl.
 */
import { type ReactNode, useId } from "react";
import { Avatar } from "../../ui/avatar";
import { initialOf } from "../../ui/page-classes";

interface DetailsSectionProps {
  readonly title: string;
  readonly children: ReactNode;
}

export function DetailsSection({ title, children }: DetailsSectionProps) {
  // Each section needs an id of its own, since several stand on one page and aria-labelledby must
  // find the right heading.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex min-w-0 flex-col gap-space-8">
      <h2 id={titleId} className="font-semibold text-secondary text-small">
        {title}
      </h2>
      {children}
    </section>
  );
}

/** One thing that is known of the chat, in a description list. */
export function DetailsRow({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <div className="flex min-w-0 gap-space-8">
      <dt className="w-[80px] shrink-0 text-secondary">{label}</dt>
      <dd className="wrap-anywhere flex min-w-0 flex-1 flex-col items-start gap-space-4">{children}</dd>
    </div>
  );
}

export function CoworkerName({ name }: { readonly name: string }) {
  // The avatar is hidden from screen readers because the name beside it already says who it is.
  return (
    <span className="flex min-w-0 max-w-full items-center gap-space-6">
      <span aria-hidden="true" className="flex">
        <Avatar size="sm" initial={initialOf(name)} />
      </span>
      <span className="truncate">{name}</span>
    </span>
  );
}

export const DETAILS_BOX_CLASSES =
  "flex flex-col items-start gap-space-8 rounded-lg border border-subtle bg-surface p-space-12";
