import { fullToolInput, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { isHelperTool } from "@mivo/shared/tools/classify";
import { isPersonCancel, settlesMessage } from "../../../stores/turn-ends";
import type { LimitRefusal, TranscriptInput } from "./model";
import { applyToolRefusal } from "./refusals";
import {
  addEarlyRequest,
  attachRequestToCall,
  type EarlyRequests,
  matchRequestToCall,
  type PermissionAsk,
  type ToolCall,
} from "./requests";

/** What a turn's events tell of tools. */
export interface ToolEvents {
  readonly calls: readonly ToolCall[];
  readonly requests: readonly PermissionAsk[];
  readonly refusals: readonly { readonly source: SessionEvent; readonly refusal: LimitRefusal }[];
  readonly skill: string | null;
  /** The helper, by its call, to whose work a call or a request belongs, by their ids. */
  readonly helpers: ReadonlyMap<string, string>;
}

/** Reads the events of one turn again and again; where it grew, only the new ones. */
export function createToolReader(input: TranscriptInput): (events: readonly SessionEvent[]) => ToolEvents {
  let state = createReadingState(input);
  let count = 0;
  let last: SessionEvent | undefined;
  return (events) => {
    if (count > events.length || events[count - 1] !== last) {
      state = createReadingState(input);
      count = 0;
    }
    for (; count < events.length; count += 1) state.read(events[count] as SessionEvent);
    last = events[count - 1];
    return state.known();
  };
}

function createReadingState(input: TranscriptInput) {
  const { harness } = input;
  const calls: ToolCall[] = [];
  const callsById = new Map<string, ToolCall>();
  const requests: PermissionAsk[] = [];
  const refusals: { readonly source: SessionEvent; readonly refusal: LimitRefusal }[] = [];
  const early: EarlyRequests = new Map();
  /** Calls without a result, and the ids of those that are helpers. */
  const open = new Set<ToolCall>();
  const openHelpers = new Set<string>();
  const helpers = new Map<string, string>();
  let skill: string | null = null;
  /** Calls that failed and after which nothing else has happened yet. */
  let justFailed: ToolCall[] = [];
  const isHelperCall = ({ tool }: Pick<ToolCall, "tool">) => isHelperTool(harness, tool);
  const soleOpenHelperCall = () => (openHelpers.size === 1 ? ([...openHelpers][0] ?? null) : null);

  function read(event: SessionEvent): void {
    if (settlesMessage(event) || event.type === "login_required") {
      const wasStopped = event.type === "interrupted";
      for (const call of open) call.endedAs = wasStopped ? "stopped" : "failed";
      if (isPersonCancel(event)) for (const call of justFailed) call.endedAs = "stopped";
    }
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
        if (call.helper !== null) helpers.set(call.callId, call.helper);
        calls.push(call);
        open.add(call);
        callsById.set(call.callId, call);
        attachRequestToCall(early, call);
        break;
      }
      case "tool_result": {
        const { call_id, output, is_error } = event.payload;
        openHelpers.delete(call_id);
        const call = callsById.get(call_id);
        if (call && !call.stoppedByMivo) {
          // A late result is one all the same, unless the person had enough of it.
          if (call.endedAs === "failed") delete call.endedAs;
          delete call.shown;
          Object.assign(call, { output, failed: is_error });
          if (is_error) justFailed.push(call);
        }
        if (call) open.delete(call);
        break;
      }
      case "permission_request": {
        const { payload, seq, at } = event;
        const tool = payload.tool;
        const input = fullToolInput(payload);
        const forHelper = openHelpers.size > 0 && !isHelperCall(payload);
        const free = [...open].filter(({ requestId }) => requestId === null);
        const call = matchRequestToCall(free, tool, input, { anyCall: !forHelper, skip: isHelperCall });
        const request: PermissionAsk = {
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
        };
        if (call) call.requestId = request.requestId;
        else addEarlyRequest(early, request);
        if (request.helper !== null) helpers.set(request.requestId, request.helper);
        requests.push(request);
        break;
      }
      case "tool_refused": {
        const refusal = applyToolRefusal(event, calls, input);
        if (refusal) refusals.push({ source: event, refusal });
        for (const call of open) if (call.refused || call.output !== null) open.delete(call);
        // A helper that was refused never starts, and has no result.
        for (const id of openHelpers) {
          const helper = callsById.get(id);
          if (helper?.refused || helper?.output !== null) openHelpers.delete(id);
        }
        break;
      }
    }
  }

  return { read, known: (): ToolEvents => ({ calls, requests, refusals, skill, helpers }) };
}

/** The skill that a call of Claude's names, without the plugin that it came with. */
export function skillName(engine: string, tool: string, input: string): string | null {
  if (engine !== "claude" || tool !== "Skill") return null;
  const [, name = ""] = /"(?:skill|command)"\s*:\s*"([^"\\]*)"/.exec(input) ?? [];
  return name.slice(name.lastIndexOf(":") + 1).replace(/^\//, "") || null;
}
