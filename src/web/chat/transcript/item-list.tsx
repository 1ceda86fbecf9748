/*
 * Draws what happened in a turn, in order, and keeps long turns cheap to redraw.
 * TranscriptItemList folds the items into entries and cuts these into stretches; the first is
 * drawn outright, the others inside NearView. EntryView hands a folded run to StepRun and a single
 * item to TranscriptItemView, which picks the component by the item's type. A helper item leads
 * back to TranscriptItemList with the helper's own items, so lists can nest.
 */
import { memo, useContext, useMemo, useRef } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { RawText } from "../../ui/disclosure";
import { MessageFocusContext } from "../markdown/search-marks";
import { estimatedHeight } from "../markdown/written-text";
import { helperCardTitle } from "../wording/helper-texts";
import { PermissionInsteadNote } from "../wording/permission-texts";
import { createStepFolder, type ItemEntry } from "../wording/step-runs";
import { permissionOutcome, stepDetailsText } from "../wording/step-texts";
import { DeliveredMessage } from "./delivered-message";
import { EndingNote } from "./ending-note";
import { HelperCard, NoSteps } from "./helper-card";
import { LearningNotice } from "./learning-notice";
import { LimitsBlockedCard } from "./limits-blocked";
import { helperGroupState } from "./model/helper-groups";
import type { HelperGroup, StepItem, TranscriptItem } from "./model/model";
import { keepList } from "./model/remember";
import { NearView } from "./near-view";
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
  /**
   * Together with scheduled it determines the step folder, so a change of either makes a new
   * folder and folds the whole list again.
   */
  readonly running: boolean;
  /** The chat is a scheduled task's run. */
  readonly scheduled: boolean;
  readonly agent: string;
  readonly taskNames: TaskNames;
  readonly text: I18n["text"];
  readonly formatTime: (date: Date) => string;
  /** Quotes what the person selected of an answer. */
  readonly onQuote?: ((text: string) => void) | undefined;
}

interface TranscriptItemListProps extends ItemContext {
  readonly items: readonly TranscriptItem[];
}

/** What a coworker did and said in a turn, in its order. */
export const TranscriptItemList = memo(function TranscriptItemList(props: TranscriptItemListProps) {
  // The rest object is new on each render, but it is spread into single props again further down,
  // so memo compares its values and not the object.
  const { items, ...context } = props;
  const { scheduled, running } = context;
  const fold = useMemo(() => createStepFolder(scheduled, running), [scheduled, running]);
  const entries = useMemo(() => fold(items), [fold, items]);
  // A stretch that holds a text with the focused seq is passed to NearView as wanted, wherever it
  // stands in the turn.
  const focus = useContext(MessageFocusContext);
  // No entries means no stretches, so first falls back to an empty list and the container hides
  // itself through its empty class. As the first stretch goes without NearView, a turn of up to 40
  // entries is drawn whole.
  const [first = [], ...others] = useStretches(entries);
  return (
    <div className="flex min-w-0 flex-col gap-space-12 empty:hidden">
      {first.map((entry) => (
        <EntryView key={keyOf(entry)} {...context} entry={entry} />
      ))}
      {others.map((stretch, index) => (
        <NearView
          // biome-ignore lint/suspicious/noArrayIndexKey: stretches are only added.
          key={index}
          estimate={stretch.reduce((height, entry) => height + estimatedEntryHeight(entry), 0)}
          startsNear={index >= others.length - 2}
          isWanted={focus !== null && stretch.some((entry) => holds(entry, focus.seq))}
        >
          <Stretch {...context} entries={stretch} />
        </NearView>
      ))}
    </div>
  );
});

/** So many entries are drawn, or left out, together. */
const STRETCH = 40;

/** A long turn in pieces, each of which stays the same while nothing in it changes. */
function useStretches(entries: readonly ItemEntry[]): readonly (readonly ItemEntry[])[] {
  // Remembers the stretches of the last computation for keepList to compare with. It is a ref
  // because storing them must not cause another render.
  const known = useRef<readonly (readonly ItemEntry[])[]>([]);
  return useMemo(() => {
    const count = Math.ceil(entries.length / STRETCH);
    // With 95 entries this makes stretches of 40, 40 and 15. Each is compared with the earlier one
    // at the same index; where keepList hands that one back, the memo on Stretch can skip it.
    // Entries added at the end leave the earlier boundaries in place.
    known.current = Array.from({ length: count }, (_, index) =>
      keepList(known.current[index], entries.slice(index * STRETCH, (index + 1) * STRETCH)),
    );
    return known.current;
  }, [entries]);
}

const GAP = 12;
const FOLDED = 20;
/**
 * Only a text is estimated by its content; any other entry, a card included, counts as 12 + 20 =
 * 32. A stretch of 40 such entries is therefore announced to NearView as 1280.
 */
const estimatedEntryHeight = (entry: ItemEntry): number =>
  GAP + (entry.type === "item" && entry.item.type === "text" ? estimatedHeight(entry.item.text) : FOLDED);

/**
 * Just single text items can match, so a seq that belongs to a step or lies in a folded run does
 * not make its stretch wanted. A text may have several sources, and one match is enough.
 */
const holds = (entry: ItemEntry, seq: number): boolean =>
  entry.type === "item" &&
  entry.item.type === "text" &&
  entry.item.sources.some((source) => source.seq === seq);

const keyOf = (entry: ItemEntry): string => (entry.type === "item" ? entry.item.key : entry.key);

interface StretchProps extends ItemContext {
  readonly entries: readonly ItemEntry[];
}

/**
 * The memo helps only while entries keeps its identity, which is why useStretches goes through
 * keepList.
 */
const Stretch = memo(function Stretch({ entries, ...context }: StretchProps) {
  return (
    <div className="flex min-w-0 flex-col gap-space-12">
      {entries.map((entry) => (
        <EntryView key={keyOf(entry)} {...context} entry={entry} />
      ))}
    </div>
  );
});

interface EntryViewProps extends ItemContext {
  readonly entry: ItemEntry;
}

const EntryView = memo(function EntryView({ entry, ...context }: EntryViewProps) {
  if (entry.type === "item") return <TranscriptItemView {...context} item={entry.item} />;
  // The live step goes to StepRun by itself and is taken off the count: five steps with a live one
  // give 4. The children are a function, so the elements for the steps are created only when
  // StepRun calls it.
  const { steps, live } = entry;
  return (
    <StepRun
      count={steps.length - (live ? 1 : 0)}
      live={live?.step}
      taskNames={context.taskNames}
      text={context.text}
    >
      {() => steps.map((step) => <TranscriptItemView key={step.key} {...context} item={step} />)}
    </StepRun>
  );
});

interface TranscriptItemViewProps extends ItemContext {
  readonly item: TranscriptItem;
}

export const TranscriptItemView = memo(function TranscriptItemView({
  item,
  ...context
}: TranscriptItemViewProps) {
  const { agent, text, formatTime, locked } = context;
  switch (item.type) {
    case "text":
      // Only an undefined subject makes this a plain answer; an empty one still leads to the team
      // message below. Quoting is withheld while the text is streaming or the chat is locked.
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
      return <LimitsBlockedCard refusal={item.refusal} agent={agent} text={text} />;
    case "helper":
      return <HelperItem {...context} helper={item.helper} />;
    case "input":
      return <DeliveredMessage {...context} message={item.message} />;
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

/**
 * A pending permission takes the place of its step. This is checked first because the next check
 * hides a step whose permission is undecided and which has neither a result nor an end, and that
 * could also hold for a pending one. Otherwise the step is drawn, with the outcome of its
 * permission if it had one.
 */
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
  // The context is passed on as it is, so the nested list folds by the chat's running flag and not
  // by the helper's state, unlike in HelperSessionCard. The state only decides the badge and
  // whether an empty card says that there are no steps yet.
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
