/*
 * Lets the person save or decline the changes of limits that a coworker proposes in a chat. The
 * card reads the proposal from the chat's record and shows a saved note, nothing, or a prompt with
 * each change beside the limit as it was. Both buttons go through one function that runs the
 * action and then reports its failure with a way to try again. The limits on display are fixed
 * when the prompt mounts; the current ones are compared with them to tell whether the proposal is
 * out of date.
 */
import type { Chat } from "@mivo/shared/records/chat";
import type { LimitMode } from "@mivo/shared/records/hard-limit";
import {
  canHoldLimitProposal,
  type LimitChange,
  type LimitProposal,
} from "@mivo/shared/records/limit-change";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useState } from "react";
import { PermissionPrompt } from "../../chat/transcript/permission/prompt";
import { useI18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { useLiveness } from "../../stores/liveness";
import { useTablesLoaded } from "../../stores/loaded";
import { saveRecord } from "../../stores/record-write";
import { findChat, useChatValue, useHardLimits } from "../../stores/records";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { useKeptFocus } from "../../ui/kept-focus";
import { useReadOnly } from "../../ui/read-only";
import type { LimitChangeFailure } from "../change";
import { toastLimitChange } from "../toast";
import { isAsShown, limitNow, type ShownLimits } from "./as-shown";
import { lockProposalAction, useProposalActionLocked } from "./lock";
import { saveLimitProposal } from "./save";

/**
 * A proposal that the chat cannot hold for its scope counts as none, by the same test as in
 * getLimitProposals, so the card and the list of open proposals agree.
 */
const proposalOf = (chat: Chat): LimitProposal | null =>
  chat.limit_proposal && canHoldLimitProposal(chat, chat.limit_proposal.scope) ? chat.limit_proposal : null;
const beforeOf = (chat: Chat) => chat.limit_proposal_before;
/** A usual chat goes on: once its coworker has been told, the transcript says so in its place. */
function isSavedIn({ limit_proposal, limit_change_saved, limit_context, training }: Chat): boolean {
  // A chat without limit_context counts as not told yet, so its saved note stays.
  const isTold = limit_context !== undefined && limit_context.delivered === limit_context.current;
  // Where training is "change" the note stays even after the coworker was told. A new proposal
  // hides it in either case.
  return !limit_proposal && limit_change_saved === true && (training === "change" || !isTold);
}
const contextOf = (chat: Chat) => chat.change_context;

interface LimitProposalCardProps {
  readonly sessionId: string;
  /** The person has decided, and the buttons are gone that they pressed. */
  readonly onDecided: () => void;
}

/** The changes of limits that a chat's coworker proposes. Nothing changes before the person saves them. */
export function LimitProposalCard({ sessionId: chatId, onDecided }: LimitProposalCardProps) {
  const { text } = useI18n();
  const proposal = useChatValue(chatId, proposalOf) ?? null;
  const captured = useChatValue(chatId, beforeOf);
  const isSaved = useChatValue(chatId, isSavedIn) === true;
  const { chatId: from, chat: fromTitle } = useChatValue(chatId, contextOf) ?? {};
  // The key is made of the chat and the proposal's content, so a proposal that replaces one being
  // saved does not inherit its lock.
  const isLocked = useProposalActionLocked(chatId, proposal);
  const isReadOnly = useReadOnly();
  const begin = useLiveness();
  const isDecided = proposal === null;
  useKeptFocus(isDecided, () => void (isDecided && onDecided()));

  // The check is taken before the action and asked after it, so a decision that is no longer
  // current shows no toast. A retry asks again, and goes on with the proposal of the render in
  // which the button was pressed, not with a newer one.
  async function decide(action: (chosen: LimitProposal) => Promise<LimitChangeFailure | null>) {
    const isCurrent = begin();
    if (!proposal) return;
    const failure = await action(proposal);
    if (!isCurrent()) return;
    toastLimitChange(failure, `limit-proposal:${chatId}`, text, () => {
      if (isCurrent()) void decide(action);
    });
  }

  // This comes before the check for a missing proposal: a saved change leaves limit_proposal null,
  // and the card would otherwise render nothing.
  if (isSaved)
    return (
      <div role="status" className="flex flex-wrap items-center gap-x-space-12 gap-y-space-8 text-small">
        <span className="flex items-center gap-space-8">
          <span className="text-success">
            <Icon name="shield-check" />
          </span>
          {text("change.saved")}
        </span>
        {from !== undefined && fromTitle !== undefined && (
          <Button variant="secondary" size="sm" track="change.back" onClick={() => navigate(chatHash(from))}>
            {text("change.back")}
          </Button>
        )}
      </div>
    );
  if (!proposal) return null;
  // The key mounts the prompt anew when the proposal or its captured limits change. Without it,
  // the state in useShownLimits would keep the former proposal's limits beside the new changes.
  return (
    <OpenProposal
      key={JSON.stringify([proposal, captured])}
      proposal={proposal}
      captured={captured}
      isLocked={isLocked}
      isReadOnly={isReadOnly}
      onSave={(shown) => void decide((chosen) => save(chatId, chosen, shown))}
      onKeep={() => void decide((chosen) => keep(chatId, chosen))}
    />
  );
}

interface OpenProposalProps extends LimitChangeListProps {
  readonly isLocked: boolean;
  readonly isReadOnly: boolean;
  /** Gets the limits as the person sees them. */
  readonly onSave: (shown: ShownLimits) => void;
  readonly onKeep: () => void;
}

const LIMITS = ["hard_limits"] as const;

function OpenProposal({ proposal, captured, isLocked, isReadOnly, onSave, onKeep }: OpenProposalProps) {
  const { text } = useI18n();
  const shown = useShownLimits(proposal, captured);
  // Called only to render again when a limit changes: limitNow reads the store by a plain call,
  // which subscribes to nothing.
  useHardLimits();
  // Until the table is loaded, limitNow can give null for a limit that exists, and the proposal
  // would wrongly look outdated.
  const isLoaded = useTablesLoaded(LIMITS);
  // What is being saved changes them, too.
  const isOutdated =
    isLoaded &&
    !isLocked &&
    proposal.changes.some((change, index) => !isAsShown(change, shown[index] ?? null, limitNow(change)));
  // An outdated proposal loses only canApprove, while a lock or read-only state sets disabled.
  // Saving gets the limits on display, not those that hold by now.
  return (
    <PermissionPrompt
      state="pending"
      headline={text("change.kind")}
      preview={
        <>
          <LimitChangeList proposal={proposal} captured={shown} />
          {isOutdated && <p role="status">{text("change.outdated")}</p>}
        </>
      }
      approveLabel={text("change.save")}
      denyLabel={text("change.keep")}
      disabled={isLocked || isReadOnly}
      canApprove={!isOutdated}
      waiting={isLocked ? text("limits.preparing") : undefined}
      onApprove={() => onSave(shown)}
      onDeny={onKeep}
    />
  );
}

async function save(
  chatId: string,
  proposal: LimitProposal,
  shown: ShownLimits,
): Promise<LimitChangeFailure | null> {
  // The reason comes only through the callback, and the boolean result is dropped. A save that
  // ends with false but reports nothing therefore gives null here, just like a success.
  let failure: LimitChangeFailure | null = null;
  const onFailure = (reason: LimitChangeFailure) => {
    failure = reason;
  };
  await saveLimitProposal(chatId, proposal, onFailure, shown);
  return failure;
}

/** Leaves the limits as they are. */
async function keep(chatId: string, proposal: LimitProposal): Promise<LimitChangeFailure | null> {
  const release = lockProposalAction(chatId, proposal);
  // Another decision about the same proposal is running, so this one ends without a write and
  // without a failure.
  if (!release) return null;
  try {
    // Read from the store under the lock, because the card's proposal may be older than the stored
    // one.
    const chat = findChat(chatId)?.value;
    // Another one has taken its place, which the person has yet to see.
    if (chat && !structurallyEqual(chat.limit_proposal, proposal)) return null;
    // A chat that is gone gives undefined and ends as a failure, like a write that did not
    // succeed. No limit was touched here, hence restored is true.
    const isKept = chat && (await saveRecord("chats", chatId, { ...chat, limit_proposal: null }, chat));
    return isKept ? null : { step: "records", restored: true };
  } finally {
    // Runs after the early return and after an error too; otherwise the proposal would stay locked
    // and its buttons disabled.
    release();
  }
}

interface LimitChangeListProps {
  readonly proposal: LimitProposal;
  /** The limits as they stood when they were proposed. */
  readonly captured?: ShownLimits | undefined;
}

/** What is saved meanwhile does not become its own "before". */
function useShownLimits({ changes }: LimitProposal, captured: ShownLimits | undefined): ShownLimits {
  // The initializer runs on the first render only. Captured limits win over those of that moment,
  // and an addition has null in its place, which keeps the indexes in step with the changes.
  const [now] = useState(() => captured ?? changes.map(limitNow));
  return now;
}

/** Each proposed change beside what holds now. */
export function LimitChangeList({ proposal, captured }: LimitChangeListProps) {
  // Inside OpenProposal this passes on the list that is fixed already; for a caller without
  // captured limits it is fixed here.
  const before = useShownLimits(proposal, captured);
  return (
    <ul className="flex flex-col gap-space-12">
      {withAllHiddenShown(proposal.changes).map((change, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it is, and additions have no other name.
        <ChangeRow key={index} change={change} before={before[index] ?? null} />
      ))}
    </ul>
  );
}

const HEADINGS = {
  add: "change.added",
  edit: "change.changed",
  "mode-change": "change.changed",
  remove: "change.removed",
} as const;

/**
 * A limit without a mode reads as enforced, as it does in isAsShown.
 */
const modeKey = (mode: LimitMode | undefined) =>
  mode === "ask_first" ? "limits.proposed.askFirst" : "limits.proposed.enforced";

interface ChangeRowProps {
  readonly change: LimitChange;
  readonly before: ShownLimits[number];
}

function ChangeRow({ change, before }: ChangeRowProps) {
  const { text } = useI18n();
  const isRemoved = change.kind === "remove";
  // A change that names no mode keeps the earlier one: new words for an ask_first limit still show
  // as ask first.
  const mode = isRemoved ? undefined : (change.mode ?? before?.mode);
  // Only an addition or an edit brings its own words. The others show those of the earlier limit,
  // or a substitute where it is null.
  const words =
    change.kind === "add" || change.kind === "edit"
      ? change.text
      : (before?.text ?? text("change.originalMissing"));
  // A switch of mode names the earlier mode, and an edit the earlier words if they differ: "Never
  // delete files" is the previous line once the new text is "Never read secret/".
  const previous =
    before && change.kind === "mode-change"
      ? text(modeKey(before.mode))
      : before && change.kind === "edit" && before.text !== change.text
        ? before.text
        : null;
  // Words are struck through only where the removed limit is known, so the substitute for missing
  // words stays plain.
  return (
    <li className="flex min-w-0 flex-col gap-space-2">
      <span className="text-caption text-secondary">{text(HEADINGS[change.kind])}</span>
      <span
        className={`wrap-anywhere whitespace-pre-line font-semibold ${isRemoved && before ? "line-through" : ""}`}
      >
        {words}
      </span>
      {!isRemoved && <span>{text(modeKey(mode))}</span>}
      {previous !== null && (
        <span className="wrap-anywhere whitespace-pre-line text-secondary">
          {text("change.previous", { limit: previous })}
        </span>
      )}
    </li>
  );
}
