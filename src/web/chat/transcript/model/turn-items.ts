import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { QuestionPayload } from "@mivo/shared/runtime/protocol/questions";
import { isQuietTool, toolActivity, toolKind } from "@mivo/shared/tools/classify";
import { aiAppName } from "../../../engines/apps/names";
import { describeToolAsk } from "../../tools/ask";
import { describeToolFacts } from "../../tools/facts";
import { askUserQuestionInput, sameAskUserQuestion } from "./engine-questions";
import { internalFileRole } from "./file-roles";
import { groupHelperSteps } from "./helper-groups";
import type { PermissionRecord, StepItem, StepRecord, StreamedText, TranscriptItem } from "./model";
import type { ToolCall } from "./requests";
import { turnTexts } from "./texts";
import { createToolReader, skillName, type ToolEvents } from "./tool-events";
import type { TurnContext } from "./turn-context";
import { turnEndings } from "./turn-endings";
import { turnPermissions } from "./turn-permissions";
import type { Turn } from "./turns";

export interface ParsedTurn {
  readonly text: string;
  readonly skill: string | null;
  readonly permissions: readonly PermissionRecord[];
  readonly items: readonly TranscriptItem[];
}

export function buildTurnItems(turn: Turn, context: TurnContext, live: StreamedText | null): ParsedTurn {
  const { events, notes } = turn;
  const { memory } = context;
  const { calls, requests, refusals, skill, helpers } = toolEventsOf(events, context);
  const permissions = turnPermissions(requests, turn, context);

  const permissionOfCall = new Map<string, PermissionRecord>();
  for (const { permission } of permissions)
    if (permission.callId) permissionOfCall.set(permission.callId, permission);
  const questions = notes.filter((event) => event.type === "question");
  const attached = new Set<PermissionRecord>();
  const items: TranscriptItem[] = [];
  for (const call of calls) {
    const asked = permissionOfCall.get(call.callId) ?? null;
    const permission = asked?.helper && asked.pending ? null : asked;
    if (permission) attached.add(permission);
    const known = call.shown?.asked === asked ? call.shown.item : undefined;
    const item = known ?? stepItem(call, asked, permission, context, turn.completed);
    // The Runtime's own request stands for the tool call that led to it.
    const isTold = !permission && item?.step.questions && questions.some(isSameAs(item.step.questions));
    if (item && !isTold) items.push(item);
    // A result that is no failure is the last word on a call.
    if (item && !known && call.output !== null && !call.failed && !call.endedAs) call.shown = { asked, item };
  }
  for (const { seq, permission } of permissions) {
    if (attached.has(permission)) continue;
    const isLast = permission.helper && permission.pending;
    items.push(
      memory.items(permission, [seq], () => ({
        type: "permission",
        key: `permission-${seq}`,
        seq: isLast ? Number.MAX_SAFE_INTEGER : seq,
        permission,
      })),
    );
  }
  for (const { source, refusal } of refusals) {
    const { seq } = refusal;
    items.push(memory.items(source, [], () => ({ type: "refusal", key: `refusal-${seq}`, seq, refusal })));
  }
  const texts = turnTexts(events, live, context.breaks, memory.texts);
  for (const text of texts)
    if (text.text.trim() !== "" || text.live)
      items.push(
        memory.items(text, [], () => {
          const { id, ...rest } = text;
          return { type: "text", key: `text-${id}`, ...rest };
        }),
      );
  for (const { source, ...ending } of turnEndings(events)) {
    const engine = aiAppName(context.input.harness);
    items.push(
      memory.items(source, [ending.begun, engine], () => ({
        type: "ending",
        key: `ending-${ending.seq}`,
        ...ending,
        engine,
      })),
    );
  }
  items.sort((a, b) => a.seq - b.seq);

  const helperOf = (item: TranscriptItem) => {
    if (item.type === "step") return helpers.get(item.step.callId) ?? null;
    return item.type === "permission" ? (helpers.get(item.permission.requestId) ?? null) : null;
  };
  return {
    text: texts.map(({ text }) => text).join("\n\n"),
    skill,
    permissions: permissions.map(({ permission }) => permission),
    items: groupHelperSteps(items, helperOf, memory.helpers),
  };
}

function toolEventsOf(events: readonly SessionEvent[], { input, memory }: TurnContext): ToolEvents {
  const [first] = events;
  const read = first ? memory.readers(first, [], () => createToolReader(input)) : createToolReader(input);
  return read(events);
}

const isSameAs =
  (questions: NonNullable<StepRecord["questions"]>) =>
  ({ payload }: { readonly payload: QuestionPayload }) =>
    sameAskUserQuestion(questions, payload);

// Steps

/** Null where the call says nothing to the person. */
function stepItem(
  call: ToolCall,
  asked: PermissionRecord | null,
  permission: PermissionRecord | null,
  context: TurnContext,
  isOver: boolean,
): StepItem | null {
  const { harness } = context.input;
  const { source, seq, output, failed, stoppedByMivo, stoppedByApp, safetyCheck, safetyUndecided } = call;
  const isQuiet = call.requestId === null && stoppedByMivo === undefined && isQuietTool(harness, call.tool);
  if (call.refused || isQuiet) return null;
  const endedAs = call.endedAs ?? (isOver && output === null ? "failed" : undefined);
  const parts = [output, failed, endedAs, stoppedByMivo, stoppedByApp, safetyCheck, safetyUndecided];
  const step = context.memory.steps(
    source,
    parts,
    (): StepRecord => ({
      ...context.memory.calls(source, [], () => describeCall(call, context)),
      result: output,
      failed,
      ...(endedAs && { endedAs }),
      ...(stoppedByMivo && { stoppedByMivo }),
      ...(stoppedByApp && { stoppedByApp: aiAppName(harness) }),
      ...(safetyCheck && { safetyCheck }),
      ...(safetyUndecided && { safetyUndecided }),
    }),
  );
  const kind = asked?.kind ?? step.kind;
  return context.memory.items(source, [step, permission, kind], () => ({
    type: "step",
    key: `step-${seq}`,
    seq,
    step: kind === step.kind ? step : { ...step, kind },
    permission,
  }));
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
