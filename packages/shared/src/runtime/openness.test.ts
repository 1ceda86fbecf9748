/*
 * Pins what happens to a field that a schema does not declare: it is dropped, refused or kept.
 * Both suites hand a schema and a filled-in sample to fieldFates and get back a fate by dotted
 * path, where the empty path is the top level. The first compares the whole result with a table
 * row. The second runs the sample events through SessionEventSchema and compares the paths that
 * refuse with STRICT_EVENTS. Making a schema stricter or looser at one of these paths therefore
 * shows up here as a changed fate.
 */
import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { CallTimingSchema, SlowRequestStagesSchema, WakeRecordReadSchema } from "../report/call-diagnostics";
import { type FieldFate, fieldFates } from "../values/field-fates";
import { ContinuationStartSchema } from "./protocol/continuation-start";
import { CopilotIdentityCheckSchema } from "./protocol/enums";
import { RelayRefusalSchema, RunnerFolderEvidenceSchema, RuntimeErrorDataSchema } from "./protocol/errors";
import { SessionEventSchema } from "./protocol/events";
import { ListHarnessesOutputSchema, ModelsOutputSchema } from "./protocol/harness";
import { QuestionReplySchema } from "./protocol/questions";
import { SAMPLE_EVENTS, sampleEvent } from "./protocol/sample-events";
import { SessionsOutputSchema, SpawnOutputSchema } from "./protocol/session";
import { StatusOutputSchema } from "./protocol/status";
import { ProjectCandidatesOutputSchema } from "./protocol/tools/folders";
import { LimitPolicyResultSchema } from "./protocol/tools/limits";

/**
 * The three prefixed ids share one uuid and differ only in ses_, grp_ or req_, while KEY is a bare
 * uuid.
 */
const SESSION = "ses_0192f3a1-7c4e-7abc-8def-0123456789ab";
const GROUP = "grp_0192f3a1-7c4e-7abc-8def-0123456789ab";
const REQUEST = "req_0192f3a1-7c4e-7abc-8def-0123456789ab";
const KEY = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";
/**
 * Used in two rows with different outcomes: under the routing candidates the window, with a score
 * added, drops an undeclared field, while as five_hour in the list of AI apps it refuses one. The
 * fate belongs to the schema at that place, not to the sample value.
 */
const quotaWindow = { used_percent: 40, resets_at: null };

/**
 * A row gives the title, the schema, a sample and the expected fate by path. Only objects have a
 * path: the list of AI apps has the top level, harnesses.0, its quota and the five_hour window,
 * but nothing for the array itself, for the strings in capabilities or for weekly, which is null.
 * So a nested object is covered only if the sample fills it in. Levels are judged separately: in
 * that row the top level drops an undeclared field though its elements refuse one, and in the
 * error record only details keeps it.
 */
const tables: [name: string, schema: z.ZodType, sample: object, fates: Record<string, FieldFate>][] = [
  [
    "a session's status",
    StatusOutputSchema,
    {
      session_id: SESSION,
      state: "failed",
      details: { reason: "continuation_reserved", session_id: SESSION, request_id: "r" },
      failure: { reason: null, retryable: true },
      harness: "claude",
      mode: "auto",
      model: null,
      model_change: { model: "opus", state: "pending" },
      cwd: "/home/ana",
      isolation: "none",
      group_id: GROUP,
      parent_session_id: null,
      depth: 0,
      started_at: 1,
      last_event_at: null,
      turns: 1,
      pending_permission: sampleEvent("permission_request").payload,
      pending: [
        {
          key: KEY,
          state: "held",
          accepted_at: 1,
          approval: { request_id: REQUEST, tool: "Bash", input: "ls" },
        },
      ],
      continued_from: { session_id: SESSION, request_id: "r" },
      routing: {
        harness: "claude",
        reason: "eligible",
        candidates: [
          { id: "claude", eligible: true, reason: "eligible", quota: { ...quotaWindow, score: 1 } },
        ],
      },
      usage: {
        turns: 1,
        input_tokens: 1,
        output_tokens: 1,
        cache_read_input_tokens: 0,
        cache_creation_input_tokens: 0,
        cost_usd: null,
        context_tokens: null,
        context_window_tokens: null,
      },
      connector_report: {
        chat_id: "c",
        left_out: [{ connector_id: "mail", name: "Mail", reason: "missing_key" }],
      },
    },
    {
      "": "dropped",
      details: "dropped",
      failure: "dropped",
      model_change: "dropped",
      pending_permission: "dropped",
      "pending_permission.folder_confirmation": "dropped",
      "pending.0": "refused",
      "pending.0.approval": "refused",
      continued_from: "refused",
      routing: "dropped",
      "routing.candidates.0": "dropped",
      "routing.candidates.0.quota": "dropped",
      usage: "dropped",
      connector_report: "dropped",
      "connector_report.left_out.0": "dropped",
    },
  ],
  [
    "the list of AI apps",
    ListHarnessesOutputSchema,
    {
      harnesses: [
        {
          id: "claude",
          adapter: "claude",
          enabled: true,
          installed: true,
          version: "2.0",
          logged_in: true,
          capabilities: ["code"],
          health: "healthy",
          quota: { five_hour: quotaWindow, weekly: null },
          routing_reason: "eligible",
        },
      ],
    },
    {
      "": "dropped",
      "harnesses.0": "refused",
      "harnesses.0.quota": "refused",
      "harnesses.0.quota.five_hour": "refused",
    },
  ],
  [
    "the models of an AI app",
    ModelsOutputSchema,
    {
      harness: "claude",
      adapter: "claude",
      capabilities: ["code"],
      models: [{ id: "opus", name: "Opus", variant: { fast: true }, price: { input: 1, output: 2 } }],
      default_model: null,
    },
    { "": "dropped", "models.0": "dropped", "models.0.variant": "dropped", "models.0.price": "dropped" },
  ],
  [
    "the list of sessions",
    SessionsOutputSchema,
    {
      sessions: [
        {
          session_id: SESSION,
          group_id: GROUP,
          parent_session_id: null,
          harness: "claude",
          kind: "spawned",
          state: "done",
          mode: "auto",
          model: null,
          cwd: "/home/ana",
          created_at: 1,
          ended_at: null,
        },
      ],
      next_before: null,
    },
    { "": "dropped", "sessions.0": "dropped" },
  ],
  [
    "a started session",
    SpawnOutputSchema,
    {
      mode: "auto",
      session_id: SESSION,
      harness: "claude",
      transport: "acp",
      warnings: [],
      routing_reason: "explicit",
    },
    { "": "dropped" },
  ],
  [
    "folders offered as projects",
    ProjectCandidatesOutputSchema,
    {
      candidates: [
        { path: "/a", harnesses: ["claude"], last_used_at: "2025-01-02T03:04:05Z", session_count: 2 },
      ],
    },
    { "": "refused", "candidates.0": "refused" },
  ],
  [
    "the answer about limits",
    LimitPolicyResultSchema,
    { status: "verified", error: null },
    { "": "refused" },
  ],
  [
    "an error record",
    RuntimeErrorDataSchema,
    { code: "forbidden", message: "No", details: { reason: "other" } },
    { "": "dropped", details: "kept" },
  ],
  [
    "a refusal through the relay",
    RelayRefusalSchema,
    { error: { data: { code: "forbidden", message: "No" } } },
    { "": "dropped", error: "dropped", "error.data": "dropped" },
  ],
  [
    "a folder refused on another computer",
    RunnerFolderEvidenceSchema,
    { host: "studio", cwd_refusal: { folder: "/a", kind: "missing" } },
    { "": "dropped", cwd_refusal: "refused" },
  ],
  [
    "the reply to a question",
    QuestionReplySchema,
    { request_id: REQUEST, answers: {} },
    // The answers are a map to lists: a number in it is no answer.
    { "": "refused", answers: "refused" },
  ],
  [
    "the start of a continuation",
    ContinuationStartSchema,
    {
      contract_version: 1,
      session_id: SESSION,
      request_id: "r",
      action: "start",
      reason: "quota",
      trigger_seq: 4,
      candidate_harnesses: ["codex"],
      harness: null,
      model: null,
      requires: [],
      mode: "auto",
      browser: false,
      client_view: { available: true, locale: "en" },
    },
    { "": "refused", client_view: "refused" },
  ],
  ["a Copilot account check", CopilotIdentityCheckSchema, { check: "token_mismatch" }, { "": "refused" }],
  [
    "the timing of a call",
    CallTimingSchema,
    { client_elapsed_ms: 1, server_breakdown: "unknown", request_id: 4 },
    { "": "refused" },
  ],
  [
    "a record read after waking",
    WakeRecordReadSchema,
    { timed_out_at_ms: 1, client_elapsed_ms: 1, link_publication_ms: 1, link_publication: "published" },
    { "": "refused" },
  ],
  [
    "the logged stages of a call",
    SlowRequestStagesSchema,
    { received_ms: 0, queued_at_ms: 1 },
    { "": "dropped" },
  ],
];

/** The events that take no undeclared field, by where they refuse it. All others drop it everywhere. */
const STRICT_EVENTS: Partial<Record<string, readonly string[]>> = {
  session_title: ["", "payload"],
  message_delivery: ["", "payload"],
  question: [
    "",
    "payload",
    "payload.questions.0",
    "payload.questions.0.options.0",
    "payload.questions.0.options.1",
    "payload.questions.0.limits",
    "payload.limits",
  ],
  question_resolved: ["", "payload"],
  continuation_changed: ["payload", "payload.selected"],
  file_requested: ["", "payload"],
};

describe("a field that nobody declared", () => {
  // The first item of a row fills %s in the title and is not used otherwise.
  it.each(tables)("in %s", (_name, schema, sample, fates) => {
    // Compares the full record, so a missing or extra path fails just as a wrong fate does. When a
    // sample gains a nested object, its path has to be added to the row as well; the order of the
    // paths does not matter here.
    expect(fieldFates(schema, sample)).toEqual(fates);
  });

  // Runs one case per sample event, titled by its type; an event type is covered only through its
  // entry in SAMPLE_EVENTS.
  it.each(SAMPLE_EVENTS)("in the event $type", (event) => {
    // Entries keep the order in which fieldFates set the paths, and the comparison of refusing
    // paths below depends on that order.
    const fates = Object.entries(fieldFates(SessionEventSchema, event));
    const refusing = fates.filter(([, fate]) => fate === "refused").map(([path]) => path);
    // Arrays are compared in order, so a list in STRICT_EVENTS names its paths as they are found,
    // such as the top level before payload. A type without a list has to refuse nowhere. For
    // continuation_changed the list starts at payload, so its top level must not refuse, unlike
    // that of question.
    expect(refusing).toEqual(STRICT_EVENTS[event.type] ?? []);
    // The comparison above sees only refusals, so this line is what tells dropped from kept: no
    // undeclared field of an event may reach the parsed result, as one does in the details of an
    // error record.
    expect(fates.every(([, fate]) => fate !== "kept")).toBe(true);
  });
});
