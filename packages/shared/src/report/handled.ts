import type { z } from "zod";
import type { DictationFailure } from "../dictation/failure";
import type { CopilotIdentityCheck, SessionState } from "../runtime/protocol/enums";
import type { DictationBreadcrumb } from "./activity";
import type { CallTiming, WakeRecordRead } from "./call-diagnostics";
import type { FailureKind, HandledReport, RecordConflict, SpawnRoutingReport } from "./contract";

/** How something failed, where the code that caught it knows. */
export interface HandledFailure {
  readonly kind: FailureKind;
  readonly stage?: HandledReport["stage"];
  readonly sendVariant?: HandledReport["send_variant"];
  readonly runtimeCode?: string;
  /** The declared shape that refused a value; the report names the fields at fault, never the value. */
  readonly schema?: z.core.$ZodType;
}

/** What the code that caught an error tells about it. */
export interface HandledContext {
  /** Where it was caught: "<area>.<action>". */
  readonly site: string;
  /** Goes before the error's own code. */
  readonly code?: string;
  /** Why this is no fault: such an error is never reported. */
  readonly expected?: "offline" | "cancel" | "absent" | "negotiation";
  readonly failure?: HandledFailure;
  readonly sessionId?: string;
  readonly state?: SessionState | null;
  /** The connection to the Runtime at that time. */
  readonly connectionState?: HandledReport["connection_state"];
  readonly harnessAdapter?: string;
  readonly errorClass?: string;
  /** Scrubbed, at most 500 characters. */
  readonly message?: string;
  // Details, each kept only at the sites where it has a meaning.
  readonly callTiming?: CallTiming;
  readonly wakeRecordRead?: WakeRecordRead;
  readonly vadCapture?: HandledReport["vad_capture"];
  readonly pageTransition?: HandledReport["page_transition"];
  readonly accountIdentityCheck?: CopilotIdentityCheck;
  readonly causeCode?: HandledReport["cause_code"];
  readonly attachmentCopy?: HandledReport["attachment_copy"];
  readonly resumeReason?: HandledReport["resume_refusal_reason"];
  readonly activity?: DictationBreadcrumb;
  readonly dictationFailure?: DictationFailure;
  readonly recordConflict?: RecordConflict;
  readonly spawnRouting?: SpawnRoutingReport;
}

export type HandledReporter = (error: unknown, context: HandledContext) => void;

let reporter: HandledReporter | undefined;

/** Called once at the start of a half that reports what shared code catches. */
export function installHandledReporter(next: HandledReporter): void {
  reporter = next;
}

/**
 * Reports an error that was caught and dealt with. Returns at once and never fails; in a half without a
 * reporter it does nothing.
 */
export function reportHandledError(error: unknown, context: HandledContext): void {
  try {
    reporter?.(error, context);
  } catch {
    // A fault of the report must not add to the failure that the caller is dealing with.
  }
}
