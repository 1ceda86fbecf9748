import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { MessageKey } from "../i18n/catalogs/en";

/** A notification's title; its body is the chat's title. */
export const NOTIFICATION_TITLE_KEYS = {
  approval: "notifications.approval.title",
  result: "notifications.result.title",
  stopped: "notifications.stopped.title",
} as const satisfies Readonly<Record<string, MessageKey>>;

/** What a chat was before is undefined when the page sees it for the first time; that never notifies. */
export type NotificationCandidate =
  | {
      readonly kind: "approval";
      readonly askedAt: number;
      readonly observingFrom: number;
      readonly eligible: boolean;
    }
  | {
      readonly kind: "stopped";
      readonly previouslyStopped: boolean | undefined;
      readonly stopped: boolean;
    }
  | {
      readonly kind: "result";
      /** Also true for a trained task that the person ran by hand. */
      readonly scheduled: boolean;
      readonly previouslyDone: boolean | undefined;
      readonly state: SessionState;
    };

export function shouldNotify(candidate: NotificationCandidate): boolean {
  switch (candidate.kind) {
    case "approval":
      return candidate.eligible && candidate.askedAt >= candidate.observingFrom;
    case "stopped":
      return candidate.previouslyStopped === false && candidate.stopped;
    case "result":
      return candidate.scheduled && candidate.previouslyDone === false && candidate.state === "done";
  }
}

/** How long a coworker may take to answer its own helper before the person is asked. */
export const HELPER_REQUEST_GRACE_MS = 60_000;

export interface HelperRequest {
  /** A question to the person rather than a permission that the coworker could give. */
  readonly isQuestion: boolean;
  readonly leadState: SessionState;
  /** The lead's turn was done or interrupted at or after the request. */
  readonly leadEndedSince: boolean;
  readonly askedAt: number;
}

export function showHelperRequest(request: HelperRequest, now: number): boolean {
  return (
    request.isQuestion ||
    request.leadState !== "running" ||
    request.leadEndedSince ||
    now >= request.askedAt + HELPER_REQUEST_GRACE_MS
  );
}
