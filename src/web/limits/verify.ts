import type { Chat } from "@mivo/shared/records/chat";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { sameElements } from "@mivo/shared/values/equality";
import { waitUntil } from "@mivo/shared/values/wait-until";
import {
  getChats,
  getHardLimits,
  type RecordRow,
  subscribeChats,
  subscribeHardLimits,
} from "../stores/records";
import { findSession, subscribeSessionList } from "../stores/sessions";
import { runtimePolicyAdapter } from "./adapters";
import { applyLimitPolicy } from "./apply-policy";
import { LIMIT_WAIT_MS, limitCompileState, limitsOf, uncompiledLimits, waitForLimitPolicy } from "./compile";
import type { LimitScope } from "./links";
import type { LimitPolicyWait } from "./policy-wait";

/** A chat whose coworker may be at work. */
interface RunningChat {
  readonly chat: RecordRow<"chats">;
  readonly session: SessionListEntry;
}

/** Why changed limits are not in force everywhere: they were not worked out, or a chat does not follow them. */
export type LimitsFailure = "compile" | "policies";

export const scopeOf = ({
  coworker_id,
  project_id,
}: Pick<Chat, "coworker_id" | "project_id">): LimitScope => ({
  coworkerId: coworker_id,
  projectId: project_id,
});

/** The chats that the filter lets through and whose sessions are open. */
export function runningLimitChats(
  isMeant: (chat: Chat) => boolean,
  heldToLimitsOnly = false,
): readonly RunningChat[] {
  return getChats().flatMap((chat) => {
    const { archived, active_session_id, training } = chat.value;
    const session = archived || !isMeant(chat.value) ? undefined : findSession(active_session_id);
    if (!session || !isOpenSessionState(session.state)) return [];
    const isTraining = training !== null && training !== "change";
    const isHeld = runtimePolicyAdapter(session.harness);
    return isHeld || !(heldToLimitsOnly || isTraining) ? [{ chat, session }] : [];
  });
}

/** Waits until the limits of all these chats are worked out and in force; null then. */
export async function verifyLimitPolicies(
  running: () => readonly RunningChat[],
  { client, signal }: LimitPolicyWait,
): Promise<LimitsFailure | null> {
  const deadline = AbortSignal.timeout(LIMIT_WAIT_MS);
  const uncompiled = () => running().flatMap(({ chat }) => uncompiledLimits(scopeOf(chat.value)));
  const either = AbortSignal.any([signal, deadline]);
  // The page may hear of a limit that was just written only while it waits for others.
  for (let missing = uncompiled(); missing.length > 0; missing = uncompiled()) {
    const ids = new Set(missing.map(({ id }) => id));
    const compiled = await Promise.all([...ids].map((id) => waitForLimitPolicy(id, { signal: either })));
    if (signal.aborted) return "policies";
    if (compiled.includes(null)) return "compile";
  }
  for (const { session } of running()) {
    const failure = await verifyChatPolicy(session.session_id);
    if (failure) return failure;
  }
  return null;

  async function verifyChatPolicy(id: string): Promise<LimitsFailure | null> {
    const find = () => running().find(({ session }) => session.session_id === id);
    const gone = new AbortController();
    const follow = () => {
      if (!find()) gone.abort();
    };
    const ends = [subscribeChats(follow), subscribeSessionList(follow)];
    const stopped = AbortSignal.any([either, gone.signal]);
    try {
      for (let entry = find(); entry; entry = find()) {
        const { harness } = entry.session;
        if (!runtimePolicyAdapter(harness)) return "policies";
        const scope = scopeOf(entry.chat.value);
        const before = limitsOf(scope);
        const result = await applyLimitPolicy(id, client, { signal: stopped });
        if (signal.aborted) return "policies";
        if (gone.signal.aborted || result === "verified") return null;
        if (deadline.aborted) return "compile";
        if (result === "failed") return "policies";
        if (limitCompileState(scope) === "failed") return "compile";
        // The Runtime knows of a change that has yet to arrive here, or the AI app takes up its limits one by one.
        await waitForLimitChange(scope, before, stopped);
      }
      return null;
    } finally {
      for (const end of ends) end();
    }
  }
}

function waitForLimitChange(
  scope: LimitScope,
  before: ReturnType<typeof limitsOf>,
  signal: AbortSignal,
): Promise<boolean> {
  const isSame = () => sameElements(limitsOf(scope, getHardLimits()), before);
  return waitUntil({
    decide: () => (isSame() ? undefined : true),
    sources: [subscribeHardLimits],
    otherwise: false,
    signal,
  });
}
