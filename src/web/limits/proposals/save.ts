import type { Chat } from "@mivo/shared/records/chat";
import type { HardLimit } from "@mivo/shared/records/hard-limit";
import {
  canHoldLimitProposal,
  type LimitChange,
  type LimitProposal,
} from "@mivo/shared/records/limit-change";
import { reportHandledError } from "@mivo/shared/report/handled";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { ownerRecordStore } from "../../stores/record-session";
import { changeRecord, removeRecord, saveRecord } from "../../stores/record-write";
import { findChat, findCoworker, getHardLimits } from "../../stores/records";
import { type LimitChangeFailure, saveLimit } from "../change";
import { waitForLimitPolicy } from "../compile";
import { type LimitPolicyWait, openLimitPolicyWait } from "../policy-wait";
import { limitIdentityKey } from "../records";
import { runningLimitChats, verifyLimitPolicies } from "../verify";
import { isAsShown, type ShownLimits } from "./as-shown";
import { lockProposalAction } from "./lock";
import { limitRecordFromChange } from "./record";
import { type RestoreStep, runRestoreSteps } from "./restore";

// Saving a proposal writes several records, for which the Runtime has no transaction. So each write first notes how it
// is undone, the last one holds only while the limits are as they were written, and a failure undoes them all.

/** What the changes of a proposal start from. */
interface Ground {
  readonly chatId: string;
  readonly chat: Chat;
  /** Null where the limits are the coworker's own. */
  readonly projectId: string | null;
  readonly limits: ReadonlyMap<string, HardLimit>;
}

/** What becomes of a limit; undefined stands for none. */
interface LimitWrite {
  readonly id: string;
  readonly before: HardLimit | undefined;
  readonly after: HardLimit | undefined;
}

/** A step did not work. Whoever refused it has reported why. */
class Refused extends Error {}

function demand(isDone: boolean): void {
  if (!isDone) throw new Refused();
}

/**
 * Puts the proposed limits in force, everywhere or nowhere. Without a word where that is under way already. `shown`: the
 * limits as the person saw them; what has become another one since stays.
 */
export async function saveLimitProposal(
  chatId: string,
  proposal: LimitProposal,
  onFailure: (failure: LimitChangeFailure) => void = () => {},
  shown: ShownLimits | undefined = findChat(chatId)?.value.limit_proposal_before,
): Promise<boolean> {
  const ground = groundOf(chatId, proposal);
  if (!ground) {
    onFailure({ step: "records", restored: true });
    return false;
  }
  const release = lockProposalAction(chatId, proposal);
  if (!release) return false;
  const wait = openLimitPolicyWait();
  const undo: RestoreStep[] = [];
  const written: LimitWrite[] = [];
  const confirmed = new Map<string, number>();
  let step: LimitChangeFailure["step"] = "records";
  try {
    if (shown && !(await areAsShown(proposal, shown))) {
      step = "changed";
      throw new Refused();
    }
    for (const [index, change] of proposal.changes.entries()) {
      const limit = limitWrite(ground, change, index);
      demand(!wait.signal.aborted);
      if (replacesOwnText(ground, change, limit))
        await supersedeLine(ground.chat.coworker_id, limit.before.text, undo);
      demand(!wait.signal.aborted);
      undo.push(() => takeBack(limit, confirmed.get(limit.id)));
      written.push(limit);
      demand(await write(limit));
    }
    step = (await applyLimitsBeforeContinue(ground, wait)) ?? "confirmation";
    demand(step === "confirmation");
    // The Runtime writes to a limit until it has worked it out.
    await Promise.all(written.map(({ id }) => waitForLimitPolicy(id, { signal: wait.signal })));
    for (const limit of written) confirmed.set(limit.id, await confirmedVersion(limit));
    demand(!wait.signal.aborted);
    demand(await noteSaved(chatId, proposal, confirmed, undo));
    return !wait.signal.aborted;
  } catch (error) {
    if (!(error instanceof Refused))
      reportHandledError(error, { site: `limits.proposal-${step}`, sessionId: chatId });
    // Undone last: running chats follow the limits again that they had.
    const reapply = async (policy: LimitPolicyWait) =>
      (await applyLimitsBeforeContinue(ground, policy)) === null;
    const restored = await rollBack(wait, undo, written.length > 0 ? reapply : null);
    onFailure({ step, restored });
    return false;
  } finally {
    wait.close();
    release();
  }
}

/** Null where the chat does not propose this any more, or it is about limits that are not the chat's to change. */
function groundOf(chatId: string, proposal: LimitProposal): Ground | null {
  const chat = findChat(chatId)?.value;
  const { scope, changes } = proposal;
  if (!chat || !ownerRecordStore() || !canHoldLimitProposal(chat, scope)) return null;
  const projectId = scope === "project" ? (chat.change_context?.projectId ?? null) : null;
  if (scope === "project" && projectId === null) return null;
  const limits = new Map(getHardLimits().map(({ id, value }) => [id, value]));
  const isOwn = (change: LimitChange) => {
    const limit = change.kind === "add" ? undefined : limits.get(change.id);
    if (!limit) return change.kind === "add" || change.kind === "remove";
    return projectId === null ? limit.coworker_id === chat.coworker_id : limit.project_id === projectId;
  };
  return structurallyEqual(chat.limit_proposal, proposal) && changes.every(isOwn)
    ? { chatId, chat, projectId, limits }
    : null;
}

function limitWrite({ chat, projectId, limits }: Ground, change: LimitChange, index: number): LimitWrite {
  // A second attempt finds the limit that the first one added.
  const id = change.kind === "add" ? (chat.limit_proposal_keys?.[index] ?? crypto.randomUUID()) : change.id;
  const earlier = change.kind === "add" ? undefined : limits.get(id);
  const after =
    change.kind === "remove" ? undefined : limitRecordFromChange(change, earlier, chat, projectId);
  return { id, before: limits.get(id), after };
}

async function write({ id, before, after }: LimitWrite): Promise<boolean> {
  if (after) return saveLimit(id, after, before);
  return !before || removeRecord("hard_limits", id);
}

/** Asks the Runtime: what somebody else has just written may still be on its way to the page. */
async function areAsShown({ changes }: LimitProposal, shown: ShownLimits): Promise<boolean> {
  const isSame = async (change: LimitChange, index: number) =>
    change.kind === "add" ||
    isAsShown(change, shown[index] ?? null, (await storedLimit(change.id)).value ?? null);
  return (await Promise.all(changes.map(isSame))).every(Boolean);
}

async function storedLimit(id: string) {
  const read = await ownerRecordStore()?.get("hard_limits", id);
  if (!read?.ok) throw new Refused();
  const record = read.records.find((each) => each.table === "hard_limits");
  return { value: record?.value, version: record?.record_version ?? 0 };
}

/** Writes the earlier limit back, unless somebody else has changed it since. */
async function takeBack({ id, before, after }: LimitWrite, confirmed: number | undefined): Promise<boolean> {
  const { value: now, version } = await storedLimit(id);
  if (structurallyEqual(now, before)) return true;
  if (limitIdentityKey(now) !== limitIdentityKey(after)) return false;
  if (confirmed !== undefined && confirmed !== version) return false;
  return before ? saveLimit(id, before, now) : removeRecord("hard_limits", id);
}

/** The version in which the limit is stored as it was written. */
async function confirmedVersion({ id, after }: LimitWrite): Promise<number> {
  const { value, version } = await storedLimit(id);
  demand(limitIdentityKey(value) === limitIdentityKey(after));
  return version;
}

const replacesOwnText = (
  { projectId }: Ground,
  { kind }: LimitChange,
  limit: LimitWrite,
): limit is LimitWrite & { readonly before: HardLimit } =>
  projectId === null && limit.before !== undefined && (kind === "remove" || kind === "edit");

/** Notes with the coworker that a limit is not what it may have written down. */
async function supersedeLine(coworkerId: string, line: string, undo: RestoreStep[]): Promise<void> {
  const coworker = findCoworker(coworkerId)?.value;
  if (!coworker) throw new Refused();
  const before = coworker.superseded_limit_lines;
  if (before?.includes(line)) return;
  const change = (next: (known: readonly string[]) => string[]) =>
    changeRecord("coworkers", coworkerId, ({ superseded_limit_lines: known, ...rest }) => {
      const lines = next(known ?? []);
      return lines.length > 0 || before ? { ...rest, superseded_limit_lines: lines } : rest;
    });
  const without = (known: readonly string[]) => known.filter((each) => each !== line);
  undo.push(() => change(without));
  demand(await change((known) => [...without(known), line]));
}

/** Has the running chats follow the limits; gives what did not work. */
async function applyLimitsBeforeContinue(
  { chatId, chat, projectId }: Ground,
  wait: LimitPolicyWait,
): Promise<"policies" | "compile" | "context" | null> {
  try {
    const isBound = (other: Chat) =>
      projectId === null ? other.coworker_id === chat.coworker_id : other.project_id === projectId;
    return await verifyLimitPolicies(() => runningLimitChats(isBound), wait);
  } catch (error) {
    reportHandledError(error, { site: "limits.save-context", sessionId: chatId });
    return "context";
  }
}

/** Ends the proposal, provided that the limits are as they were confirmed. */
async function noteSaved(
  chatId: string,
  proposal: LimitProposal,
  confirmed: ReadonlyMap<string, number>,
  undo: RestoreStep[],
): Promise<boolean> {
  const chat = findChat(chatId)?.value;
  if (!chat) return false;
  const { limit_proposal, limit_proposal_keys, limit_proposal_before, limit_change_saved } = chat;
  undo.push(async () => {
    const now = findChat(chatId)?.value;
    if (!now) return false;
    if (now.limit_proposal) return true;
    const fields = { limit_proposal, limit_proposal_keys, limit_proposal_before, limit_change_saved };
    return saveRecord("chats", chatId, { ...now, ...fields }, now);
  });
  const guards = [...confirmed].map(([id, if_version]) => ({
    collection: "hard_limits" as const,
    id,
    if_version,
  }));
  const isSame = structurallyEqual(limit_proposal, proposal);
  const saved: Chat = {
    ...chat,
    limit_proposal: isSame ? null : limit_proposal,
    limit_change_saved: true,
    // What the coworker knows holds no more; with the next message it hears what does.
    ...(chat.limit_context && { limit_context: { ...chat.limit_context, current: "" } }),
  };
  return saveRecord("chats", chatId, saved, chat, { guards });
}

async function rollBack(
  wait: LimitPolicyWait,
  undo: readonly RestoreStep[],
  reapply: ((policy: LimitPolicyWait) => Promise<boolean>) | null,
): Promise<boolean> {
  const policy = await wait.openRollback();
  if (!policy) return false;
  try {
    const steps = reapply ? [() => reapply(policy), ...undo] : undo;
    return await runRestoreSteps(steps, () => !policy.signal.aborted);
  } finally {
    policy.close();
  }
}
