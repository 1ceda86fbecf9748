import { fullToolInput, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { QuestionPayload } from "@mivo/shared/runtime/protocol/questions";
import { isHelperTool, isQuietTool, toolActivity, toolKind } from "@mivo/shared/tools/classify";
import { aiAppName } from "../../../engines/apps/names";
import { isPersonCancel } from "../../../stores/turn-ends";
import { describeToolAsk } from "../../tools/ask";
import { describeToolFacts } from "../../tools/facts";
import { askUserQuestionInput, sameAskUserQuestion } from "./engine-questions";
import { internalFileRole } from "./file-roles";
import { groupHelperSteps } from "./helper-groups";
import type {
  LimitRefusal,
  PermissionRecord,
  StepRecord,
  StreamedText,
  TranscriptInput,
  TranscriptItem,
} from "./model";
import { applyToolRefusal } from "./refusals";
import { attachRequestToCall, matchRequestToCall, type PermissionAsk, type ToolCall } from "./requests";
import { turnTexts } from "./texts";
import type { TurnContext } from "./turn-context";
import { turnEndings } from "./turn-endings";
import { turnPermissions } from "./turn-permissions";

export interface ParsedTurn {
  readonly text: string;
  readonly skill: string | null;
  readonly permissions: readonly PermissionRecord[];
  readonly items: readonly TranscriptItem[];
}

export function buildTurnItems(
  events: readonly SessionEvent[],
  context: TurnContext,
  live: StreamedText | null,
): ParsedTurn {
  const { memory } = context;
  const { calls, requests, refusals, skill } = readToolEvents(events, context.input);
  const permissions = turnPermissions(requests, events, context);

  const steps = stepItems(calls, context);
  const permissionOfCall = new Map(
    permissions.flatMap(({ permission }) => (permission.callId ? [[permission.callId, permission]] : [])),
  );
  const questions = events.filter((event) => event.type === "question");
  const attached = new Set<PermissionRecord>();
  const items: TranscriptItem[] = [];
  for (const { source, seq, step } of steps) {
    const asked = permissionOfCall.get(step.callId) ?? null;
    const permission = asked?.helper && asked.pending ? null : asked;
    // The Runtime's own request stands for the tool call that led to it.
    if (!permission && step.questions && questions.some(isSameAs(step.questions))) continue;
    if (permission) attached.add(permission);
    const kind = asked?.kind ?? step.kind;
    items.push(
      memory.items(source, [step, permission, kind], () => ({
        type: "step",
        key: `step-${seq}`,
        seq,
        step: kind === step.kind ? step : { ...step, kind },
        permission,
      })),
    );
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

  const helpers = new Map<string, string | null>([
    ...calls.map((call) => [call.callId, call.helper] as const),
    ...requests.map((request) => [request.requestId, request.helper] as const),
  ]);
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

const isSameAs =
  (questions: NonNullable<StepRecord["questions"]>) =>
  ({ payload }: { readonly payload: QuestionPayload }) =>
    sameAskUserQuestion(questions, payload);

// Reading the events

interface ToolEvents {
  readonly calls: readonly ToolCall[];
  readonly requests: readonly PermissionAsk[];
  readonly refusals: readonly { readonly source: SessionEvent; readonly refusal: LimitRefusal }[];
  readonly skill: string | null;
}

function readToolEvents(events: readonly SessionEvent[], input: TranscriptInput): ToolEvents {
  const { harness } = input;
  const calls: ToolCall[] = [];
  const callsById = new Map<string, ToolCall>();
  const requests: PermissionAsk[] = [];
  const refusals: { readonly source: SessionEvent; readonly refusal: LimitRefusal }[] = [];
  const openHelpers = new Set<string>();
  let skill: string | null = null;
  /** Calls that failed and after which nothing else has happened yet. */
  let justFailed: ToolCall[] = [];
  const isHelperCall = ({ tool }: Pick<ToolCall, "tool">) => isHelperTool(harness, tool);
  const soleOpenHelperCall = () => (openHelpers.size === 1 ? ([...openHelpers][0] ?? null) : null);

  for (const event of events) {
    if (isPersonCancel(event))
      for (const call of calls) if (call.output === null || justFailed.includes(call)) call.cutOff = true;
    if (event.type !== "tool_result") justFailed = [];
    switch (event.type) {
      case "tool_call": {
        const { payload, seq, at } = event;
        const isHelper = isHelperCall(payload);
        const call: ToolCall = {
          source: event,
          callId: payload.call_id,
          seq,
          tool: payload.tool,
          input: fullToolInput(payload),
          at,
          helper: isHelper ? null : soleOpenHelperCall(),
          output: null,
          failed: false,
          requestId: null,
          refused: false,
        };
        skill ??= skillName(harness, call.tool, call.input);
        if (isHelper) openHelpers.add(call.callId);
        calls.push(call);
        callsById.set(call.callId, call);
        attachRequestToCall(requests, call);
        break;
      }
      case "tool_result": {
        const { call_id, output, is_error } = event.payload;
        openHelpers.delete(call_id);
        const call = callsById.get(call_id);
        if (call && !call.stoppedByMivo) {
          Object.assign(call, { output, failed: is_error });
          if (is_error) justFailed.push(call);
        }
        break;
      }
      case "permission_request": {
        const { payload, seq, at } = event;
        const tool = payload.tool;
        const input = fullToolInput(payload);
        const forHelper = openHelpers.size > 0 && !isHelperCall(payload);
        const call = matchRequestToCall(calls, tool, input, { anyCall: !forHelper, skip: isHelperCall });
        if (call) call.requestId = payload.request_id;
        requests.push({
          source: event,
          requestId: payload.request_id,
          seq,
          tool,
          input,
          actionKind: payload.kind,
          description: payload.description ?? null,
          at,
          forHelper,
          helper: forHelper ? soleOpenHelperCall() : null,
          folderConfirmation: payload.folder_confirmation,
          limitId: payload.origin === "limit" ? payload.limit_id : undefined,
          call,
        });
        break;
      }
      case "tool_refused": {
        const refusal = applyToolRefusal(event, calls, input);
        if (refusal) refusals.push({ source: event, refusal });
        // A helper that was refused never starts, and has no result.
        for (const id of openHelpers) {
          const helper = callsById.get(id);
          if (helper?.refused || helper?.output !== null) openHelpers.delete(id);
        }
        break;
      }
    }
  }
  return { calls, requests, refusals, skill };
}

/** The skill that a call of Claude's names, without the plugin that it came with. */
export function skillName(engine: string, tool: string, input: string): string | null {
  if (engine !== "claude" || tool !== "Skill") return null;
  const [, name = ""] = /"(?:skill|command)"\s*:\s*"([^"\\]*)"/.exec(input) ?? [];
  return name.slice(name.lastIndexOf(":") + 1).replace(/^\//, "") || null;
}

// Steps

function stepItems(calls: readonly ToolCall[], context: TurnContext) {
  const { harness } = context.input;
  return calls
    .filter(
      (call) =>
        !call.refused &&
        (call.requestId !== null || call.stoppedByMivo !== undefined || !isQuietTool(harness, call.tool)),
    )
    .map((call) => {
      const { source, seq, output, failed, cutOff, stoppedByMivo, stoppedByApp } = call;
      const { safetyCheck, safetyUndecided } = call;
      const parts = [output, failed, cutOff, stoppedByMivo, stoppedByApp, safetyCheck, safetyUndecided];
      const step = context.memory.steps(
        source,
        parts,
        (): StepRecord => ({
          ...context.memory.calls(source, [], () => describeCall(call, context)),
          result: output,
          failed,
          ...(cutOff && { cutOff }),
          ...(stoppedByMivo && { stoppedByMivo }),
          ...(stoppedByApp && { stoppedByApp: aiAppName(harness) }),
          ...(safetyCheck && { safetyCheck }),
          ...(safetyUndecided && { safetyUndecided }),
        }),
      );
      return { source, seq, step };
    });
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
