/*
 * Narrows a performance transaction in two passes until little more than its name, ids, times,
 * outcome and a few counts remain. The scrubber made here first turns away events with an unlisted
 * name or without crash permission, then hands the rest to the general pass, which scrubs texts
 * and rebuilds user, contexts and spans field by field. The second pass replaces the root's op,
 * status and data by what the trace's name allows, and keeps child spans for the page's startup
 * alone. A refused event comes back as an event without an id, which the envelope gate does not
 * let through.
 */
import { createDiagnosticPrivacy, type DiagnosticPrivacy } from "@mivo/shared/redaction/diagnostic-privacy";
import {
  ChatTraceAttributesSchema,
  StartupSpanSchema,
  TraceOutcomeSchema,
} from "@mivo/shared/report/telemetry";
import { definedFields } from "@mivo/shared/values/defined";
import type { Event, SpanJSON } from "@sentry/core";
import { z } from "zod";
import { scrubSentryEvent, type TextScrub } from "./privacy";
import { STAGE_SPAN_NAME, STARTUP_TRACE_NAMES, type TraceCandidate, type TraceName } from "./traces";

// Performance traces leave with a few names, times and counts, and with nothing else.

const STAGE_LIMIT = 64;
/**
 * Anchored at both ends and blind to case, so it matches a whole key: "Headers" and "query" are
 * dropped, "query_count" is not.
 */
const HIDDEN_DATA = /^(?:headers?|body|bodies|query|search)$/i;

/**
 * The consent arrives as an unknown value. Parsing keeps these two fields, strips any others, and
 * yields nothing when one is absent or of the wrong type; the consent context is then left out.
 */
const TraceConsentSchema = z.object({ consented_at: z.number(), consent_version: z.string() });

/** What stays of any transaction. */
export function scrubTransactionEvent(
  event: Event,
  privacy: DiagnosticPrivacy,
  scrubEvent: (event: Event) => Event,
  candidate?: TraceCandidate,
): Event {
  // Query strings go before the diagnostic scrub: everything from a question mark to the next
  // blank is cut, so "GET /a?b=1 done" becomes "GET /a done".
  const scrubText = (text: string) => privacy.scrubDiagnosticText(text.replace(/\?\S*/g, ""));
  const scrubTextField = (text: string | undefined) => (text === undefined ? undefined : scrubText(text));
  // Keeps a flat record. Nested objects, arrays and null are dropped because nothing below the
  // first level would get the key check and text scrub applied here.
  const scrubData = (data: unknown): Record<string, string | number | boolean> => {
    const kept: Record<string, string | number | boolean> = {};
    for (const [name, value] of Object.entries(privacy.scrubDiagnosticData(data) ?? {})) {
      if (HIDDEN_DATA.test(name)) continue;
      if (typeof value === "string") kept[name] = scrubText(value);
      else if (typeof value === "number" || typeof value === "boolean") kept[name] = value;
    }
    return kept;
  };

  // Read from the event as it came in, because the contexts returned below are built anew from it
  // and replace those of the scrubbed event.
  const { trace } = event.contexts ?? {};
  // The event scrubber sees neither type nor spans. Both are put back below, the spans after a
  // scrub of their own.
  const { type: _, spans = [], ...fields } = event;
  // Naming these fields here is what removes them. The user comes back below, but solely from the
  // candidate, so a trace started without one carries no user.
  const { request, user, extra, server_name, modules, message, logentry, exception, debug_meta, ...kept } =
    scrubEvent(fields as Event);
  // Without a candidate this parses undefined, which fails quietly and leaves no consent.
  const consent = TraceConsentSchema.safeParse(candidate?.consent).data;
  return {
    ...kept,
    type: "transaction",
    ...(event.start_timestamp !== undefined && { start_timestamp: event.start_timestamp }),
    ...(event.transaction !== undefined && { transaction: scrubText(event.transaction) }),
    ...(candidate && { user: { id: candidate.user.id, org: candidate.user.org } }),
    contexts: {
      ...(trace && {
        trace: {
          trace_id: scrubText(trace.trace_id),
          span_id: scrubText(trace.span_id),
          ...definedFields({
            parent_span_id: scrubTextField(trace.parent_span_id),
            op: scrubTextField(trace.op),
            status: scrubTextField(trace.status),
          }),
          data: scrubData(trace.data),
        },
      }),
      ...(consent && { performance_trace_consent: consent }),
    },
    spans: spans.map(
      (span): SpanJSON => ({
        span_id: scrubText(span.span_id),
        trace_id: scrubText(span.trace_id),
        start_timestamp: span.start_timestamp,
        status: span.status,
        ...definedFields({
          parent_span_id: scrubTextField(span.parent_span_id),
          timestamp: span.timestamp,
          op: scrubTextField(span.op),
          description: scrubTextField(span.description),
        }),
        data: scrubData(span.data),
      }),
    ),
  };
}

/** An event without an id: whatever it was made from is not sent. */
const EMPTY: Event = { type: "transaction" };

/**
 * The list is widened to unknown so that includes accepts a value not yet known to be a name;
 * undefined simply gives false.
 */
const isTraceName = (name: unknown): name is TraceName =>
  (STARTUP_TRACE_NAMES as readonly unknown[]).includes(name);

export type TransactionScrub = (event: Event, candidate?: TraceCandidate) => Event;

/**
 * Builds the privacy helper once and reuses it for each event, while the crash permission is asked
 * per event, so a change of it takes effect with the next one.
 */
export function createTransactionScrubber(
  home: string,
  redact: TextScrub,
  crashAllowed: () => boolean,
): TransactionScrub {
  const privacy = createDiagnosticPrivacy({
    home: () => home,
    environment: () => process.env,
    rememberedText: redact,
  });
  return (event, candidate) => {
    const name = event.transaction;
    if (!isTraceName(name) || !crashAllowed()) return EMPTY;
    // Breadcrumbs survive the general pass and are taken off here.
    const { breadcrumbs: _, ...scrubbed } = scrubTransactionEvent(
      event,
      privacy,
      (inner) => scrubSentryEvent(inner, redact),
      candidate,
    );
    const trace = scrubbed.contexts?.trace;
    if (!trace) return EMPTY;
    // The checked name overwrites op, and a status other than "ok" is flattened: a root closed
    // with "internal_error" leaves as "unknown_error". Tags are emptied, and spans pass for
    // "web.startup" alone.
    return {
      ...scrubbed,
      contexts: {
        ...scrubbed.contexts,
        trace: {
          ...trace,
          op: name,
          status: trace.status === "ok" ? "ok" : "unknown_error",
          data: traceData(name, trace.data ?? {}),
        },
      },
      tags: {},
      spans: name === "web.startup" ? stageSpans(scrubbed.spans ?? [], trace) : [],
    };
  };
}

/**
 * A bad value is caught and becomes undefined instead of failing the parse, so one odd attribute
 * does not cost the whole trace. Undeclared keys are stripped.
 */
const TraceDataSchema = z.object({
  "desktop.outcome": z.enum(["success", "error", "cancelled"]).optional().catch(undefined),
});
const ChatDataSchema = TraceDataSchema.extend({
  outcome: TraceOutcomeSchema.optional().catch(undefined),
  message_count: ChatTraceAttributesSchema.shape.message_count.catch(undefined),
  source: ChatTraceAttributesSchema.shape.source.catch(undefined),
});

const traceData = (name: TraceName, data: object) =>
  definedFields((name === "desktop.chat.open" ? ChatDataSchema : TraceDataSchema).parse(data));

/**
 * Stage and outcome have no fallback, so a span in which either is invalid is dropped whole. An
 * invalid count merely disappears from a span that stays.
 */
const StageDataSchema = StartupSpanSchema.pick({ sync_stage: true, outcome: true })
  .extend({
    row_count: StartupSpanSchema.shape.row_count.catch(undefined),
    byte_count: StartupSpanSchema.shape.byte_count.catch(undefined),
  })
  .strip();

/**
 * Cuts to the limit before it filters, so spans that are no stages use up places too: of 70 spans
 * the last 6 are not looked at.
 */
const stageSpans = (
  spans: readonly SpanJSON[],
  root: { readonly trace_id: string; readonly span_id: string },
): SpanJSON[] =>
  spans.slice(0, STAGE_LIMIT).flatMap((span) => {
    const data = StageDataSchema.safeParse(span.data).data;
    // A stage must be a direct child of this root. The ids compare correctly because both sides
    // went through the same text scrub.
    const isStage =
      span.op === STAGE_SPAN_NAME &&
      span.description === STAGE_SPAN_NAME &&
      span.trace_id === root.trace_id &&
      span.parent_span_id === root.span_id;
    if (!isStage || !data) return [];
    return [
      { ...span, data: definedFields(data), status: data.outcome === "error" ? "unknown_error" : "ok" },
    ];
  });
