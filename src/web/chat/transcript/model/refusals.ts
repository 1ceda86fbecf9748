import type { EventOf } from "@mivo/shared/runtime/protocol/events";
import { STOP_REASONS } from "@mivo/shared/runtime/stop-reasons";
import { limitToolKind } from "@mivo/shared/tools/classify";
import { describeAskedFacts, describeToolAsk } from "../../tools/ask";
import type { LimitRefusal, MivoStop, TranscriptInput } from "./model";
import type { ToolCall } from "./requests";

/** What the Runtime's own check of limits says when it stops a call, also that of another version. */
export const LIMIT_REFUSAL_TEXTS: ReadonlyMap<string, MivoStop> = new Map([
  [STOP_REASONS.ownFiles, "limits"],
  [STOP_REASONS.ownServers, "check"],
  [STOP_REASONS.elsewhere, "elsewhere"],
  [STOP_REASONS.unreadable, "check"],
  [STOP_REASONS.unasked, "check"],
  [STOP_REASONS.denied, "check"],
  ["Mivo couldn't tell where the command writes", "unresolved"],
  ["Never change the files that hold Mivo's hard limits", "hard"],
  ["Mivo could not tell which session this is, so it cannot ask for approval; ask again.", "check"],
  ["Mivo could not reach its Runtime to ask for approval; ask again.", "check"],
  ["Nobody answered the request for approval in time; ask again.", "check"],
  ["Mivo could not read the Runtime's answer to the request for approval; ask again.", "check"],
  ["Nobody answered this request in time; ask again.", "check"],
  ["Mivo could not tell whether this call names a protected file, so it did not run; ask again.", "check"],
  ["The Runtime caller denied this action.", "check"],
]);

export const limitRefusalCategory = (text: string): MivoStop | null => LIMIT_REFUSAL_TEXTS.get(text) ?? null;

/** Notes on the refused call who stopped it. Gives what a limit of the chat's own has refused. */
export function applyToolRefusal(
  { seq, at, payload }: EventOf<"tool_refused">,
  call: ToolCall,
  {
    harness,
    project = "",
    cwd = "",
    limitKind,
  }: Pick<TranscriptInput, "harness" | "project" | "cwd" | "limitKind">,
): LimitRefusal | null {
  const { tool, input, reason, cause, undecided, limit_id, limit_kind } = payload;
  const toolKind = limitToolKind(harness, tool);
  // The person may have changed the limit since, or taken it away; only older events leave its kind to be looked up.
  const kind =
    cause === undefined
      ? (limit_kind ?? limitKind?.(reason, toolKind) ?? (limit_id === undefined ? null : toolKind))
      : null;
  if (kind) {
    call.refused = true;
    const ask = describeToolAsk(harness, tool, input, cwd);
    const facts = describeAskedFacts(kind, { ask, tool, input }, project, cwd);
    // Nobody knows how many files a command would have touched.
    const count = ask.type === "runCommand" ? 0 : facts.count;
    return { seq, limit: reason, kind, facts: { ...facts, count }, at };
  }
  const stop = cause === undefined ? limitRefusalCategory(reason) : null;
  Object.assign(call, { output: reason, failed: true });
  if (stop) call.stoppedByMivo = stop;
  else call.stoppedByApp = true;
  if (cause) call.safetyCheck = true;
  if (!stop && undecided) call.safetyUndecided = true;
  return null;
}
