/*
 * Keeps the window's state of moves up to date by asking the Runtime. followContinuations watches
 * chats, states and the connection, and polls while a move is busy; each poll goes through
 * refresh, which accepts an answer only if it still concerns the chat. The results land in the
 * shared states, where waitForChatSwitch looks for the end of a move.
 */
import { waitUntil } from "@mivo/shared/values/wait-until";
import { currentRuntime, onRuntimeChange } from "../../../stores/current-runtime";
import { findChat, getChats, subscribeChats } from "../../../stores/records";
import { accept, call, readContinuation } from "./call";
import { blocksWork, continuationBusy, isSameMove, refusedIntent } from "./rules";
import { type ContinuationOperation, exclusive, states, update } from "./store";

const CONTINUATION_POLL_MS = 1000;

/** Throws where an answer is about another move than the one that was asked for, or older than what is known of it. */
export function assertContinuationRead(known: ContinuationOperation, answer: ContinuationOperation): void {
  // The same version passes, as nothing may have happened since: with 3 known, 3 is fine and 2
  // throws.
  if (!isSameMove(known, answer) || answer.version < known.version)
    throw new Error("Continuation read changed ownership or regressed its version");
}

/** Asks how far the chat's move has come. */
export const refreshChatContinuation = (chatId: string): Promise<void> =>
  exclusive(`${chatId}:read`, () => refresh(chatId), chatId).then(() => {});

/**
 * Asks by the request that the chat waits for, or else by the last known move of its active
 * session. The chat is read again after each answer, because it may have changed meanwhile.
 */
async function refresh(chatId: string): Promise<void> {
  const chat = findChat(chatId)?.value;
  const client = currentRuntime();
  if (!chat || !client) return;
  const { pending_continuation: pending, active_session_id } = chat;
  const pendingNow = () => findChat(chatId)?.value.pending_continuation;
  if (!pending) {
    const known = states.get(chatId)?.operation;
    // Also true where no move is known at all.
    if (known?.session_id !== active_session_id) return;
    const answer = await readContinuation(client, known);
    if (!answer.ok) return update(chatId, { error: answer.error });
    assertContinuationRead(known, answer.data);
    update(chatId, { retrying: false });
    const next = pendingNow();
    if (!next || isSameMove(next, answer.data)) await accept(chatId, answer.data);
    return;
  }
  const answer = await call(client, { ...pending, action: "read" });
  const next = pendingNow();
  // The move was ended or replaced while the question was on its way, so the answer is no longer
  // wanted.
  if (!next || !isSameMove(next, pending)) return;
  const state = states.get(chatId);
  const isRefused = refusedIntent(state, pending);
  if (answer.ok) {
    const { session_id, request_id } = answer.data;
    // Another request of the same session may answer for the pending one, but not after a refused
    // start: then only an answer with the very same request counts.
    if (session_id === pending.session_id && (!isRefused || request_id === pending.request_id))
      await accept(chatId, answer.data);
    return;
  }
  const { code } = answer.error;
  // The question may have been quicker than the start.
  const isEarly =
    code === "invalid_params" && (state?.starting || state?.operation?.request_id === pending.request_id);
  // None of these says that the move failed, so the state stays as it is.
  if (code === "runtime_unreachable" || isRefused || isEarly) return;
  update(chatId, { error: answer.error, starting: false, retrying: false });
}

/** Resolves once the chat takes messages again: true in its new session, false where the move came to nothing. */
export const waitForChatSwitch = (chatId: string): Promise<boolean> =>
  waitUntil({
    decide() {
      const chat = findChat(chatId);
      if (!chat) return false;
      const state = states.get(chatId);
      const isBlocked = blocksWork(chat.value, state);
      // Comes before the look at isBlocked, because a cancelled move no longer blocks and would
      // otherwise count as a success.
      if (state && isBadEnd(state, chat.value, isBlocked)) return false;
      // Undefined keeps waitUntil waiting for the next change.
      return isBlocked ? undefined : true;
    },
    sources: [subscribeChats, (look) => states.subscribeTo(chatId, look)],
    otherwise: false,
  });

function isBadEnd(
  { operation, error, refusal, starting, retrying }: NonNullable<ReturnType<typeof states.get>>,
  { pending_continuation: pending }: { readonly pending_continuation: unknown },
  isBlocked: boolean,
): boolean {
  // An error from the last try says nothing while a new one is being made.
  if (starting || retrying) return false;
  const phase = operation?.phase;
  if (error || refusal || phase === "failed" || phase === "abandoned" || phase === "cancelled") return true;
  // The move is over and nothing is pending, yet the chat is still in the session that it should
  // have left.
  return phase === "complete" && !pending && isBlocked;
}

/** Keeps what the page knows of all moves up to date, until the returned function is called. */
export function followContinuations(): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const busyChats = () => getChats().filter(({ id, value }) => continuationBusy(value, states.get(id)));
  const refreshBusy = () => {
    for (const { id } of busyChats()) void refreshChatContinuation(id);
  };
  /** What went wrong in a session that the chat has left is no news any more. */
  function forgetOutdated(): void {
    for (const [id, { operation }] of states.getSnapshot()) {
      const chat = findChat(id)?.value;
      // A complete move is kept, since canRetryChatContinuation still asks for it.
      if (!chat || chat.pending_continuation || !operation || operation.phase === "complete") continue;
      if (operation.session_id === chat.active_session_id) continue;
      const nothing = { operation: null, refusal: null, error: null };
      // With the operation gone, the next run passes over this chat, so the update cannot set off
      // an endless round.
      update(id, { ...nothing, starting: false, cancelling: false });
    }
  }
  // The busy chats with their requests, as one text. A new request for the same chat changes it,
  // such as from "c1 r1" to "c1 r2", and is asked about at once.
  let busy = "";
  const follow = () => {
    forgetOutdated();
    const isConnected = currentRuntime() !== null;
    const next = isConnected
      ? busyChats()
          .map(({ id, value }) => `${id} ${value.pending_continuation?.request_id}`)
          .join()
      : "";
    // Each refresh may update the states and so lead back here. Without this check it would
    // restart the timer and ask again every time.
    if (next === busy) return;
    busy = next;
    clearInterval(timer);
    if (busy === "") return;
    timer = setInterval(refreshBusy, CONTINUATION_POLL_MS);
    // The timer first fires after a full interval.
    refreshBusy();
  };
  const subscriptions = [subscribeChats(follow), states.subscribe(follow), onRuntimeChange(follow)];
  // Picks up moves that were already under way before anyone subscribed.
  follow();
  return () => {
    clearInterval(timer);
    for (const stop of subscriptions) stop();
  };
}
