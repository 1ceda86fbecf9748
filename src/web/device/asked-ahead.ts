import type { RequestMember } from "@mivo/shared/bridge/channels";
import type { MivoBridge } from "@mivo/shared/bridge/members";

/** An answer that nobody has taken by then is not about the start any more. */
const KEPT_MS = 5000;

const answers = new Map<string, Promise<unknown>>();

const keyOf = (member: RequestMember, payload: readonly unknown[]) => JSON.stringify([member, payload]);

/** Asks the main process what every start has to know before it can draw anything. */
export function askAhead(bridge: MivoBridge): void {
  const ask = (member: RequestMember, ...payload: readonly unknown[]) => {
    const send = bridge[member] as (...payload: readonly unknown[]) => Promise<unknown>;
    const answer = send(...payload);
    // Whoever takes it hears of a failure.
    answer.catch(() => {});
    answers.set(keyOf(member, payload), answer);
  };
  ask("account", { op: "read" });
  ask("connection");
  setTimeout(() => answers.clear(), KEPT_MS);
}

/** The answer to a request that was asked ahead; given once. */
export function takeAnswer(member: RequestMember, payload: readonly unknown[]): Promise<unknown> | undefined {
  if (answers.size === 0) return undefined;
  const key = keyOf(member, payload);
  const answer = answers.get(key);
  answers.delete(key);
  return answer;
}
