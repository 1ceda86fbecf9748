import { chatStart, type StartFacts } from "@mivo/shared/coworkers/chat-start";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { launchFailure, type RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import type { StartResult } from "../../../coworkers/start-result";
import { spawnWithSkills } from "../../../runtime/spawn-with-skills";
import { startWithModeRecovery } from "../recovery";
import { browserOption } from "../session-options";

/** The session that an earlier try has started under the same key. */
export function reusedSpawnSession({ code, details }: RuntimeErrorData): string | null {
  if (code !== "invalid_params" || details?.reason !== "spawn_key_reused") return null;
  return SessionIdSchema.safeParse(details.session_id).data ?? null;
}

/** Starts the session, or finds the one that its key has started before. */
export async function spawnChat(client: RuntimeCaller, facts: StartFacts): Promise<StartResult> {
  const result = await startWithModeRecovery(
    (body) =>
      spawnWithSkills(client, body, {
        deferRefusalReport: (error) => reusedSpawnSession(error) !== null,
      }),
    { ...chatStart(facts), ...browserOption(facts.engine) },
  );
  if (result.ok) return { ok: true, sessionId: result.data.session_id };
  const reused = reusedSpawnSession(result.error);
  return reused === null ? launchFailure(result.error) : { ok: true, sessionId: reused, reused: true };
}
