import { limitTools } from "@mivo/shared/runtime/protocol/tools/limits";
import { currentRuntime } from "../stores/current-runtime";
import { rereadRecord } from "../stores/record-tables";
import { findHardLimit } from "../stores/records";
import { limitIdentityKey } from "./records";

const LIMIT_REMOVAL_TIMEOUT = 125_000;
const MAX_TRIES = 4;

/**
 * Asks about a limit as the person has seen it. The Runtime writes to a limit while it works that out: then this asks again
 * about the same limit in its newer version.
 */
async function askAsSeen<Answer>(
  id: string,
  if_version: number,
  ask: (version: number) => Promise<Answer>,
  isOutdated: (answer: Answer) => boolean,
): Promise<Answer> {
  const seen = findHardLimit(id);
  let answer = await ask(if_version);
  for (let tries = 1; tries < MAX_TRIES && isOutdated(answer); tries += 1) {
    await rereadRecord("hard_limits", id);
    const now = findHardLimit(id);
    const isSame =
      seen?.record_version === if_version && limitIdentityKey(now?.value) === limitIdentityKey(seen.value);
    if (!isSame || now?.record_version === undefined) break;
    answer = await ask(now.record_version);
  }
  return answer;
}

type LimitRemoval = "removed" | "changed" | "already_removed" | "failed";

/** Takes a limit away as the person has seen it; "changed" where it is another one by now. */
export async function removeLimit(
  scope: "project" | "coworker",
  id: string,
  if_version: number,
): Promise<LimitRemoval> {
  const client = currentRuntime();
  if (!client) return "failed";
  const ask = async (version: number): Promise<LimitRemoval> => {
    const limit = { scope, id, if_version: version };
    const reply = await client.call(limitTools.remove_limit, limit, {
      timeout: LIMIT_REMOVAL_TIMEOUT,
    });
    return reply.ok ? reply.data.status : "failed";
  };
  return askAsSeen(id, if_version, ask, (status) => status === "changed");
}

type RemovalAnswer =
  { readonly ok: true } | { readonly ok: false; readonly error: { readonly code: "unavailable" | "failed" } };

/** Tells a coworker whether a limit goes that it asked to have removed. */
export async function answerLimitRemoval(
  id: string,
  if_version: number,
  decision: "allow" | "deny",
): Promise<RemovalAnswer> {
  const client = currentRuntime();
  if (!client) return { ok: false, error: { code: "unavailable" } };
  const ask = (version: number) =>
    client.call(
      limitTools.answer_limit_removal,
      { id, if_version: version, decision },
      { timeout: LIMIT_REMOVAL_TIMEOUT },
    );
  const reply = await askAsSeen(
    id,
    if_version,
    ask,
    (answer) => !answer.ok && answer.error.code === "record_version_conflict",
  );
  return reply.ok ? { ok: true } : { ok: false, error: { code: "failed" } };
}
