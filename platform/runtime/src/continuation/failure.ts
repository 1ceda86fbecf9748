import {
  type ContinuationFailure,
  ContinuationFailureSchema,
} from "@mivo/shared/runtime/protocol/continuation-status";
import { Refusal } from "../refusal";

type Reason = ContinuationFailure["reason"];

/** Why a move cannot go on: the refusal, and the part of the work that it ended. */
export class MoveFailure extends Error {
  readonly reason: Reason;
  readonly refusal: Refusal;

  constructor(reason: Reason, refusal: Refusal) {
    super(refusal.message);
    this.reason = reason;
    this.refusal = refusal;
  }
}

/** Passes an error on, a refusal as the end of that part of the work. */
export const failedFor =
  (reason: Reason) =>
  (error: unknown): never => {
    throw error instanceof Refusal ? new MoveFailure(reason, error) : error;
  };

export function during(reason: Reason, work: () => void): void {
  try {
    work();
  } catch (error) {
    failedFor(reason)(error);
  }
}

/** What a person is told of the failure. */
export function failureOf(error: unknown, phase: ContinuationFailure["phase"]): ContinuationFailure {
  const { reason, refusal } =
    error instanceof MoveFailure
      ? error
      : {
          reason: "preparation_incomplete" as const,
          refusal: new Refusal("internal_error", "The Runtime failed"),
        };
  const details = ContinuationFailureSchema.shape.details.safeParse(refusal.details);
  return {
    code: refusal.code,
    details: details.data ?? null,
    reason,
    phase,
    retryable: true,
    section: null,
    required_bytes: null,
    limit_bytes: null,
    uncertain_send: false,
  };
}
