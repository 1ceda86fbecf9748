import { LIST_CONNECTED_BROWSERS_TOOL, SWITCH_BROWSER_TOOL } from "@mivo/shared/runtime/protocol/enums";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { insteadMessageKey } from "@mivo/shared/runtime/protocol/ids";
import type { QuestionPayload } from "@mivo/shared/runtime/protocol/questions";
import { stopsWriting } from "../../../stores/turn-ends";
import { describeToolAsk } from "../../tools/ask";
import { describeToolFacts } from "../../tools/facts";
import { describeRequest } from "./describe-request";
import type { BrowserChoices, PermissionRecord, TranscriptInput } from "./model";
import {
  insteadText,
  isSettledRequest,
  markPendingRequest,
  type PermissionAsk,
  recordedDecision,
} from "./requests";
import type { TurnContext } from "./turn-context";
import type { RequestResolution, Turn } from "./turns";

interface PlacedPermission {
  readonly seq: number;
  readonly permission: PermissionRecord;
}

/** The requests and questions of a turn in their order, with what the person must answer now. */
export function turnPermissions(
  requests: readonly PermissionAsk[],
  turn: Turn,
  context: TurnContext,
): readonly PlacedPermission[] {
  const placed = [...permissionItems(requests, turn, context), ...questionItems(turn, context)];
  return pendingMarked(
    placed.sort((a, b) => a.seq - b.seq),
    context,
  );
}

function permissionItems(
  requests: readonly PermissionAsk[],
  { notes: events, completed: isOver }: Turn,
  context: TurnContext,
): readonly PlacedPermission[] {
  const { cwd = "", decisions, sessionId } = context.input;
  return requests.map((request) => {
    const { source, requestId, seq, call, actionKind, description, at, folderConfirmation, limitId } =
      request;
    const tool = request.tool || (call?.tool ?? "");
    const input = request.input || (call?.input ?? "");
    const resolution = context.resolutions.get(requestId);
    const answer = resolution?.type === "permission_resolved" ? resolution : undefined;
    const decision = answer?.payload.decision ?? recordedDecision(requestId, call, decisions);
    const instead = insteadText(sessionId, requestId, decision);
    const echoed =
      instead !== null && (instead.echoed || isShownAsMessage(requestId, seq, instead.text, events));
    const isCancelled = answer?.payload.by === "cancel";
    // The coworker came to the end of its work without an answer; otherwise it was stopped, or broke off.
    const isTooLate =
      isCancelled && isOver && !events.some((event) => event.seq > answer.seq && stopsWriting(event));
    const settled =
      isTooLate || (decision === "deny" && sessionId !== undefined && isSettledRequest(requestId));
    const described = context.memory.asks(source, [tool, input, call?.tool], () => {
      const asked = { tool, input, actionKind, description, calledTool: call?.tool };
      return describeRequest(asked, context.input, context.place?.projectFolder ?? cwd);
    });
    const parts = [described, call?.callId, decision, instead, echoed, settled, request.forHelper, answer];
    const permission = context.memory.permissions(
      source,
      parts,
      (): PermissionRecord => ({
        ...described,
        ...(answer?.payload.by === "parent" && { parentAnswered: true }),
        ...(isCancelled && !settled && { unanswered: true }),
        ...(folderConfirmation && { folderConfirmation }),
        ...(limitId !== undefined && { limitId }),
        requestId,
        callId: call?.callId ?? null,
        decision,
        instead: instead && { ...instead, echoed },
        pending: false,
        waiting: 0,
        helper: request.forHelper,
        settled,
        at: answer?.at ?? at,
      }),
    );
    return { seq, permission };
  });
}

/** An AI app that hears only yes or no gets the rest as a message, which the person may take back while it waits. */
function isShownAsMessage(requestId: string, seq: number, text: string, events: readonly SessionEvent[]) {
  const key = insteadMessageKey(requestId);
  const delivery = events.findLast((event) => event.type === "message_delivery" && event.payload.key === key);
  if (delivery?.type === "message_delivery") return delivery.payload.state !== "cancelled";
  return events.some(
    (event) => event.type === "user_message" && event.seq > seq && event.payload.text === text,
  );
}

const BROWSER_LIST_TOOLS: readonly string[] = [LIST_CONNECTED_BROWSERS_TOOL, SWITCH_BROWSER_TOOL];

interface BrowserListing {
  readonly callId: string;
  readonly browsers: readonly Browser[];
}

interface Browser {
  readonly device_id: string;
  readonly on_this_computer: boolean;
}

function questionItems({ events, notes }: Turn, context: TurnContext): readonly PlacedPermission[] {
  if (!notes.some(({ type }) => type === "question")) return [];
  const items: PlacedPermission[] = [];
  let listing: BrowserListing | null = null;
  for (const event of events) {
    if (event.type === "tool_call" && BROWSER_LIST_TOOLS.includes(event.payload.tool))
      listing = { callId: event.payload.call_id, browsers: [] };
    else if (event.type === "tool_result" && event.payload.call_id === listing?.callId)
      listing = { callId: listing.callId, browsers: event.payload.chrome_browsers ?? [] };
    else if (event.type === "question") {
      const { seq, payload, at } = event;
      const resolution = context.resolutions.get(payload.request_id);
      const browsers = listing?.browsers ?? [];
      const permission = context.memory.permissions(event, [resolution, browsers.length], () =>
        questionPermission(payload, at, resolution, browsers, context.input),
      );
      items.push({ seq, permission });
    }
  }
  return items;
}

function questionPermission(
  request: QuestionPayload,
  at: number,
  resolution: RequestResolution | undefined,
  browsers: readonly Browser[],
  { harness, project = "", sessionId = "" }: TranscriptInput,
): PermissionRecord {
  const resolved = resolution?.type === "question_resolved" ? resolution.payload : null;
  const choices = browserChoices(request, browsers);
  const answer = resolved?.state === "answered" ? "allow" : "deny";
  return {
    native: {
      sessionId,
      request,
      resolution: resolved,
      ...(choices.size > 0 && { browserChoices: choices }),
    },
    questions: null,
    requestId: request.request_id,
    callId: null,
    kind: "useTool",
    facts: describeToolFacts("useTool", "", "", project),
    ask: describeToolAsk(harness, "", "", ""),
    tool: "",
    input: "",
    decision: resolved && answer,
    instead: null,
    pending: false,
    waiting: 0,
    helper: false,
    settled: false,
    at,
  };
}

/** Options that name a browser end with its id: "Chrome (ab12)". */
function browserChoices({ questions }: QuestionPayload, browsers: readonly Browser[]): BrowserChoices {
  const labels = questions.flatMap(({ options }) => options.map(({ label }) => label));
  return new Map(
    labels.flatMap((label) => {
      const browser = browsers.find(
        ({ device_id }) => label.length > device_id.length + 3 && label.endsWith(` (${device_id})`),
      );
      if (!browser) return [];
      const name = label.slice(0, -(browser.device_id.length + 3));
      return [[label, { label: name, onThisComputer: browser.on_this_computer }] as const];
    }),
  );
}

/** Marks what the person must answer now. */
function pendingMarked(
  placed: readonly PlacedPermission[],
  context: TurnContext,
): readonly PlacedPermission[] {
  const { openRequestId, pendingQuestion } = context.input;
  if (!openRequestId && placed.every(({ permission }) => !permission.native)) return placed;
  const permissions = placed.map(({ permission }) => permission);
  const firstQuestion = permissions.find(({ native, decision }) => native && decision === null);
  const question = pendingQuestion === undefined ? firstQuestion?.requestId : pendingQuestion?.request_id;
  const marked = markPendingRequest(permissions, ({ native, requestId }) =>
    native ? requestId === question : requestId === openRequestId,
  );
  return placed.map(({ seq, permission }, index) => {
    const next = marked[index] ?? permission;
    return next === permission
      ? { seq, permission }
      : { seq, permission: context.memory.pending(permission, [next.waiting], () => next) };
  });
}
