import {
  type DictationFailure,
  DictationNativeErrorClass,
  type NativeDictationFailure,
} from "@mivo/shared/dictation/failure";

/** A transcription that failed, with the reason that reports and replies carry. */
export class DictationInferenceError extends Error {
  override readonly name = "DictationInferenceError";
  readonly failure: DictationFailure;

  constructor(failure: DictationFailure, message = "Dictation inference failed") {
    super(message);
    this.failure = failure;
  }

  /** Keeps the failure of an error that has one; any other error counts as the native module's. */
  static from(error: unknown, message?: string): DictationInferenceError {
    const failure = error instanceof DictationInferenceError ? error.failure : nativeFailureOf(error);
    return new DictationInferenceError(failure, message);
  }
}

/** The native module names its errors by a `name` of their own; an inherited one tells nothing. */
export function nativeFailureOf(error: unknown): NativeDictationFailure {
  return { reason: "native_failure", native_class: nativeClassOf(error) };
}

function nativeClassOf(error: unknown): DictationNativeErrorClass {
  if (!(error instanceof Error)) return "other";
  if (Object.hasOwn(error, "name")) return DictationNativeErrorClass.safeParse(error.name).data ?? "other";
  return Object.getPrototypeOf(error) === Error.prototype ? "Error" : "other";
}
