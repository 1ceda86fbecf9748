import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { reportFailedResult } from "../../../coworkers/start-failures";
import type { StartedChat, StartResult } from "../../../coworkers/start-result";
import type { ChatStartPlanner, StartRequest } from "./planner";

/** A planner that starts its session at most once, however often and for whatever message it is run. */
export function startOnce(
  start: (client: RuntimeCaller, request: StartRequest) => Promise<StartResult>,
): ChatStartPlanner {
  let started: StartedChat | null = null;
  let running: Promise<StartResult> | null = null;

  async function begin(client: RuntimeCaller, request: StartRequest): Promise<StartResult> {
    try {
      const result = await start(client, request);
      if (result.ok) started = result;
      return reportFailedResult(result);
    } finally {
      running = null;
    }
  }

  return {
    async run(client, request) {
      if (started) return { ...started, reused: true };
      if (running) {
        // The session begins with the message of the earlier run.
        const result = await running;
        return result.ok ? { ...result, reused: true } : result;
      }
      running = begin(client, request);
      return running;
    },
  };
}
