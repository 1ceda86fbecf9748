/*
 * Draws the dashed card that stands for a helper's work, and the text of the task a helper was
 * given. HelperCard keeps its own open state behind a header button and mounts its children only
 * while open, whereas the ask is drawn outside that condition. HelperTaskText has a separate open
 * state and offers its button only when isLongHelperTask says that the task is long.
 */
import { type ReactNode, useId, useState } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { StatusBadge } from "../../ui/badge";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { detailsTrack } from "../../ui/disclosure";
import { MessageMarkdown } from "../markdown/text";
import { HELPER_STATE_ICONS, HELPER_STATE_TONES, isLongHelperTask } from "../wording/helper-texts";
import type { HelperGroupState } from "./model/helper-groups";
import { Chevron, StateMark } from "./step-card";

type Text = I18n["text"];

interface HelperCardProps {
  readonly title: string;
  readonly state: HelperGroupState;
  /** The AI app, where it is another than the coworker's. */
  readonly engine?: string | null | undefined;
  /** What the helper needs of the person; it shows whether or not the card is open. */
  readonly ask?: ReactNode;
  readonly text: Text;
  /**
   * The caller creates these elements even while the card is closed; only mounting them waits
   * until it is open.
   */
  readonly children: ReactNode;
}

/** What a helper did on the coworker's behalf. */
export function HelperCard({ title, state, engine, ask, text, children }: HelperCardProps) {
  // Local to the card, so it starts closed on each mount. Closing it unmounts the children, and
  // with them any state they hold.
  const [expanded, setExpanded] = useState(false);
  // Ties the section's accessible name to the title span, with an id that stays distinct where
  // several cards share the page.
  const titleId = useId();
  return (
    <section
      aria-labelledby={titleId}
      className="overflow-hidden rounded-lg border border-strong border-dashed text-small"
    >
      <BaseButton
        track={detailsTrack(expanded)}
        availableReadOnly
        expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="flex w-full flex-wrap gap-x-space-12 gap-y-space-4 px-space-12 py-space-10 text-left transition-colors duration-(--duration-fast) ease-out hover:bg-raised focus-visible:-outline-offset-2"
      >
        <span className="flex min-w-aside flex-1 gap-space-12 phone:min-w-0 phone:basis-full">
          <StateMark look={HELPER_STATE_ICONS[state]} />
          <span id={titleId} className="wrap-anywhere min-w-0">
            {title}
          </span>
        </span>
        <span className="ml-auto flex items-center gap-space-8">
          {engine && (
            <span className="text-caption text-secondary">{text("chat.helperChatEngine", { engine })}</span>
          )}
          <StatusBadge label={text("chat.helperCard.state", { state })} tone={HELPER_STATE_TONES[state]} />
          <Chevron expanded={expanded} />
        </span>
      </BaseButton>
      {ask && <div className="px-space-12 pb-space-12">{ask}</div>}
      {expanded && (
        <div className="flex flex-col gap-space-12 border-subtle border-t px-space-12 py-space-12">
          {children}
        </div>
      )}
    </section>
  );
}

/** Stands in the card of a helper that works but has done nothing to show yet. */
export const NoSteps = ({ text }: { readonly text: Text }) => (
  <p className="text-caption text-secondary">{text("chat.helperCard.noSteps")}</p>
);

/** What a helper was asked to do; a long task shows its beginning. */
export function HelperTaskText({ task, text }: { readonly task: string; readonly text: Text }) {
  const [expanded, setExpanded] = useState(false);
  const id = useId();
  // Decides both the clipping and the button. Clipping is by height alone, to 12 line heights, so
  // the whole task is in the page even while folded.
  const isLong = isLongHelperTask(task);
  // Serves as the button's label and as its tracking name, so both tell what the next press does.
  const key = expanded ? "chat.helperTask.showLess" : "chat.helperTask.showAll";
  return (
    <div className="flex flex-col items-start gap-space-8">
      <div id={id} className={`w-full ${isLong && !expanded ? "max-h-[12lh] overflow-hidden" : ""}`}>
        <MessageMarkdown text={task} />
      </div>
      {isLong && (
        <BaseButton
          track={key}
          availableReadOnly
          expanded={expanded}
          controls={id}
          onClick={() => setExpanded(!expanded)}
          className={LINK_BUTTON_CLASSES}
        >
          {text(key)}
        </BaseButton>
      )}
    </div>
  );
}
