/*
 * Draws a centred notice: a picture on top, a title with an optional body below it, and an
 * optional button with a badge beside it. `EmptyState` chooses between the mascot and a plain
 * disc, and leaves the words to `EmptyWords`. With `reserveSpaceFor`, both sets of words share one
 * grid cell, the other set invisible, so the cell is as large as the larger one and a change of
 * words moves nothing.
 */
import type { ReactNode } from "react";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { Button } from "./button";
import { MascotIllustration } from "./mascot/pictures";
import type { MascotPose } from "./mascot/poses";
import { SCREEN_BODY_CLASS, SCREEN_TITLE_CLASS } from "./page-classes";

interface EmptyStateAction {
  readonly label: string;
  readonly track: MessageKey;
  readonly onClick: () => void;
  /**
   * "primary" when left out. "secondary" also gets the smaller "md" button instead of "lg".
   */
  readonly variant?: "primary" | "secondary";
  /** Stays usable while the page shows its read-only copy. */
  readonly availableReadOnly?: boolean;
  /** Stands beside the button. */
  readonly badge?: ReactNode;
}

interface Words {
  readonly title: string;
  readonly body?: ReactNode;
}

interface EmptyStateProps extends Words {
  /** "clear" is good news, "dashed" the place of what the person may add. */
  readonly tone?: "clear" | "dashed";
  /**
   * Wins over `icon`: with a pose the disc is not drawn at all.
   */
  readonly pose?: MascotPose;
  /** Stands in a disc where no mascot does. */
  readonly icon?: ReactNode;
  /**
   * Reaches only the mascot; the disc has one fixed size.
   */
  readonly size?: "empty" | "emptySm";
  readonly action?: EmptyStateAction;
  /** Other words that the state will have in turn: nothing moves then. */
  readonly reserveSpaceFor?: Words;
}

/**
 * `tone` has to stand before `size` here, because the default of `size` reads it: "dashed" gives
 * "emptySm", "clear" or no tone gives "empty".
 */
export function EmptyState({
  tone,
  pose,
  icon,
  size = tone === "dashed" ? "emptySm" : "empty",
  title,
  body,
  action,
  reserveSpaceFor,
}: EmptyStateProps) {
  // Only words that may change in place are announced.
  const words = <EmptyWords title={title} body={body} announced={reserveSpaceFor !== undefined} />;
  return (
    <div
      className={`flex flex-col items-center gap-space-20 text-center ${tone === "dashed" ? "rounded-xl border border-strong border-dashed p-space-32 phone:px-space-16" : ""}`}
    >
      {pose ? (
        <MascotIllustration
          pose={pose}
          size={size}
          className={`max-w-full ${reserveSpaceFor ? "aspect-16/9" : ""}`}
        />
      ) : (
        <span
          aria-hidden="true"
          className={`flex size-empty-icon items-center justify-center rounded-full ${tone === "clear" ? "bg-success-soft text-success" : "bg-accent-soft text-accent-text"}`}
        >
          {icon}
        </span>
      )}
      {reserveSpaceFor ? (
        <div className="grid justify-items-center">
          <div className="col-start-1 row-start-1">{words}</div>
          <div aria-hidden="true" className="invisible col-start-1 row-start-1">
            <p className={SCREEN_TITLE_CLASS}>{reserveSpaceFor.title}</p>
            <p className={`mt-space-8 ${SCREEN_BODY_CLASS}`}>{reserveSpaceFor.body}</p>
            <div className="h-control" />
          </div>
        </div>
      ) : (
        words
      )}
      {action && (
        <div className="flex max-w-full flex-wrap items-center justify-center gap-space-10">
          <Button
            variant={action.variant ?? "primary"}
            size={action.variant === "secondary" ? "md" : "lg"}
            track={action.track}
            availableReadOnly={action.availableReadOnly}
            onClick={action.onClick}
          >
            {action.label}
          </Button>
          {action.badge}
        </div>
      )}
    </div>
  );
}

/**
 * `body` ends up inside a paragraph, so it has to be inline content. Without it the paragraph is
 * left out, and the gap with it.
 */
function EmptyWords({ title, body, announced }: Words & { readonly announced: boolean }) {
  return (
    <div className="flex flex-col items-center gap-space-8">
      <h2 aria-live={announced ? "polite" : undefined} className={SCREEN_TITLE_CLASS}>
        {title}
      </h2>
      {body && <p className={SCREEN_BODY_CLASS}>{body}</p>}
    </div>
  );
}
