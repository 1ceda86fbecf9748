import type { SessionUpdate } from "@agentclientprotocol/sdk";
import { z } from "zod";

const ReportSchema = z.object({
  rawInput: z.object({ agentsStates: z.record(z.string(), z.object({ status: z.string() })) }),
});
const AT_WORK: readonly string[] = ["pendingInit", "running"];

/** Codex ends its turn while helpers still work, and has nobody hear what they find out before the next message. */
export function createHelpersLeft() {
  const left = new Set<string>();
  return {
    note(update: SessionUpdate): void {
      const states = ReportSchema.safeParse(update).data?.rawInput.agentsStates ?? {};
      for (const [id, { status }] of Object.entries(states))
        if (AT_WORK.includes(status)) left.add(id);
        else left.delete(id);
    },
    /** Those of which nothing is known but that they work; they are forgotten. */
    take(): readonly string[] {
      const taken = [...left];
      left.clear();
      return taken;
    },
    putBack(taken: readonly string[]): void {
      for (const id of taken) left.add(id);
    },
  };
}
