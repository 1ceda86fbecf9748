import { untilAborted } from "@mivo/shared/runtime/calling/call";
import { runtimeErrorFromResult } from "@mivo/shared/runtime/calling/call-failure";
import { toolRequest } from "@mivo/shared/runtime/protocol/tools/define";
import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { noAnswer, type RuntimeTools } from "./client";
import { createDeadline, type PowerEpoch } from "./deadline";

/** Looking at every installed AI app takes its time. */
const TIMEOUT_MS = 30_000;

/** Asks the Runtime for the AI apps; with `refresh` it looks at them anew. The answer is unchecked. */
export type HarnessLister = (refresh?: boolean) => Promise<unknown>;

export function mainHarnesses(tools: Pick<RuntimeTools, "callTool">, powerEpoch: PowerEpoch): HarnessLister {
  return async (refresh = false) => {
    const deadline = createDeadline(powerEpoch, TIMEOUT_MS);
    const { signal } = deadline;
    try {
      const request = toolRequest(harnessTools.list_harnesses, refresh ? { refresh } : {});
      const result = await untilAborted(tools.callTool(request, { signal }), signal);
      if (result?.isError) throw new Error(runtimeErrorFromResult(result)?.message);
      if (result) return result.structuredContent;
      throw deadline.interrupted(signal.reason) ? noAnswer(signal.reason) : signal.reason;
    } finally {
      deadline.dispose();
    }
  };
}
