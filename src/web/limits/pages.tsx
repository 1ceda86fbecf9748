/*
 * Shows the limits of the coworker in the route under a header with its name. The coworker is
 * looked up in the store by id, and the name found there decides both parts: without one the frame
 * shows a not-found line and the section with the limits is not rendered.
 */
import type { ReactNode } from "react";
import { useI18n } from "../i18n/use-i18n";
import type { CurrentRoute } from "../router/router";
import { useCoworkers } from "../stores/records";
import { Avatar } from "../ui/avatar";
import { PageHeader } from "../ui/page-chrome";
import { initialOf } from "../ui/page-classes";
import { BelowTitleBar } from "../window/chrome";
import { CoworkerLimitsSection } from "./sections";

/**
 * Narrows the route union by its name, so that coworkerId can be read without a check at run time.
 */
type RouteOf<Name extends CurrentRoute["name"]> = Extract<CurrentRoute, { readonly name: Name }>;

/** What a coworker may not do. */
export function CoworkerLimitsPage({ route }: { readonly route: RouteOf<"coworker"> }) {
  const coworker = useCoworkers().find(({ id }) => id === route.coworkerId);
  // Only undefined means not found; both checks below compare with it, so an empty name still
  // counts.
  const name = coworker?.value.name;
  return (
    <LimitsPage name={name}>
      {name !== undefined && <CoworkerLimitsSection name={name} coworkerId={route.coworkerId} />}
    </LimitsPage>
  );
}

interface LimitsPageProps {
  /** Undefined for somebody who is gone. */
  readonly name: string | undefined;
  readonly children: ReactNode;
}

function LimitsPage({ name, children }: LimitsPageProps) {
  const { text } = useI18n();
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-measure flex-col gap-space-28 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        {name === undefined ? (
          <p className="text-secondary">{text("shell.screen.notFound")}</p>
        ) : (
          <PageHeader title={name} avatar={<Avatar initial={initialOf(name)} size="card" />} />
        )}
        {children}
      </div>
    </BelowTitleBar>
  );
}
