import { memo, useMemo } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { RawText } from "../../ui/disclosure";
import { helperCardTitle } from "../wording/helper-texts";
import { PermissionInsteadNote } from "../wording/permission-texts";
import { groupSteps } from "../wording/step-runs";
import { permissionOutcome, stepDetailsText } from "../wording/step-texts";
import { DeliveredMessage } from "./delivered-message";
import { EndingNote } from "./ending-note";
import { HelperCard, NoSteps } from "./helper-card";
import { LearningNotice } from "./learning-notice";
import { LimitsBlockedCard } from "./limits-blocked";
import { helperGroupState } from "./model/helper-groups";
import type { HelperGroup, StepItem, TranscriptItem } from "./model/model";
import { PermissionGroup, type PermissionHandlers } from "./permission/card";
import { QuotableMessage } from "./quote/quotable-message";
import { StepBody, StepRun } from "./step-card";
import type { TaskNames } from "./step-notes";
import { TeamExcerpts } from "./team-excerpts";
import { TeamMessageBody } from "./team-message";
import { TextItem } from "./text-item";

/**
 * What all items of a chat are drawn with. Each value must stay the same while it says the same, so that only what
 * changed is drawn again.
 */
export interface ItemContext extends PermissionHandlers {
  readonly running: boolean;
  /** The chat is a scheduled task's run. */
  readonly scheduled: boolean;
  readonly agent: string;
  readonly taskNames: TaskNames;
  readonly text: I18n["text"];
  readonly formatTime: (date: Date) => string;
  /** Where a limit stands, by its text. */
  readonly limitsHref: (limit: string) => string;
  /** Quotes what the person selected of an answer. */
  readonly onQuote?: ((text: string) => void) | undefined;
}

interface TranscriptItemListProps extends ItemContext {
  readonly items: readonly TranscriptItem[];
}

/** What a coworker did and said in a turn, in its order. */
export const TranscriptItemList = memo(function TranscriptItemList(props: TranscriptItemListProps) {
  const { items, ...context } = props;
  const { scheduled, running, taskNames, text } = context;
  const entries = useMemo(() => groupSteps(items, scheduled, running), [items, scheduled, running]);
  return (
    <div className="flex min-w-0 flex-col gap-space-12 empty:hidden">
      {entries.map((entry) =>
        entry.type === "item" ? (
          <TranscriptItemView key={entry.item.key} {...context} item={entry.item} />
        ) : (
          <StepRun
            key={entry.key}
            count={entry.steps.length - (entry.live ? 1 : 0)}
            live={entry.live?.step}
            taskNames={taskNames}
            text={text}
          >
            {entry.steps.map((step) => (
              <TranscriptItemView key={step.key} {...context} item={step} />
            ))}
          </StepRun>
        ),
      )}
    </div>
  );
});

interface TranscriptItemViewProps extends ItemContext {
  readonly item: TranscriptItem;
}

export const TranscriptItemView = memo(function TranscriptItemView({
  item,
  ...context
}: TranscriptItemViewProps) {
  const { running, agent, text, formatTime, locked } = context;
  switch (item.type) {
    case "text":
      if (item.subject === undefined)
        return (
          <QuotableMessage
            name={agent}
            label={text("chat.quoteReply.action")}
            onQuote={item.streaming || locked ? undefined : context.onQuote}
          >
            <TextItem item={item} />
          </QuotableMessage>
        );
      return (
        <TeamMessageBody
          body={item.text}
          subject={item.subject}
          showDetails={text("chat.ask.showDetails")}
          hideDetails={text("chat.ask.hideDetails")}
        />
      );
    case "step":
      return <StepItemView {...context} item={item} />;
    case "permission":
      return <PermissionGroup {...context} permission={item.permission} />;
    case "refusal":
      return (
        <LimitsBlockedCard
          refusal={item.refusal}
          agent={agent}
          text={text}
          limitsHref={context.limitsHref(item.refusal.limit)}
        />
      );
    case "helper":
      return <HelperItem {...context} helper={item.helper} />;
    case "input":
      return (
        <DeliveredMessage
          message={item.message}
          running={running}
          agent={agent}
          text={text}
          formatTime={formatTime}
          locked={locked}
        />
      );
    case "ending":
      return <EndingNote item={item} text={text} />;
    case "talk":
      return (
        <TeamExcerpts
          excerpts={item.excerpts}
          lead={item.lead}
          agent={agent}
          text={text}
          formatTime={formatTime}
        />
      );
    case "history":
      return <LearningNotice event={item.event} coworkerId={item.coworkerId} agent={agent} text={text} />;
    // The turn draws saved tasks itself.
    case "savedTask":
      return null;
  }
});

function StepItemView({ item: { step, permission }, ...context }: ItemContext & { readonly item: StepItem }) {
  const { agent, taskNames, text, scheduled, formatTime } = context;
  if (permission?.pending) return <PermissionGroup {...context} permission={permission} />;
  // Its turn to be asked for has not come.
  if (permission?.decision === null && step.result === null && !step.endedAs) return null;
  return (
    <>
      <StepBody
        step={step}
        agent={agent}
        taskNames={taskNames}
        text={text}
        scheduled={scheduled}
        outcome={permission ? permissionOutcome(permission, formatTime) : undefined}
      />
      {permission && <PermissionInsteadNote permission={permission} text={text} />}
    </>
  );
}

/** A helper that the AI app itself started. */
export function HelperItem({ helper, ...context }: ItemContext & { readonly helper: HelperGroup }) {
  const { agent, text } = context;
  return (
    <HelperCard
      title={helperCardTitle(text, agent, helper.task)}
      state={helperGroupState(helper)}
      ask={helper.ask && <PermissionGroup {...context} permission={helper.ask} />}
      text={text}
    >
      {helper.items.length === 0 ? (
        helperGroupState(helper) === "working" && <NoSteps text={text} />
      ) : (
        <TranscriptItemList {...context} items={helper.items} />
      )}
      <RawText text={stepDetailsText(helper.step)} />
    </HelperCard>
  );
}
