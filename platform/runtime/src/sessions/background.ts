import { BACKGROUND_STOPPED } from "@mivo/shared/runtime/protocol/warning-codes";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import type { AgentEvent } from "../harness/agent";

const COMMANDS = "_background_commands";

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

const NamesSchema = z.array(z.string());

/** Whether a session's AI app runs commands beside its turns. It takes up work again once they have ended. */
export const runsBackground = ({ records }: Pick<RuntimeContext, "records">, session: string): boolean =>
  records.own(COMMANDS, session, NamesSchema) !== null;

/** Those that ended with an earlier process, by session. */
export const lostBackground = ({ records }: Pick<RuntimeContext, "records">) =>
  Array.from(records.allOwn(COMMANDS, NamesSchema), ({ id, value }) => ({
    session: id,
    names: value,
  }));
