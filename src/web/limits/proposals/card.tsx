import type { Chat } from "@mivo/shared/records/chat";
import type { LimitMode } from "@mivo/shared/records/hard-limit";
import {
  canHoldLimitProposal,
  type LimitChange,
  type LimitProposal,
} from "@mivo/shared/records/limit-change";
import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import { useState } from "react";
import { PermissionPrompt } from "../../chat/transcript/permission/prompt";
import { useI18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { navigate } from "../../router/router";
import { useLiveness } from "../../stores/liveness";
import { saveRecord } from "../../stores/record-write";
import { findChat, findHardLimit, useChatValue } from "../../stores/records";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { useKeptFocus } from "../../ui/kept-focus";
import { useReadOnly } from "../../ui/read-only";
import type { LimitChangeFailure } from "../change";
import { toastLimitChange } from "../toast";
import { lockProposalAction, useProposalActionLocked } from "./lock";
import { saveLimitProposal } from "./save";

const proposalOf = (chat: Chat): LimitProposal | null =>
  chat.limit_proposal && canHoldLimitProposal(chat, chat.limit_proposal.scope) ? chat.limit_proposal : null;
const beforeOf = (chat: Chat) => chat.limit_proposal_before;
/** A usual chat goes on: once its coworker has been told, the transcript says so in its place. */
function isSavedIn({ limit_proposal, limit_change_saved, limit_context, training }: Chat): boolean {
  const isTold = limit_context !== undefined && limit_context.delivered === limit_context.current;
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
  const before = useChatValue(chatId, beforeOf);
  const isSaved = useChatValue(chatId, isSavedIn) === true;
  const { chatId: from, chat: fromTitle } = useChatValue(chatId, contextOf) ?? {};
  const isLocked = useProposalActionLocked(chatId, proposal);
  const isReadOnly = useReadOnly();
  const begin = useLiveness();
  const isDecided = proposal === null;
  useKeptFocus(isDecided, () => void (isDecided && onDecided()));

  async function decide(action: (chosen: LimitProposal) => Promise<LimitChangeFailure | null>) {
    const isCurrent = begin();
    if (!proposal) return;
    const failure = await action(proposal);
    if (!isCurrent()) return;
    toastLimitChange(failure, `limit-proposal:${chatId}`, text, () => {
      if (isCurrent()) void decide(action);
    });
  }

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
  return (
    <PermissionPrompt
      state="pending"
      headline={text("change.kind")}
      preview={<LimitChangeList key={JSON.stringify(proposal)} proposal={proposal} captured={before} />}
      approveLabel={text("change.save")}
      denyLabel={text("change.keep")}
      disabled={isLocked || isReadOnly}
      waiting={isLocked ? text("limits.preparing") : undefined}
      onApprove={() => void decide((chosen) => save(chatId, chosen))}
      onDeny={() => void decide((chosen) => keep(chatId, chosen))}
    />
  );
}

async function save(chatId: string, proposal: LimitProposal): Promise<LimitChangeFailure | null> {
  let failure: LimitChangeFailure | null = null;
  await saveLimitProposal(chatId, proposal, (reason) => {
    failure = reason;
  });
  return failure;
}

/** Leaves the limits as they are. */
async function keep(chatId: string, proposal: LimitProposal): Promise<LimitChangeFailure | null> {
  const release = lockProposalAction(chatId, proposal);
  if (!release) return null;
  try {
    const chat = findChat(chatId)?.value;
    const isKept = chat && (await saveRecord("chats", chatId, { ...chat, limit_proposal: null }, chat));
    return isKept ? null : { step: "records", restored: true };
  } finally {
    release();
  }
}

type Before = NonNullable<Chat["limit_proposal_before"]>;

interface LimitChangeListProps {
  readonly proposal: LimitProposal;
  /** The limits as they stood when they were proposed. */
  readonly captured?: Before | undefined;
}

/** Each proposed change beside what holds now. */
export function LimitChangeList({ proposal: { changes }, captured }: LimitChangeListProps) {
  // What is saved meanwhile does not become its own "before".
  const [before] = useState(() => captured ?? changes.map(limitNow));
  return (
    <ul className="flex flex-col gap-space-12">
      {withAllHiddenShown(changes).map((change, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it is, and additions have no other name.
        <ChangeRow key={index} change={change} before={before[index] ?? null} />
      ))}
    </ul>
  );
}

function limitNow(change: LimitChange): Before[number] {
  const limit = change.kind === "add" ? undefined : findHardLimit(change.id);
  return limit?.value ?? null;
}

const HEADINGS = {
  add: "change.added",
  edit: "change.changed",
  "mode-change": "change.changed",
  remove: "change.removed",
} as const;

const modeKey = (mode: LimitMode | undefined) =>
  mode === "ask_first" ? "limits.proposed.askFirst" : "limits.proposed.enforced";

function ChangeRow({ change, before }: { readonly change: LimitChange; readonly before: Before[number] }) {
  const { text } = useI18n();
  const isRemoved = change.kind === "remove";
  const mode = isRemoved ? undefined : (change.mode ?? before?.mode);
  const words =
    change.kind === "add" || change.kind === "edit"
      ? change.text
      : (before?.text ?? text("change.originalMissing"));
  const previous =
    before && change.kind === "mode-change"
      ? text(modeKey(before.mode))
      : before && change.kind === "edit" && before.text !== change.text
        ? before.text
        : null;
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
