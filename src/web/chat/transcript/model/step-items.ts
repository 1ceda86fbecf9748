import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { isQuietTool, toolActivity, toolKind } from "@mivo/shared/tools/classify";
import { aiAppName } from "../../../engines/apps/names";
import { describeToolAsk } from "../../tools/ask";
import { describeToolFacts } from "../../tools/facts";
import { askUserQuestionInput, sameAskUserQuestion } from "./engine-questions";
import { internalFileRole } from "./file-roles";
import type { StepItem, StepRecord } from "./model";
import type { ToolCall } from "./requests";
import { skillName } from "./tool-events";
import type { TurnContext } from "./turn-context";
import type { Turn } from "./turns";

/** How a call shows; null where it says nothing to the person. */
export function stepItem(call: ToolCall, { notes, completed }: Turn, context: TurnContext): StepItem | null {
  const { harness } = context.input;
  const { source, seq, output, failed, permission, stoppedByMivo, safetyCheck, safetyUndecided } = call;
  const isQuiet = call.requestId === null && stoppedByMivo === undefined && isQuietTool(harness, call.tool);
  // What a helper waits to be allowed stands in its question.
  const isAsked = permission?.helper === true && permission.pending;
  if (call.refused || isQuiet || isAsked) return null;
  const endedAs = call.endedAs ?? (completed && output === null ? "failed" : undefined);
  const described = context.memory.calls(source, [stoppedByMivo], () => describeCall(call, context));
  const { questions } = described;
  // The Runtime's own request stands for the tool call that led to it.
  const isTold = (event: SessionEvent) =>
    event.type === "question" && questions !== null && sameAskUserQuestion(questions, event.payload);
  if (!permission && questions && notes.some(isTold)) return null;
  const step: StepRecord = {
    ...described,
    ...(permission && { kind: permission.kind }),
    result: output,
    failed,
    ...(endedAs && { endedAs }),
    ...(stoppedByMivo && { stoppedByMivo }),
    ...(call.stoppedByApp && { stoppedByApp: aiAppName(harness) }),
    ...(safetyCheck && { safetyCheck }),
    ...(safetyUndecided && { safetyUndecided }),
  };
  return { type: "step", key: `step-${seq}`, seq, step, permission };
}

type CallDescription = Omit<StepRecord, "result" | "failed">;

function describeCall(
  { callId, tool, input, at, stoppedByMivo }: ToolCall,
  context: TurnContext,
): CallDescription {
  const { place } = context;
  const { harness, project = "", cwd = "" } = context.input;
  const kind = tool === "" && stoppedByMivo ? "runCommand" : toolKind(harness, tool);
  const internal = internalFileRole(place, harness, tool, input, cwd);
  const ask = internal && describeToolAsk(harness, tool, input, place?.projectFolder ?? cwd);
  return {
    questions: askUserQuestionInput(harness, tool, input),
    callId,
    kind,
    facts: describeToolFacts(kind, tool, input, project),
    tool,
    input,
    title: toolActivity(harness, tool, input),
    internal,
    preview: ask && ask.type !== "count" ? ask.preview : null,
    skill: skillName(harness, tool, input),
    at,
  };
}
