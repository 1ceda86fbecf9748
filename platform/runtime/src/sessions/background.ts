import type { RuntimeContext } from "../context";
import { type AgentEvent, BACKGROUND_STOPPED } from "../harness/agent";

const COMMANDS = "_background_commands";
/** More than there can be AI apps at once. */
const MOST = 1000;

export const backgroundStopped = (names: readonly string[]): AgentEvent => ({
  type: "warning",
  payload: { message: names.join("\n"), code: BACKGROUND_STOPPED },
});

/** Which commands a session's AI app runs beside its turns: they end with this process, and the next one has to tell. */
export function noteBackground(
  { records, log }: Pick<RuntimeContext, "records" | "log">,
  session: string,
  names: readonly string[],
): void {
  try {
    if (names.length > 0) records.put(COMMANDS, session, [...names]);
    else records.remove(COMMANDS, session);
  } catch (error) {
    log("warn", "The commands in the background could not be noted", { session, error: String(error) });
  }
}

/** Those that ended with an earlier process, by session. */
export const lostBackground = ({ records }: Pick<RuntimeContext, "records">) =>
  records
    .list(COMMANDS, { limit: MOST })
    .map(({ id, value }) => ({ session: id, names: value as readonly string[] }));
