/*
 * Decides whether an error the page has handled is worth reporting, and builds the report if so.
 * The error's cause chain is checked against known harmless kinds and against `settled`, the
 * module's memory of errors already dealt with. A real fault is turned into a report by
 * `handledReport`, which merges facts from the error with those of the caller's context, and goes
 * to `sendTelemetry` without waiting for the outcome.
 */
import type { HandledReport, ReportContext } from "@mivo/shared/report/contract";
import { HarnessAdapterSchema } from "@mivo/shared/report/contract";
import type { HandledContext, HandledFailure } from "@mivo/shared/report/handled";
import { adminTimeoutOf, handledDetails } from "@mivo/shared/report/handled-detail";
import { RecordReadErrorSchema } from "@mivo/shared/report/runtime-failure";
import { schemaPaths } from "@mivo/shared/report/schema-paths";
import { errorClassName, errorReportFields } from "@mivo/shared/report/stack";
import { isConnectionLost } from "@mivo/shared/runtime/calling/connection-errors";
import { type RuntimeErrorCode, RuntimeErrorCodeSchema } from "@mivo/shared/runtime/protocol/error-codes";
import {
  isAppUpdatedError,
  isExpectedRefusal,
  OFFLINE_CODES,
  USER_LIMIT_CODES,
} from "@mivo/shared/runtime/protocol/errors";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { fieldOf } from "@mivo/shared/values/field-of";
import { sendTelemetry } from "./send";

/** Errors that were reported, or found to be no fault: neither they nor what wraps them is reported again. */
const settled = new WeakSet<object>();

/** The page's report function: reports an error unless it is expected, offline, aborted or already settled. */
export function sendHandledReport(
  error: unknown,
  context: HandledContext,
  reportContext: () => ReportContext,
): void {
  // These two leave before anything is settled, so the same error can still be reported later in
  // another context.
  if (context.expected === "negotiation" || isAppUpdatedError(error)) return;
  const chain = causeChain(error);
  // The caller's code goes before the error's own. A code the schema does not know becomes
  // `internal_error`, so the report carries a valid one.
  const code = RuntimeErrorCodeSchema.catch("internal_error").parse(context.code ?? fieldOf(error, "code"));
  const isFault =
    context.expected === undefined &&
    !chain.some(isNoFault) &&
    !OFFLINE_CODES.has(code) &&
    !USER_LIMIT_CODES.has(code) &&
    context.failure?.runtimeCode !== "out_of_resources";
  // Must come after `isFault` is worked out: settling first would make the error count as no fault
  // on its first report. It happens for harmless errors as well, so a wrapper around one of them
  // stays quiet later.
  for (const member of chain) settled.add(member);
  // `reportContext` is called just for a fault, so the page's state is not gathered for errors
  // that are dropped.
  if (isFault) void sendTelemetry(handledReport(error, code, context, reportContext()));
}

/**
 * Applied to each member of the cause chain, not just the outer error. For an error without a code
 * whose cause has `login_required`, the code above becomes `internal_error`, and it is this look
 * at the cause that recognises the limit.
 */
function isNoFault(error: object): boolean {
  const code = fieldOf(error, "code");
  return (
    settled.has(error) ||
    fieldOf(error, "name") === "AbortError" ||
    isConnectionLost(error) ||
    isExpectedRefusal(error) ||
    (typeof code === "string" && USER_LIMIT_CODES.has(code))
  );
}

function handledReport(
  error: unknown,
  code: RuntimeErrorCode,
  context: HandledContext,
  page: ReportContext,
): HandledReport {
  // Later spreads win. The caller's `errorClass` replaces a class set before it, but when
  // `failure` is given, the class read from the error comes last: a `TypeError` reported with
  // `errorClass` "Other" ends up as `TypeError`. Session id and adapter become undefined if they
  // do not fit their schemas.
  const report: HandledReport = {
    type: "handled",
    site: context.site,
    code,
    state: context.state ?? null,
    context: page,
    connection_state: context.connectionState,
    session_id: SessionIdSchema.safeParse(context.sessionId).data,
    harness_adapter: HarnessAdapterSchema.safeParse(context.harnessAdapter).data,
    // The message about an unreadable file may name the file.
    message: context.causeCode === "unreadable" ? undefined : context.message,
    ...errorReportFields(error, "", context.site),
    ...(context.errorClass !== undefined && { error_class: context.errorClass }),
    ...(context.failure && failureDetail(error, context.failure)),
  };
  // Gets the finished report together with raw context that is not part of it yet; what it returns
  // is laid over the report.
  const details = handledDetails({
    ...report,
    call_timing: context.callTiming,
    wake_record_read: context.wakeRecordRead,
    vad_capture: context.vadCapture,
    page_transition: context.pageTransition,
    record_read_error: recordReadError(error),
    runtime_admin_timeout: adminTimeoutOf(error),
    account_identity_check: context.accountIdentityCheck,
    cause_code: context.causeCode,
    attachment_copy: context.attachmentCopy,
    resume_refusal_reason: context.resumeReason,
    dictation_feed: context.activity,
    dictation_failure: context.dictationFailure,
    record_conflict: context.recordConflict,
    spawn_routing: context.spawnRouting,
  });
  return { ...report, ...details };
}

/** What a report says about how something failed. */
export function failureDetail(error: unknown, failure: HandledFailure) {
  const { kind, stage, sendVariant, runtimeCode, schema } = failure;
  // Needs the schema the value failed against. With a schema for a text `title` and the value 1,
  // the paths are `["title"]`; without a schema the field is left out.
  const paths = schema && schemaPaths(error, schema);
  return {
    kind,
    error_class: errorClassName(error),
    runtime_code: RuntimeErrorCodeSchema.safeParse(runtimeCode).data,
    ...(stage && { stage }),
    ...(sendVariant && { send_variant: sendVariant }),
    ...(paths && { paths: [...paths] }),
  };
}

function recordReadError(error: unknown) {
  const { error_class, sdk_code, rpc_code } = RecordReadErrorSchema.shape;
  // Keeps what stands before the first colon, or the whole name if there is none.
  const [errorClass] = errorClassName(error).split(":");
  // The codes of the MCP client are texts, those of a refusal numbers; a DOMException has old numbers of its own.
  const code = errorClass === "DOMException" ? undefined : fieldOf(error, "code");
  // The one code is tried against both schemas, and a mismatch gives undefined rather than an
  // error. "SEND_FAILED" thus fills `sdk_code`, while a class the schema does not know becomes
  // "other".
  return {
    error_class: error_class.catch("other").parse(errorClass),
    sdk_code: sdk_code.safeParse(code).data,
    rpc_code: rpc_code.safeParse(code).data,
  };
}
