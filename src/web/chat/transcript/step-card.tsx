import { type ReactNode, useState } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { useSettings } from "../../stores/records";
import { BaseButton } from "../../ui/button";
import { Disclosure, detailsTrack, RawText } from "../../ui/disclosure";
import { Icon } from "../../ui/icon";
import { AskPreviewBox } from "../wording/ask-preview";
import { isLostBrowserTabGroup } from "../wording/step-runs";
import {
  INTERNAL_STEP_KEYS,
  type PermissionOutcome,
  STEP_SLOT_MARK,
  type StepState,
  stepDetailsText,
  toolStepState,
} from "../wording/step-texts";
import { FileChangeDetails } from "./file-change";
import type { FileRole, StepRecord } from "./model/model";
import { QuestionCard } from "./questions/card";
import { type Density, STEP_DENSITIES, STEP_STATE_ICONS, type StateIcon } from "./step-look";
import { refusedStepTitle, stepNote, stepTitle, type TaskNames } from "./step-notes";

type Text = I18n["text"];

export function StateMark({ look: { icon, colour, spins } }: { readonly look: StateIcon }) {
  return (
    <span className={`flex h-lh items-center ${colour}`}>
      <Icon name={icon} size={14} className={spins ? "animate-spin" : ""} />
    </span>
  );
}

interface StepCardProps {
  readonly summary: string;
  readonly state: StepState;
  readonly details?: ReactNode;
  readonly note?: string | null;
  readonly density?: Density;
}

export function StepCard(props: StepCardProps) {
  const { summary, state, details, note, density = "comfortable" } = props;
  const [expanded, setExpanded] = useState(false);
  const { row, details: inset } = STEP_DENSITIES[density];
  return (
    <div className="overflow-hidden rounded-md border border-subtle bg-surface text-small">
      <BaseButton
        track={detailsTrack(expanded)}
        availableReadOnly
        expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className={`flex w-full px-space-12 text-left transition-colors duration-(--duration-fast) ease-out hover:bg-raised focus-visible:-outline-offset-2 ${row}`}
      >
        <StateMark look={STEP_STATE_ICONS[state]} />
        <span className="flex min-w-0 flex-1 flex-col gap-space-2">
          <span className="wrap-anywhere">{summary}</span>
          {note && <span className="wrap-anywhere text-caption text-secondary">{note}</span>}
        </span>
        <Chevron expanded={expanded} />
      </BaseButton>
      {expanded && details && (
        <div className={`border-subtle border-t pr-space-12 pl-card-indent ${inset}`}>{details}</div>
      )}
    </div>
  );
}

export function Chevron({ expanded }: { readonly expanded: boolean }) {
  return (
    <span className="flex h-lh items-center text-secondary">
      <Icon name={expanded ? "chevron-down" : "chevron-right"} size={14} />
    </span>
  );
}

interface StepLineProps {
  readonly kind: FileRole;
  readonly step: StepRecord;
  readonly agent: string;
  readonly text: Text;
}

/** The coworker wrote one of its own files, which the person need not care about. */
export function StepLine({ kind, step: { preview }, agent, text }: StepLineProps) {
  const label = text(INTERNAL_STEP_KEYS[kind], { agent });
  if (preview)
    return (
      <Disclosure label={label}>
        <AskPreviewBox preview={preview} text={text} />
      </Disclosure>
    );
  return (
    <p className="flex gap-space-6 text-caption text-secondary">
      <span className="flex h-lh items-center">
        <Icon name="check" size={12} />
      </span>
      {label}
    </p>
  );
}

interface StepBodyProps {
  readonly step: StepRecord;
  readonly agent: string;
  readonly taskNames: TaskNames;
  readonly text: Text;
  readonly scheduled: boolean;
  readonly outcome?: PermissionOutcome | undefined;
}

export function StepBody({ step, agent, taskNames, text, scheduled, outcome }: StepBodyProps) {
  const { display_density } = useSettings();
  if (step.questions)
    return (
      <QuestionCard
        questions={step.questions}
        result={step.result}
        failed={step.failed}
        closed={step.result !== null || outcome !== undefined || step.endedAs !== undefined}
        text={text}
      />
    );
  if (step.internal && !step.failed)
    return <StepLine kind={step.internal} step={step} agent={agent} text={text} />;
  const lostBrowserTab = isLostBrowserTabGroup(step, scheduled);
  const isFailed = lostBrowserTab || outcome?.decision === "deny";
  const state = outcome?.unanswered ? "stopped" : isFailed ? "failed" : toolStepState(step);
  const hasDetails = step.result !== null || step.title !== null;
  const summary = refusedStepTitle(step, outcome, agent, text) ?? stepTitle(step, taskNames, text);
  return (
    <StepCard
      summary={summary}
      state={state}
      density={display_density}
      note={stepNote(step, { state, outcome, agent, lostBrowserTab }, text)}
      details={hasDetails && <StepDetails step={step} text={text} />}
    />
  );
}

function StepDetails({ step, text }: { readonly step: StepRecord; readonly text: Text }) {
  const isOwnTool = step.title === null && !step.stoppedByMivo;
  if (isOwnTool && step.kind === "editFiles") return <FileChangeDetails step={step} text={text} />;
  const details = stepDetailsText(step);
  const command = isOwnTool && step.kind === "runCommand" ? step.facts.items[0] : undefined;
  return <RawText text={command ? `$ ${command}\n${details}` : details} />;
}

interface RunningStepsLineProps {
  readonly count: number;
  readonly summary: string;
  readonly text: Text;
}

/** How many steps are done, and the one that runs. */
export function RunningStepsLine({ count, summary, text }: RunningStepsLineProps) {
  const [before = "", after = ""] = text("chat.steps.running", { count, step: STEP_SLOT_MARK }).split(
    STEP_SLOT_MARK,
  );
  return (
    <span className="flex min-w-0 gap-space-6">
      {before !== "" && <span className="shrink-0 whitespace-pre">{before.trimEnd()}</span>}
      <StateMark look={STEP_STATE_ICONS.running} />
      <span className="truncate">{summary}</span>
      {after}
    </span>
  );
}

interface StepRunProps {
  /** Without the step that runs. */
  readonly count: number;
  readonly live?: StepRecord | undefined;
  readonly taskNames: TaskNames;
  readonly text: Text;
  /** The steps, of which there may be thousands, once somebody wants to see them. */
  readonly children: () => ReactNode;
}

/** Steps that followed each other, folded into a line. */
export function StepRun({ count, live, taskNames, text, children }: StepRunProps) {
  const label = live ? (
    <RunningStepsLine count={count} summary={stepTitle(live, taskNames, text)} text={text} />
  ) : (
    text("chat.steps.ran", { count })
  );
  return (
    <Disclosure track="chat.steps.ran" label={label}>
      {children}
    </Disclosure>
  );
}
