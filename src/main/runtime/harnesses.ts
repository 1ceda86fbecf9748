import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { noAnswer } from "./client";
import { createDeadline, type PowerEpoch } from "./deadline";

/** Looking at every installed AI app takes its time. */
const TIMEOUT_MS = 30_000;

/** Asks the Runtime for the AI apps; with `refresh` it looks at them anew. */
export type HarnessLister = (refresh?: boolean) => Promise<unknown>;

export function mainHarnesses(tools: RuntimeCaller, powerEpoch: PowerEpoch): HarnessLister {
  return async (refresh = false) => {
    const deadline = createDeadline(powerEpoch, TIMEOUT_MS);
    const { signal } = deadline;
    try {
      const given = refresh ? { refresh } : {};
      const options = { signal, deferRefusalReport: true };
      const answer = await untilAborted(tools.call(harnessTools.list_harnesses, given, options), signal);
      if (answer?.ok) return answer.data;
      if (answer) throw answer.cause;
      throw deadline.interrupted(signal.reason) ? noAnswer(signal.reason) : signal.reason;
    } finally {
      deadline.dispose();
    }
  };
}
