/*
 * Shows a headed section with one card for each row it is given, without filtering them, so the
 * caller decides which apps belong. A card's button takes its label and its start from
 * `signInOffer`, and is disabled with another text while the row is waiting.
 */
import { useId } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { signInOffer } from "../actions/run-action";
import type { EngineStatusRow } from "../status/rows";
import { SignInGuide } from "../status/sign-in-guide";

/** The AI apps at which somebody's work waits for the person's sign-in. */
export function SignedOutEnginesSection({ rows }: { readonly rows: readonly EngineStatusRow[] }) {
  const { text } = useI18n();
  const headingId = useId();
  // Without rows the heading goes too. The return has to stay below the hooks, as React needs the
  // same hooks on each render when the list fills or empties.
  if (rows.length === 0) return null;
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-space-12">
      <h2 id={headingId} className="font-semibold text-subheading">
        {text("needsYou.signedOutHeading", { count: String(rows.length) })}
      </h2>
      {rows.map((row) => (
        <SignedOutEngineCard key={row.id} row={row} />
      ))}
    </section>
  );
}

export function SignedOutEngineCard({ row }: { readonly row: EngineStatusRow }) {
  const { text } = useI18n();
  const { id, name, waiting } = row;
  // `label` is also the tracking name, which stays the same while the button's text says that it
  // waits.
  const { label, start } = signInOffer(id);
  const titleId = useId();
  return (
    <article
      aria-labelledby={titleId}
      className="flex flex-wrap items-center gap-x-space-16 gap-y-space-12 rounded-lg border border-subtle bg-surface p-space-14"
    >
      <div className="flex min-w-0 flex-1 basis-aside gap-space-10">
        <span className="flex h-lh items-center text-accent-text">
          <Icon name="triangle-alert" />
        </span>
        <div className="flex min-w-0 flex-1 flex-col gap-space-2">
          <h3 id={titleId} className="wrap-anywhere font-semibold">
            {text("needsYou.signedOut.title", { engine: name })}
          </h3>
          <p className="text-pretty text-secondary text-small">{text("needsYou.signedOut.body")}</p>
          <SignInGuide row={row} />
        </div>
      </div>
      <Button variant="primary" track={label} disabled={waiting} onClick={start}>
        {text(waiting ? "engines.signedOut.waiting" : label)}
      </Button>
    </article>
  );
}
