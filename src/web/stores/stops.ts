import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { onAppDataReset } from "./lifecycle";

// What ends or holds up the messages that are on their way to a chat.

/** With null all went well; otherwise it tells why no message can go out. */
export type HoldUp = Promise<RuntimeErrorData | null>;

/** By session: the requests to stop it that the Runtime has not answered yet. */
const stops = new Map<string, HoldUp>();
/** What gives up, as soon as its session is to stop, what is being done for it. */
const signals = new Map<string, AbortController>();
/** By chat: what the Runtime has to hear of before the next message, such as another mode. */
const holdUps = new Map<string, HoldUp>();

onAppDataReset(() => {
  stops.clear();
  signals.clear();
  holdUps.clear();
});

export const pendingStop = (sessionId: string): HoldUp | undefined => stops.get(sessionId);

export function setPendingStop(sessionId: string, outcome: HoldUp): void {
  keepUntilOver(stops, sessionId, outcome);
  signals.get(sessionId)?.abort(outcome);
  signals.delete(sessionId);
}

/** Aborts with the session's next stop, whose outcome is then its reason. */
export function stopSignal(sessionId: string): AbortSignal {
  const controller = signals.get(sessionId) ?? new AbortController();
  signals.set(sessionId, controller);
  return controller.signal;
}

/** Has the chat's messages wait until it is over, and with it all that held them up before. */
export function holdUpMessages(chatId: string, outcome: HoldUp): void {
  const earlier = holdUps.get(chatId);
  keepUntilOver(holdUps, chatId, earlier ? earlier.then((obstacle) => obstacle ?? outcome) : outcome);
}

/** Resolves once a message can go out to the chat, or with why it cannot. */
export async function untilFree(chatId: string): HoldUp {
  for (let next = holdUps.get(chatId); next; next = holdUps.get(chatId)) {
    const obstacle = await next;
    if (obstacle) return obstacle;
  }
  return null;
}

function keepUntilOver(known: Map<string, HoldUp>, id: string, outcome: HoldUp): void {
  const kept = outcome.finally(() => {
    if (known.get(id) === kept) known.delete(id);
  });
  known.set(id, kept);
}
