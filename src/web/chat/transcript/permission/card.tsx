import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useContext, useEffect, useRef } from "react";
import type { I18n } from "../../../i18n/use-i18n";
import { AskPreviewBox } from "../../wording/ask-preview";
import {
  answeredText,
  deniedPermissionSummary,
  FolderConfirmationBody,
  joinLines,
  PermissionInsteadNote,
  PermissionLimitNote,
} from "../../wording/permission-texts";
import { permissionApprovedKey, permissionUnansweredKey } from "../../wording/step-keys";
import type { PermissionRecord } from "../model/model";
import { QuestionCard } from "../questions/card";
import { TranscriptScrollContext } from "../scroll";
import { askerOf, headlineOf } from "./headline";
import { Asked, type Details, type InsteadAction, PermissionPrompt } from "./prompt";

type Text = I18n["text"];

type AskedThing = Pick<
  PermissionRecord,
  "kind" | "facts" | "ask" | "folderConfirmation" | "limitId" | "input"
> & { readonly tool?: string };

/** Says what is asked for; `asker` is who asks. */
function requestContent(item: AskedThing, asker: string, text: Text) {
  const headline = headlineOf(item, asker, text);
  // What the person says yes to is a stranger's words, and has to read as it is.
  const { facts, ask, tool, input } = withAllHiddenShown({
    facts: item.facts,
    ask: item.ask,
    tool: item.tool ?? "",
    input: item.input,
  });
  const details: Details | undefined =
    input === ""
      ? undefined
      : {
          text: joinLines(tool, input),
          showLabel: text("chat.ask.showDetails"),
          hideLabel: text("chat.ask.hideDetails"),
        };
  const preview = ask.type !== "count" && ask.preview && <AskPreviewBox preview={ask.preview} text={text} />;
  if (item.folderConfirmation)
    return {
      headline,
      note: <FolderConfirmationBody confirmation={item.folderConfirmation} text={text} />,
      // More may happen than what befalls the folder.
      items: ask.type === "count" && facts.items.length > 1 ? facts.items : [],
      preview,
      details,
    };
  const note = item.limitId !== undefined && <PermissionLimitNote asked={item} agent={asker} text={text} />;
  if (ask.type === "count") return { headline, note, items: facts.items, details };
  return { headline, note, preview, details };
}

interface PermissionDetailsProps {
  readonly item: AskedThing & { readonly agent: string };
  readonly text: Text;
}

/** A request without its buttons. */
export const PermissionDetails = ({ item, text }: PermissionDetailsProps) => (
  <Asked {...requestContent(item, item.agent, text)} />
);

export function insteadLabels(
  text: Text,
  agent: string,
  { requestId, helper = false }: Pick<PermissionRecord, "requestId" | "helper">,
  onSend: (text: string) => void,
): InsteadAction {
  return {
    requestId,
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
  const { questions, waiting, folderConfirmation } = permission;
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
      instead={
        onInstead && !folderConfirmation ? insteadLabels(text, agent, permission, onInstead) : undefined
      }
    />
  );
}

/** A request, whatever became of it. */
export function PermissionItem({ time, ...props }: PermissionCardProps & { readonly time: string }) {
  const { permission, agent, text, disabled } = props;
  const { decision, questions, native, pending, waiting } = permission;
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
          summary={answeredText(permissionApprovedKey, permission, text)}
          time={time}
        />
      );
    case "deny":
      if (permission.unanswered) {
        const summary = answeredText(permissionUnansweredKey, permission, text);
        return <PermissionPrompt state="expired" summary={summary} />;
      }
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
  const { requestId, pending, waiting, at } = permission;
  const session = target === undefined ? [] : ([target] as const);
  const scroll = useContext(TranscriptScrollContext);
  const group = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (pending) scroll?.cameUp(group.current);
  }, [pending, scroll]);
  const answerWith = (answer: PermissionHandlers["onApprove"]) => () => {
    if (waiting > 0) scroll?.answered();
    answer(requestId, ...session);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would take its controls' state over.
    <div
      ref={group}
      role="group"
      aria-label={text("chat.permission.groupLabel")}
      className="flex flex-col gap-space-4"
    >
      <PermissionItem
        permission={permission}
        agent={agent}
        text={text}
        time={formatTime(new Date(at))}
        disabled={locked || answering === requestId || !pending}
        onApprove={answerWith(onApprove)}
        onDeny={answerWith(onDeny)}
        onInstead={onInstead && ((instructions) => onInstead(requestId, instructions, ...session))}
      />
    </div>
  );
}
