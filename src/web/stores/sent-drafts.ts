import { chatDraftKey, sentDraftOf } from "@mivo/shared/records/draft";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { structurallyEqual } from "@mivo/shared/values/equality";
import {
  type Draft,
  EMPTY_DRAFT,
  isEmptyDraft,
  isSameAttachment,
  joinDrafts,
  referencesOf,
  setApart,
  textBehind,
  uploadsOfDraft,
} from "./draft";
import { clearDraft, currentDraft, draftIds, editDraft, flushDraft } from "./drafts";
import { subscribeLoadedTables, tablesLoaded } from "./loaded";
import { createMessage, type Message, type SendOptions } from "./message";
import { attachmentPreviews } from "./preview-cache";

// A message leaves its composer as soon as the person sends it. From then on a draft of its own keeps it, until everybody
// has it for whom it is or it comes back.

/** The message that stands in a draft, for those whom it names. */
export function messageOf(
  draftId: string,
  { text, attachments, mentions }: Pick<Draft, "text" | "attachments" | "mentions">,
  options?: SendOptions,
): Message {
  const personText = text.trim();
  const message = appendSharedDocuments(
    personText,
    attachments.map(({ target }) => target),
  );
  return createMessage(message, {
    key: sentDraftOf(draftId)?.key,
    draftId,
    steer: true,
    attachments: referencesOf(attachments),
    uploads: uploadsOfDraft(attachments),
    mentions: [...new Set(mentions.map(({ id }) => id))],
    ...(message !== personText && { personText }),
    ...options,
  });
}

/** Has a message leave its composer. What it takes along is `draft`; `rest` stays. */
export async function sendOff(
  composerId: string,
  { draftId = "" }: Message,
  draft: Draft,
  rest: Draft = EMPTY_DRAFT,
): Promise<void> {
  const moved = { from: composerId, text: draft.text };
  // Files that are still on their way here are for the next one.
  const { arriving } = currentDraft(composerId);
  editDraft(draftId, { ...draft, arriving: [], sendKey: null, sendText: null, moved });
  editDraft(composerId, { ...rest, arriving });
  const isStored = (await flushDraft(draftId)) !== false && (await flushDraft(composerId)) !== false;
  if (isStored && !isEmptyDraft(currentDraft(draftId))) editDraft(draftId, { moved: null });
}

/** Waits until the message is stored; false where it could not be. */
export const isSentKept = async ({ draftId }: Message): Promise<boolean> =>
  draftId === undefined || (await flushDraft(draftId)) !== false;

/** Everybody has the message: nothing needs to keep it any more, unless it stays to be seen where it was written. */
export function forgetSent({ draftId, attachments = [] }: Message, arrived: Draft["arrived"] = null): void {
  if (draftId === undefined) return;
  for (const { kind, attachment_id } of attachments)
    if (kind === "image") attachmentPreviews.handoff(attachment_id);
  if (arrived) editDraft(draftId, { arrived });
  else clearDraft(draftId);
}

/**
 * Puts a message that was on its way back into its composer, in front of what was written there since. Who did not ask for it
 * may be about to write the next one, which must not stick to it.
 */
export async function bringBack(
  { draftId = "", key: sendKey, text: sendText }: Message,
  composerId: string,
  isAskedFor: boolean,
): Promise<void> {
  const sent = currentDraft(draftId);
  const written = currentDraft(composerId);
  if (isEmptyDraft(sent) || written.moved?.from === draftId) return;
  const whole = joinDrafts(sent, written);
  const moved = { from: draftId, text: sent.text };
  editDraft(draftId, { moved: null });
  editDraft(composerId, {
    ...whole,
    text: isAskedFor || written.text !== "" ? whole.text : setApart(whole.text),
    sendKey,
    sendText,
    moved,
  });
  await flushDraft(composerId);
  await endMove(composerId, moved, whole.attachments);
}

/** Moves what stands in a composer behind the draft of a chat. */
export async function appendToDraft(sourceId: string, chatId: string): Promise<void> {
  const id = chatDraftKey(chatId);
  const source = currentDraft(sourceId);
  if (isEmptyDraft(source)) return;
  const draft = currentDraft(id);
  // Whoever moves it already takes along what is added meanwhile.
  if (draft.moved?.from === sourceId) return;
  const whole = joinDrafts(draft, source);
  const moved = { from: sourceId, text: source.text };
  editDraft(id, { ...whole, moved });
  // It stands in the one place before it goes from the other. By then it may have been sent from there.
  await flushDraft(id);
  if (await endMove(id, moved, whole.attachments)) await appendToDraft(sourceId, chatId);
}

/**
 * Takes what stands in a draft now out of the one that it was moved from, also where the page was lost in between. True when
 * more was written or attached there meanwhile; words that were changed stay to be seen.
 */
async function endMove(
  id: string,
  moved: NonNullable<Draft["moved"]>,
  attachments: Draft["attachments"],
): Promise<boolean> {
  const left = currentDraft(moved.from);
  const behind = left.text === moved.text ? "" : textBehind(left.text, moved.text);
  const added = left.attachments.filter(
    (item) => !attachments.some((known) => isSameAttachment(item, known)),
  );
  // Something else may stand there by now.
  if (behind !== null || added.length < left.attachments.length) {
    editDraft(moved.from, { ...EMPTY_DRAFT, text: behind ?? left.text, attachments: added });
    await flushDraft(moved.from);
  }
  if (structurallyEqual(currentDraft(id).moved, moved)) editDraft(id, { moved: null });
  return behind !== null;
}

/** Where a page was lost in the middle of a move. */
function endMoves(): void {
  if (!tablesLoaded(["drafts"])) return;
  for (const id of draftIds()) {
    const { moved, attachments } = currentDraft(id);
    if (moved) void endMove(id, moved, attachments);
  }
}
endMoves();
subscribeLoadedTables(endMoves);
