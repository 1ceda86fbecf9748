import type { HardLimit, LimitMode } from "@mivo/shared/records/hard-limit";
import { removeRecord, saveRecord } from "../stores/record-write";
import { findHardLimit } from "../stores/records";
import type { LimitRecord } from "./compile";
import { type LimitPolicyWait, openLimitPolicyWait } from "./policy-wait";
import { limitAppliesTo } from "./records";
import { type LimitsFailure, runningLimitChats, verifyLimitPolicies } from "./verify";

// A change of a limit holds in every chat, or is taken back everywhere.

export interface LimitChangeFailure {
  /**
   * What did not work: to store the limit, to have it in force, to tell of it, or to note what the change was for.
   * "changed": it is another limit by now than the person saw.
   */
  readonly step: "records" | "context" | "confirmation" | "changed" | LimitsFailure;
  /** Everything is as it was before. */
  readonly restored: boolean;
}

/** What the Runtime has made of the text. */
const UNCOMPILED = { policy: null, compile: null, compile_rebuild_owner: null, adr_path: null } as const;

/** The running chats that a limit binds, now and whenever it is asked. */
const chatsOf = (limit: Pick<HardLimit, "coworker_id" | "project_id">) => () =>
  runningLimitChats((chat) => limitAppliesTo(limit, chat.coworker_id, chat.project_id), true);

/**
 * Stores what becomes of a limit, of which `seen` was there before. What the Runtime made of the earlier text goes
 * with it, even if it finished only now: so the ground of the write leaves that out.
 */
export function saveLimit(id: string, value: HardLimit, seen?: HardLimit): Promise<boolean> {
  const {
    policy: _policy,
    compile: _compile,
    compile_rebuild_owner: _owner,
    adr_path: _path,
    ...ground
  } = seen ?? {};
  return saveRecord("hard_limits", id, value, seen && (ground as HardLimit));
}

/** Changes text or mode of a limit; null once that is in force in every running chat and `confirm` has worked. */
export async function changeHardLimit(
  { id, value: before }: LimitRecord,
  change: Partial<Pick<HardLimit, "text" | "mode">>,
  confirm: () => Promise<boolean> = async () => true,
): Promise<LimitChangeFailure | null> {
  const after: HardLimit = { ...before, ...change, ...UNCOMPILED };
  const wait = openLimitPolicyWait();
  try {
    if (!(await saveLimit(id, after, before))) return { step: "records", restored: true };
    const running = chatsOf(after);
    const failure = await verifyLimitPolicies(running, wait);
    if (!failure && (await confirm())) return null;
    const restored = await takeBack(wait, async (undo) => {
      const now = findHardLimit(id)?.value;
      // Somebody else has changed it since: theirs holds.
      if (now?.text !== after.text || now.mode !== after.mode) return false;
      return (await saveLimit(id, before, now)) && (await verifyLimitPolicies(running, undo)) === null;
    });
    return { step: failure ?? "confirmation", restored };
  } finally {
    wait.close();
  }
}

export const changeHardLimitMode = (limit: LimitRecord, mode: LimitMode, confirm?: () => Promise<boolean>) =>
  changeHardLimit(limit, { mode }, confirm);

/** Adds a limit; it does not stay where running chats cannot follow it. A second try with the same id makes no second one. */
export async function addHardLimit(
  id: string,
  limit: Pick<HardLimit, "coworker_id" | "project_id" | "text" | "mode">,
): Promise<LimitChangeFailure | null> {
  const value: HardLimit = {
    version: 1,
    organization_id: null,
    user_id: null,
    ...limit,
    source_coworker_id: null,
    created_at: new Date().toISOString(),
    removal_requested_at: null,
    ...UNCOMPILED,
  };
  const wait = openLimitPolicyWait();
  try {
    if (!(await saveLimit(id, value))) return { step: "records", restored: true };
    const running = chatsOf(value);
    const failure = await verifyLimitPolicies(running, wait);
    if (!failure) return null;
    const restored = await takeBack(
      wait,
      async (undo) =>
        (await removeRecord("hard_limits", id)) && (await verifyLimitPolicies(running, undo)) === null,
    );
    return { step: failure, restored };
  } finally {
    wait.close();
  }
}

async function takeBack(
  wait: LimitPolicyWait,
  undo: (wait: LimitPolicyWait) => Promise<boolean>,
): Promise<boolean> {
  const rollback = await wait.openRollback();
  if (!rollback) return false;
  try {
    return await undo(rollback);
  } finally {
    rollback.close();
  }
}
