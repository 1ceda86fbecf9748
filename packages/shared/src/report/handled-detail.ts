/*
 * Decides which optional details a handled report may carry, and keeps those that fit. A table
 * gives for each detail a function from the report's facts to a schema or false; handledDetails
 * runs the report through it and collects what parses. Apart from that, a WeakMap ties what is
 * known about an administrative timeout to the error object, so that code which later holds the
 * same error can get it back.
 */
import type { z } from "zod";
import { DictationFailureSchema } from "../dictation/failure";
import { CopilotIdentityCheckSchema, ResumeRefusalReasonSchema } from "../runtime/protocol/enums";
import { DictationFeedBreadcrumbSchema } from "./activity";
import { CallTimingSchema, WakeRecordReadSchema } from "./call-diagnostics";
import {
  type HandledReport,
  MarketplaceFailureSchema,
  type PageTransition,
  PageTransitionSchema,
  RecordConflictSchema,
  type RuntimeAdminTimeout,
  RuntimeAdminTimeoutSchema,
  RuntimeOpenSchema,
  SpawnRoutingReportSchema,
  UpdateFailureSchema,
  VadCaptureSchema,
} from "./contract";
import {
  AttachmentCauseCodeSchema,
  AttachmentCopyFailureSchema,
  PresenceHealthSchema,
  RecordReadErrorSchema,
  TransportCauseCodeSchema,
} from "./runtime-failure";

/** By what a report may carry a detail or not. */
type Facts = Pick<HandledReport, "site"> &
  Partial<Pick<HandledReport, "code" | "kind" | "connection_state" | "harness_adapter" | "cause_code">>;

/**
 * Shared by the cause code and the presence health, which must agree on the site.
 */
const PRESENCE_SITE = "main.desktop-presence.health";

/** The shape of every detail, or false for a report in which the detail has no meaning. */
const DETAILS = {
  // Each && chain gives false as soon as one condition fails, and otherwise the schema at its end.
  account_identity_check: ({ site, harness_adapter }) =>
    site === "runtime.app_harness_account" && harness_adapter === "copilot" && CopilotIdentityCheckSchema,
  dictation_feed: ({ site }) => site === "dictation.capture" && DictationFeedBreadcrumbSchema,
  dictation_failure: ({ site }) =>
    (site === "dictation.capture" || site === "main.dictation") && DictationFailureSchema,
  vad_capture: ({ site }) => site === "voice.brainstorm" && VadCaptureSchema,
  page_transition: ({ site }) => site === "shell.page-transition" && PageTransitionSchema,
  // Accepted at every site, as are record_conflict and spawn_routing below; for these the shape
  // alone decides.
  call_timing: () => CallTimingSchema,
  wake_record_read: ({ site, kind, connection_state }) =>
    site === "runtime.records_get" &&
    kind === "timeout" &&
    connection_state === "connected" &&
    WakeRecordReadSchema,
  record_read_error: ({ site, code }) =>
    site === "runtime.records_get" && code === "internal_error" && RecordReadErrorSchema,
  // The same field has a different schema at each of the two sites, so a cause code that is valid
  // for one may be dropped at the other.
  cause_code: ({ site, kind }) =>
    (site === "runtime.send" && AttachmentCauseCodeSchema) ||
    (site === PRESENCE_SITE && kind === "transport" && TransportCauseCodeSchema),
  // The condition sees the cause_code as the report carries it, not the parsed one, so the result
  // does not depend on the order of the table.
  attachment_copy: ({ site, code, cause_code }) =>
    site === "runtime.send" &&
    code === "invalid_params" &&
    cause_code === "unreadable" &&
    AttachmentCopyFailureSchema,
  resume_refusal_reason: ({ site, code }) =>
    (site === "runtime.resume" || site === "runtime.resume-idle") &&
    code === "forbidden" &&
    ResumeRefusalReasonSchema,
  record_conflict: () => RecordConflictSchema,
  spawn_routing: () => SpawnRoutingReportSchema,
  marketplace_failure: ({ site }) => site === "main.marketplace" && MarketplaceFailureSchema,
  update_failure: ({ site }) => site.startsWith("update.") && UpdateFailureSchema,
  runtime_open: ({ site }) => site === "main.runtime.open" && RuntimeOpenSchema,
  runtime_admin_timeout: ({ site, kind }) =>
    site === "runtime.runtime_admin" && kind === "timeout" && RuntimeAdminTimeoutSchema,
  presence_health: ({ site }) => site === PRESENCE_SITE && PresenceHealthSchema,
} satisfies { readonly [Name in keyof HandledReport]?: (report: Facts) => z.ZodType | false };

/**
 * Derived from the table, so a new entry there is picked up by the loop and by the result type
 * without another list to maintain.
 */
type DetailName = keyof typeof DETAILS;
type HandledDetails = Partial<Pick<HandledReport, DetailName>>;

/**
 * The details that belong into the report and fit their shapes. Reports are both built and read through it,
 * so one bad detail costs the detail, not the report.
 */
export function handledDetails(report: Facts & { readonly [Name in DetailName]?: unknown }): HandledDetails {
  const details: { [Name in DetailName]?: unknown } = {};
  for (const name of Object.keys(DETAILS) as DetailName[]) {
    // Only undefined counts as absent; a null goes on to the schema, which decides about it.
    if (report[name] === undefined) continue;
    const shape: z.ZodType | false = DETAILS[name](report);
    // A failed parse has no data, so a detail with a bad shape ends like one with no meaning at
    // this site. What is kept is the output of the schema, not the object from the report.
    const detail = shape === false ? undefined : shape.safeParse(report[name]).data;
    if (detail !== undefined) details[name] = detail;
  }
  // The cast relies on each schema giving the type of the field with the same name. The table's
  // own check asks only for some schema or false, so a wrong pairing would not be noticed here.
  return details as HandledDetails;
}

/**
 * Goes through the table for a single value, so a site other than shell.page-transition gives
 * undefined however good the value is.
 */
export const pageTransitionFor = (site: string, value: unknown): PageTransition | undefined =>
  handledDetails({ site, page_transition: value }).page_transition;

/**
 * Keyed by the identity of the error and weak, so an entry does not keep its error alive. An error
 * that is wrapped or copied is another key and finds nothing.
 */
const adminTimeouts = new WeakMap<object, RuntimeAdminTimeout>();

/** Remembers, for the report of this very error, what is known about its connection. */
export function setAdminTimeoutContext(error: object, detail: RuntimeAdminTimeout): void {
  // A second call for the same error replaces the first detail.
  adminTimeouts.set(error, detail);
}

/**
 * Anything can be thrown, so a string or null is accepted and gives undefined.
 */
export const adminTimeoutOf = (error: unknown): RuntimeAdminTimeout | undefined =>
  typeof error === "object" && error !== null ? adminTimeouts.get(error) : undefined;
