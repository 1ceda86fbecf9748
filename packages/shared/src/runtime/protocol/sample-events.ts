/*
 * Builds a fixed list of session events from one table of payloads by event type. The list is made
 * once, when the module loads: each entry gets its number and time from its place in the table. A
 * lookup by type then hands out an event from that same list, not a copy, so a test that changes
 * one changes it for whoever reads it afterwards in the same module instance.
 */
import type { EventOf, NormalisedEvent, SessionEvent } from "./events";

/**
 * Shared by the delivery, the message between sessions and the continuation, so these samples
 * speak of one session.
 */
const SESSION = "ses_0192f3a1-7c4e-7abc-8def-0123456789ab";
/**
 * Ties the question to its resolution and the permission request to its own. The continuation has
 * a different request ID.
 */
const REQUEST = "req_0192f3a1-7c4e-7abc-8def-0123456789ab";
/**
 * The delivery and the user message carry the same key, which makes the one refer to the other.
 */
const KEY = "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10";

/**
 * Requires a payload for each event type of the union, in the shape of that type. A new type
 * without a sample therefore fails the type check instead of being left out unnoticed.
 */
type Payloads = { [Type in NormalisedEvent["type"]]: Extract<NormalisedEvent, { type: Type }>["payload"] };

/** One event of every kind, for tests and measurements. */
const payloads: Payloads = {
  session_title: { title: "Tidy the invoices" },
  message_delivery: { session_id: SESSION, key: KEY, state: "read", at: 1_730_000_000_000, turn_seq: 2 },
  question: {
    request_id: REQUEST,
    questions: [
      {
        id: "colour",
        header: "Colour",
        text: "Which colour should the cover have?",
        options: [
          { label: "Blue", description: "As last year" },
          { label: "Green", description: null },
        ],
        multi_select: false,
        allow_free_text: true,
        required: true,
        secret: false,
        limits: { min_selections: null, max_selections: 1, min_length: null, max_length: 200 },
      },
    ],
    limits: { max_questions: 4, max_options: 8 },
    expires_at: 1_730_000_600_000,
  },
  question_resolved: { request_id: REQUEST, state: "expired", answers: null },
  text: {
    text: "I found three invoices without a date. Shall I take the date from the e-mail they came with?",
    message_id: "txt_0192f3a1-7c4e-7abc-8def-0123456789ab",
    parent_tool_use_id: null,
  },
  tool_call: {
    call_id: "toolu_01",
    tool: "Bash",
    input: '{"command":"ls -la invoices"}',
    input_full: null,
    description: "List the invoices",
  },
  tool_result: {
    call_id: "toolu_01",
    is_error: false,
    output: "total 24\n-rw-r--r-- 1 ana staff 9211 May  2 10:11 2024-05.pdf\n".repeat(8),
    chrome_browsers: [{ device_id: "ab12", on_this_computer: true }],
  },
  permission_request: {
    request_id: REQUEST,
    tool: "Bash",
    input: "rm -r invoices/old",
    kind: "delete",
    origin: "limit",
    mode: "auto",
    limit_id: "limit-1",
    folder_confirmation: { action: "delete", folder: "invoices/old" },
  },
  tool_refused: { tool: "Bash", input: "rm -r /", reason: "Never delete whole folders", undecided: true },
  file_change: { path: "invoices/list.csv", change: "modified" },
  done: { summary: "The invoices are sorted by date." },
  error: { message: "Overloaded", code: null, retryable: true, details: { reason: "managed_mcp_policy" } },
  retrying: { reason: "busy", attempt: 1, next_retry_at: null, provider: "Example" },
  retry_cleared: {},
  warning: { message: "The disk is almost full" },
  login_required: { harness: "claude", message: "Sign in again" },
  rate_limited: { harness: "claude", resets_at: 1_730_003_600_000, message: "Limit reached" },
  interrupted: { reason: "interrupt", origin: "person" },
  workspace_result: {
    branch: "mivo/invoices",
    base_commit: null,
    diff_stat: "2 files changed",
    committed: true,
    uncommitted: false,
  },
  message: {
    message_id: "msg_0192f3a1-7c4e-7abc-8def-0123456789ab",
    seq: 1,
    from_session: SESSION,
    from_harness: "codex",
    kind: "result",
    subject: "The totals",
  },
  user_message: {
    text: "Please sort the invoices.",
    attachments: [{ kind: "document", attachment_id: "att-1", media_type: "application/pdf" }],
    source: "send",
    key: KEY,
  },
  resumed_fresh: { reason: "The conversation is gone" },
  permission_resolved: { request_id: REQUEST, decision: "deny", instead: "Move them away", by: "user" },
  continuation_changed: {
    contract_version: 1,
    request_id: "request-1",
    version: 3,
    phase: "continuing",
    cancel_requested: false,
    repair_used: false,
    selected: { harness: "codex", model: null },
    compact_session_id: null,
    target_session_id: SESSION,
  },
  file_requested: { name: "receipt.pdf" },
};

/**
 * Numbers and times follow the order in which the table is written: the first entry,
 * session_title, gets seq 1 and the base time, message_delivery seq 2 and one millisecond more.
 * Moving or inserting an entry shifts all that come after it. The order is not that of a real
 * session, as "done" stands before the user message. The cast is needed because Object.entries
 * loses which payload belongs to which type.
 */
export const SAMPLE_EVENTS = Object.entries(payloads).map(
  ([type, payload], index) =>
    ({ seq: index + 1, at: 1_730_000_000_000 + index, type, payload }) as SessionEvent,
);

export function sampleEvent<Type extends SessionEvent["type"]>(type: Type) {
  // The cast also drops the undefined that find may return, so it holds only for types with an
  // entry in the table.
  return SAMPLE_EVENTS.find((event) => event.type === type) as EventOf<Type>;
}
