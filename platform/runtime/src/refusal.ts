import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";

/** A refusal that reaches the caller with its code, its message and its details. */
export class Refusal extends Error {
  readonly code: RuntimeErrorCode;
  readonly details: unknown;

  constructor(code: RuntimeErrorCode, message: string, details?: unknown) {
    super(message);
    this.name = "Refusal";
    this.code = code;
    this.details = details;
  }
}

export function refuse(code: RuntimeErrorCode, message: string, details?: unknown): never {
  throw new Refusal(code, message, details);
}

/** What a refusal says beside its code; nothing where the error is none. */
export const detailsOf = (error: unknown) =>
  ((error instanceof Refusal && error.details) || {}) as Readonly<Record<string, unknown>>;
