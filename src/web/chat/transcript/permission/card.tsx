import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import type { I18n } from "../../../i18n/use-i18n";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../../../ui/button";
import { focusElement } from "../../../ui/focus";
import { Icon } from "../../../ui/icon";
import { NavLink } from "../../../ui/nav-link";
import { ShieldNote } from "../../../ui/shield-note";
import { AskPreviewBox, askText } from "../../tools/ask-text";
import {
  deniedPermissionSummary,
  FolderConfirmationBody,
  folderConfirmationTitle,
  joinLines,
  PermissionInsteadNote,
  PermissionLimitNote,
} from "../../tools/permission-texts";
import {
  kindFactValues,
  kindTextValues,
  permissionApprovedKey,
  permissionAskKey,
} from "../../tools/step-keys";
import { Disclosure, RawText } from "../disclosure";
import type { PermissionRecord } from "../model";
import { QuestionCard } from "../questions/card";

type Text = I18n["text"];

interface PromptCardProps {
  readonly label?: string;
  readonly meta?: ReactNode;
  readonly children: ReactNode;
}

/** The frame of something that needs the person's answer. */
export function PromptCard({ label, meta, children }: PromptCardProps) {
  return (
    <article
      aria-label={label}
      className="flex flex-col gap-space-12 rounded-lg border border-accent bg-accent-soft px-space-16 py-space-14"
    >
      {meta && <div className="text-caption text-secondary">{meta}</div>}
      {children}
    </article>
  );
}

/** What stands below a headline, in line with its words. */
const INDENT = "pl-space-24 phone:pl-0";

interface Details {
  readonly text: string;
  readonly showLabel: string;
  readonly hideLabel: string;
}

export function AskDetails({ details: { text, showLabel, hideLabel } }: { readonly details: Details }) {
  return (
    <Disclosure label={(expanded) => (expanded ? hideLabel : showLabel)}>
      <RawText text={text} scrolls />
    </Disclosure>
  );
}

interface ApproveDenyButtonsProps {
  readonly approveLabel: string;
  readonly denyLabel: string;
  readonly onApprove: () => void;
  readonly onDeny: () => void;
  readonly disabled?: boolean;
  readonly waiting?: string | undefined;
  readonly children?: ReactNode;
}

export function ApproveDenyButtons(props: ApproveDenyButtonsProps) {
  const { approveLabel, denyLabel, onApprove, onDeny, disabled, waiting, children } = props;
  return (
    <div className={`flex flex-wrap items-center gap-x-space-12 gap-y-space-8 ${INDENT}`}>
      <div className="flex gap-space-8">
        <Button variant="primary" track="common.approve" disabled={disabled} onClick={onApprove}>
          {approveLabel}
        </Button>
        <Button variant="secondary" track="common.deny" disabled={disabled} onClick={onDeny}>
          {denyLabel}
        </Button>
      </div>
      {waiting !== undefined && (
        <span role="status" className="text-caption text-secondary">
          {waiting}
        </span>
      )}
      {children}
    </div>
  );
}

export interface InsteadAction {
  readonly label: string;
  readonly fieldLabel: string;
  readonly placeholder: string;
  readonly sendLabel: string;
  readonly cancelLabel: string;
  readonly onSend: (text: string) => void;
}

export function insteadLabels(
  text: Text,
  agent: string,
  onSend: (text: string) => void,
  helper = false,
): InsteadAction {
  return {
    label: text(helper ? "chat.permission.helperInstead" : "chat.permission.instead", { agent }),
    fieldLabel: text(helper ? "chat.permission.helperInsteadField" : "chat.permission.insteadField", {
      agent,
    }),
    placeholder: text("chat.permission.insteadPlaceholder"),
    sendLabel: text("chat.permission.insteadSend"),
    cancelLabel: text("common.cancel"),
    onSend,
  };
}

interface InsteadReplyProps {
  readonly action: InsteadAction;
  readonly disabled?: boolean;
}

/** The third way to answer: no, and what to do instead. */
export function InsteadReply({ action, disabled = false }: InsteadReplyProps) {
  const [written, setWritten] = useState<string | null>(null);
  const field = useRef<HTMLInputElement>(null);
  const isOpen = written !== null;
  useEffect(() => {
    if (isOpen) focusElement(field.current);
  }, [isOpen]);

  if (!isOpen)
    return (
      <BaseButton
        track="chat.permission.instead"
        disabled={disabled}
        onClick={() => setWritten("")}
        className={`mivo-touch wrap-anywhere text-left ${LINK_BUTTON_CLASSES}`}
      >
        {action.label}
      </BaseButton>
    );
  const instructions = written.trim();
  const send = () => {
    if (instructions !== "" && !disabled) action.onSend(instructions);
  };
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  return (
    <div className="flex basis-full flex-wrap items-center gap-space-8">
      <input
        ref={field}
        type="text"
        value={written}
        aria-label={action.fieldLabel}
        placeholder={action.placeholder}
        onChange={({ target }) => setWritten(target.value)}
        onKeyDown={sendOnEnter}
        className="h-control min-w-0 flex-1 rounded-md border border-control bg-surface px-space-14 text-body placeholder:text-secondary phone:basis-full pointer-coarse:text-field-touch"
      />
      <Button
        variant="primary"
        track="chat.permission.insteadSend"
        disabled={disabled || instructions === ""}
        onClick={send}
      >
        {action.sendLabel}
      </Button>
      <Button variant="secondary" track="common.cancel" onClick={() => setWritten(null)}>
        {action.cancelLabel}
      </Button>
    </div>
  );
}

interface PendingPrompt extends Omit<ApproveDenyButtonsProps, "children"> {
  readonly state: "pending";
  readonly headline: ReactNode;
  readonly note?: ReactNode;
  readonly items?: readonly string[];
  readonly preview?: ReactNode;
  readonly details?: Details | undefined;
  readonly instead?: InsteadAction | undefined;
}

interface BlockedPrompt {
  readonly state: "blocked";
  readonly title: string;
  readonly detail: string;
  readonly actions?: ReactNode;
  readonly limits: { readonly label: string; readonly href: string };
}

interface ExpiredPrompt {
  readonly state: "expired";
  readonly summary: string;
}

interface DecidedPrompt {
  readonly state: "approved" | "denied";
  readonly summary: string;
  readonly time: string;
}

export function PermissionPrompt(props: PendingPrompt | BlockedPrompt | ExpiredPrompt | DecidedPrompt) {
  switch (props.state) {
    case "pending":
      return <PendingCard {...props} />;
    case "blocked":
      return <BlockedCard {...props} />;
    case "expired":
      return (
        <RecordLine icon="clock" colour="text-secondary">
          {props.summary}
        </RecordLine>
      );
    case "approved":
      return (
        <RecordLine icon="shield-check" colour="text-success" time={props.time}>
          {props.summary}
        </RecordLine>
      );
    case "denied":
      return (
        <RecordLine icon="x" colour="text-secondary" time={props.time}>
          {props.summary}
        </RecordLine>
      );
  }
}

function PendingCard({ headline, note, items = [], preview, details, instead, ...buttons }: PendingPrompt) {
  const hasBody = Boolean(note || preview || details) || items.length > 0;
  return (
    <PromptCard>
      <ShieldNote>{headline}</ShieldNote>
      {hasBody && (
        <div className={`flex min-w-0 flex-col gap-space-10 text-small ${INDENT}`}>
          {note}
          {items.length > 0 && (
            <ul className="list-disc pl-space-20 text-secondary">
              {items.map((item) => (
                <li key={item} className="wrap-anywhere">
                  {item}
                </li>
              ))}
            </ul>
          )}
          {preview}
          {details && <AskDetails details={details} />}
        </div>
      )}
      <ApproveDenyButtons {...buttons}>
        {instead && <InsteadReply action={instead} disabled={buttons.disabled === true} />}
      </ApproveDenyButtons>
    </PromptCard>
  );
}

function BlockedCard({ title, detail, actions, limits }: BlockedPrompt) {
  return (
    <div
      role="status"
      className="flex gap-space-10 rounded-lg border border-danger bg-danger-soft px-space-16 py-space-12"
    >
      <span className="flex h-lh items-center text-danger">
        <Icon name="ban" />
      </span>
      <div className="flex min-w-0 flex-col items-start gap-space-6">
        <p className="wrap-anywhere font-semibold">{title}</p>
        <p className="wrap-anywhere text-small">{detail}</p>
        {actions && <div className="flex flex-wrap gap-space-8">{actions}</div>}
        <NavLink href={limits.href} track="chat.blocked.seeLimits" className={LINK_BUTTON_CLASSES}>
          {limits.label}
        </NavLink>
      </div>
    </div>
  );
}

interface RecordLineProps {
  readonly icon: "clock" | "shield-check" | "x";
  readonly colour: string;
  readonly time?: string;
  readonly children: ReactNode;
}

/** What became of a request, in a line. */
function RecordLine({ icon, colour, time, children }: RecordLineProps) {
  return (
    <p className="flex gap-space-8 text-small">
      <span className={`flex h-lh items-center ${colour}`}>
        <Icon name={icon} size={14} />
      </span>
      <span className="wrap-anywhere min-w-0 text-secondary">{children}</span>
      {time !== undefined && (
        <span className="ml-auto shrink-0 text-caption text-secondary leading-lh">{time}</span>
      )}
    </p>
  );
}

/** Who asks, as the texts name them. */
const askerOf = ({ helper }: Pick<PermissionRecord, "helper">, agent: string, text: Text) =>
  helper ? text("chat.helper.asker", { agent }) : agent;

type AskedThing = Pick<
  PermissionRecord,
  "kind" | "facts" | "ask" | "folderConfirmation" | "limitId" | "input"
> & { readonly tool?: string };

/** Says what is asked for; `asker` is who asks. */
function requestContent(item: AskedThing, asker: string, text: Text) {
  const { kind, facts, ask, folderConfirmation, limitId, tool = "", input } = item;
  const details: Details | undefined =
    input === ""
      ? undefined
      : {
          text: joinLines(tool, input),
          showLabel: text("chat.ask.showDetails"),
          hideLabel: text("chat.ask.hideDetails"),
        };
  if (folderConfirmation)
    return {
      headline: folderConfirmationTitle(folderConfirmation, text),
      note: <FolderConfirmationBody confirmation={folderConfirmation} text={text} />,
      details,
    };
  const note = limitId !== undefined && <PermissionLimitNote limitId={limitId} text={text} />;
  if (ask.type === "count")
    return {
      headline: text(permissionAskKey(kind), kindTextValues(kind, asker, facts)),
      note,
      items: facts.items,
      details,
    };
  return {
    headline: askText(ask, asker, text),
    note,
    preview: ask.preview && <AskPreviewBox preview={ask.preview} text={text} />,
    details,
  };
}

interface PermissionDetailsProps {
  readonly item: AskedThing & { readonly agent: string };
  readonly text: Text;
}

/** A request without its buttons. */
export function PermissionDetails({ item, text }: PermissionDetailsProps) {
  const { headline, note, items = [], preview, details } = requestContent(item, item.agent, text);
  return (
    <>
      <ShieldNote>{headline}</ShieldNote>
      {note}
      {items.length > 0 && <p className="wrap-anywhere text-secondary text-small">{items.join(", ")}</p>}
      {preview}
      {details && <AskDetails details={details} />}
    </>
  );
}

interface PermissionCardProps {
  readonly permission: PermissionRecord;
  readonly agent: string;
  readonly text: Text;
  readonly disabled: boolean;
  readonly onApprove: () => void;
  readonly onDeny: () => void;
  readonly onInstead?: ((text: string) => void) | undefined;
}

export function PermissionCard(props: PermissionCardProps) {
  const { permission, agent, text, onInstead, ...answers } = props;
  const { questions, waiting, folderConfirmation, helper } = permission;
  const content = requestContent(permission, askerOf(permission, agent, text), text);
  return (
    <PermissionPrompt
      state="pending"
      {...content}
      {...answers}
      preview={
        questions ? <QuestionCard questions={questions} closed={false} text={text} /> : content.preview
      }
      approveLabel={text("common.approve")}
      denyLabel={text("common.deny")}
      waiting={waiting === 0 ? undefined : text("chat.permission.waiting", { count: waiting })}
      instead={onInstead && !folderConfirmation ? insteadLabels(text, agent, onInstead, helper) : undefined}
    />
  );
}

/** A request, whatever became of it. */
export function PermissionItem({ time, ...props }: PermissionCardProps & { readonly time: string }) {
  const { permission, agent, text, disabled } = props;
  const { decision, kind, facts, questions, native, pending, waiting } = permission;
  const asker = askerOf(permission, agent, text);
  if (permission.parentAnswered && decision !== null) {
    const isApproved = decision === "allow";
    const summary = text(isApproved ? "chat.permission.parentApproved" : "chat.permission.parentDenied", {
      agent: asker,
    });
    return <PermissionPrompt state={isApproved ? "approved" : "denied"} summary={summary} time={time} />;
  }
  if (native)
    return <QuestionCard native={native} agent={asker} text={text} disabled={disabled} waiting={waiting} />;
  if (questions && (!pending || decision !== null))
    return (
      <QuestionCard questions={questions} closed={disabled || !pending || decision !== null} text={text} />
    );
  switch (decision) {
    case "allow":
      return (
        <PermissionPrompt
          state="approved"
          summary={text(permissionApprovedKey(kind), kindFactValues(kind, facts))}
          time={time}
        />
      );
    case "deny":
      return (
        <>
          <PermissionPrompt
            state="denied"
            summary={deniedPermissionSummary({ permission, text, time })}
            time={time}
          />
          <PermissionInsteadNote permission={permission} text={text} />
        </>
      );
    case null:
      return <PermissionCard {...props} />;
  }
}

/** How a transcript answers requests. A helper's session is named, the chat's own is not. */
export interface PermissionHandlers {
  readonly locked: boolean;
  /** The request that is being answered. */
  readonly answering: string | null;
  readonly onApprove: (requestId: string, session?: string) => void;
  readonly onDeny: (requestId: string, session?: string) => void;
  readonly onInstead?: ((requestId: string, text: string, session?: string) => void) | undefined;
}

interface PermissionGroupProps extends PermissionHandlers {
  readonly permission: PermissionRecord;
  /** The helper's session that asked. */
  readonly target?: string;
  readonly agent: string;
  readonly text: Text;
  readonly formatTime: (date: Date) => string;
}

/** A request at its place in the transcript. */
export function PermissionGroup(props: PermissionGroupProps) {
  const { permission, target, agent, text, formatTime, locked, answering, onApprove, onDeny, onInstead } =
    props;
  const { requestId, pending, at } = permission;
  const session = target === undefined ? [] : ([target] as const);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would take its controls' state over.
    <div role="group" aria-label={text("chat.permission.groupLabel")} className="flex flex-col gap-space-4">
      <PermissionItem
        permission={permission}
        agent={agent}
        text={text}
        time={formatTime(new Date(at))}
        disabled={locked || answering === requestId || !pending}
        onApprove={() => onApprove(requestId, ...session)}
        onDeny={() => onDeny(requestId, ...session)}
        onInstead={onInstead && ((instructions) => onInstead(requestId, instructions, ...session))}
      />
    </div>
  );
}
