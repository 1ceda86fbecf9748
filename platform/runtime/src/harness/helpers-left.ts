import type { SessionUpdate } from "@agentclientprotocol/sdk";
import { z } from "zod";

const ReportSchema = z.object({
  rawInput: z.object({ agentsStates: z.record(z.string(), z.object({ status: z.string() })) }),
});
const AT_WORK: readonly string[] = ["pendingInit", "running"];

/** Codex ends its turn while helpers still work, and has nobody hear what they find out before the next message. */
export function createHelpersLeft() {
  const atWork = new Set<string>();
  /** Those of them that the coworker was told to wait for. */
  const awaited = new Set<string>();
  return {
    note(update: SessionUpdate): void {
      const states = ReportSchema.safeParse(update).data?.rawInput.agentsStates ?? {};
      for (const [id, { status }] of Object.entries(states)) {
        awaited.delete(id);
        if (AT_WORK.includes(status)) atWork.add(id);
        else atWork.delete(id);
      }
    },
    areAtWork: () => atWork.size > 0,
    /** Those that nobody waits for yet; from now on somebody does. */
    await(): readonly string[] {
      const left = [...atWork].filter((id) => !awaited.has(id));
      for (const id of left) awaited.add(id);
      return left;
    },
    /** Something else has come between. */
    leave(helpers: readonly string[]): void {
      for (const id of helpers) awaited.delete(id);
    },
  };
}
