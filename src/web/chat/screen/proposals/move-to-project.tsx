/*
 * Moves a chat into the folder of a project that its proposals set up, and draws the buttons that
 * offer this. The move is first saved in the chat as a pending continuation and read back, and it
 * begins only if the stored request is this one. The card reads its offer from the same chat
 * record, so a pending continuation disables the move buttons, whoever began it.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { onboardingHandoverId } from "@mivo/shared/records/onboarding-handover-id";
import { reportHandledError } from "@mivo/shared/report/handled";
import {
  type ContinuationStart,
  ContinuationStartSchema,
} from "@mivo/shared/runtime/protocol/continuation-start";
import { useCallback, useState } from "react";
import { type ProposalGroup, projectsToMoveTo, turnKey } from "../../../coworkers/open-proposals";
import { useI18n } from "../../../i18n/use-i18n";
import { currentRuntime } from "../../../stores/current-runtime";
import { saveRecord } from "../../../stores/record-write";
import { findChat, findProject, useChatValue, useProjects } from "../../../stores/records";
import { Button } from "../../../ui/button";
import { AlertLine } from "../../../ui/dialog";
import { savePending } from "../../delivery/continuation/pending";
import { continuationStartExtras } from "../../delivery/continuation/remembered";
import { startChatContinuation } from "../../delivery/continuation/start";
import { browserFlag } from "../../delivery/session-options";
import { readSessionStatus } from "../../delivery/status-check";

const moveOffer = (chat: Chat, group: ProposalGroup) => ({
  continuing: chat.pending_continuation !== null,
  projects: projectsToMoveTo(chat, group),
});

type StartContinuation = (chatId: string, start: ContinuationStart) => Promise<void>;

/** Has the chat go on in the folder of the project; true once that has begun. */
export async function moveChatToProject(
  chatId: string,
  group: ProposalGroup,
  proposalId: string,
  startContinuation: StartContinuation,
): Promise<boolean> {
  const key = turnKey(group);
  // Asked twice, of the chat as first read and of the chat as saved, because the offer may be
  // dismissed during the awaits in between.
  const isWanted = (now: Chat) => !now.onboarding_move_dismissed?.includes(key);
  const chat = findChat(chatId)?.value;
  const entry = chat?.onboarding_apply?.[proposalId];
  const project = findProject(entry?.id);
  const client = currentRuntime();
  // The proposal must have been applied and its project must still exist and not be archived,
  // whatever the card showed when the button was pressed.
  if (!chat || !client || entry?.status !== "applied" || !project || project.value.archived) return false;
  if (chat.pending_continuation !== null || !isWanted(chat)) return false;

  // Kept from before the first await, so that a change of session in the meantime can be noticed
  // further down.
  const session_id = chat.active_session_id;
  const status = await readSessionStatus(client, session_id);
  if (!status.ok) return false;
  const { harness, model, browser } = status.data;
  const id = await onboardingHandoverId(chatId, key, "move", session_id);
  // A move already recorded for this card is taken up again with its own request id and folder, so
  // another attempt does not count as a new request. Otherwise the id made above serves both as
  // request and as thread.
  const move = chat.onboarding_moves?.[key] ?? {
    card_key: key,
    source_session_id: session_id,
    project_id: project.id,
    folder: project.value.folder,
    request_id: id,
    thread_id: id,
  };
  // The parse throws if the values don't fit the schema; in the card, act turns that into the
  // error line. The only candidate is the harness the session already uses, so the move does not
  // switch it.
  const start = ContinuationStartSchema.parse({
    contract_version: 1,
    action: "start",
    session_id,
    request_id: move.request_id,
    reason: "manual",
    trigger_seq: null,
    candidate_harnesses: [harness],
    harness,
    model,
    requires: [],
    ...continuationStartExtras(chat),
    browser: browserFlag(browser === true, harness),
    destination_folder: move.folder,
  });
  if (!(await savePending(chatId, start, move))) return false;
  const saved = findChat(chatId)?.value;
  // Another window was quicker to see to the move, or has ended it.
  if (saved?.pending_continuation?.request_id !== start.request_id) return false;
  // The request id has just been matched, so the pending entry is the one for this move and can be
  // cleared without ending another's.
  if (saved.active_session_id !== session_id || !isWanted(saved)) {
    await savePending(chatId, null);
    return false;
  }
  await startContinuation(chatId, start);
  return true;
}

/** The person does not want to move the chat. */
export async function dismissOnboardingMove(chatId: string, group: ProposalGroup): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  if (!chat) return false;
  // Adds the key of this turn to those dismissed before, or begins the list. moveChatToProject
  // looks for the same key and refuses from then on.
  const onboarding_move_dismissed = [...(chat.onboarding_move_dismissed ?? []), turnKey(group)];
  return saveRecord("chats", chatId, { ...chat, onboarding_move_dismissed }, chat);
}

interface MoveToProjectProps {
  readonly chatId: string;
  readonly group: ProposalGroup;
  readonly startContinuation?: StartContinuation;
}

/** Offers to go on with the chat in a project that was just set up. */
export function MoveToProjectCard({
  chatId,
  group,
  startContinuation = startChatContinuation,
}: MoveToProjectProps) {
  const { text } = useI18n();
  // Kept the same between renders until the group changes, as useChatValue takes it as an
  // argument.
  const read = useCallback((chat: Chat) => moveOffer(chat, group), [group]);
  const offer = useChatValue(chatId, read);
  const projects = useProjects();
  const [isBusy, setIsBusy] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);
  // The offer holds only ids; the names come from the project list. Projects that are gone or
  // archived drop out, in line with what moveChatToProject refuses.
  const open = (offer?.projects ?? []).flatMap(({ proposalId, projectId }) => {
    const project = projects.find(({ id }) => id === projectId)?.value;
    return project && !project.archived ? [{ proposalId, name: project.name }] : [];
  });
  if (!offer || open.length === 0) return null;

  // Runs a move or a dismissal for the buttons. The old failure is cleared first, so its alert
  // does not stand beside a new attempt. A thrown error is reported and then treated like false,
  // so in both cases the alert appears and the buttons are released.
  async function act(action: () => Promise<boolean>): Promise<void> {
    setIsBusy(true);
    setHasFailed(false);
    const isDone = await action().catch((error: unknown) => {
      reportHandledError(error, { site: "proposals.move" });
      return false;
    });
    setHasFailed(!isDone);
    setIsBusy(false);
  }
  return (
    <div className="flex flex-col gap-space-8">
      <div className="flex flex-wrap gap-space-8">
        {open.map(({ proposalId, name }) => (
          <Button
            key={proposalId}
            variant="secondary"
            track="chat.proposal.move"
            disabled={isBusy || offer.continuing}
            onClick={() => void act(() => moveChatToProject(chatId, group, proposalId, startContinuation))}
          >
            {text("chat.proposal.move", { project: name })}
          </Button>
        ))}
        <Button
          variant="ghost"
          track="chat.proposal.dismiss"
          disabled={isBusy}
          onClick={() => void act(() => dismissOnboardingMove(chatId, group))}
        >
          {text("chat.proposal.dismiss")}
        </Button>
      </div>
      {hasFailed && <AlertLine>{text("chat.proposal.error")}</AlertLine>}
    </div>
  );
}
