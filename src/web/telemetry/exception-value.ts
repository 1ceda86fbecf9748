/*
 * Rebuilds one error of an event from a fixed set of fields, so whatever is not copied by name is
 * dropped. Most texts are replaced by a category; an unhandled rejection may keep its own, unless
 * a budget applies and the text exceeds it. `shapeExceptionValue` chooses text, frames and class,
 * and the helpers below it strip frames and mechanism down to known fields.
 */
import { ErrorClassSchema } from "@mivo/shared/report/contract";
import type { errorTree } from "@mivo/shared/report/error-tree";
import { MAX_STACK_FRAMES, normalizeFrameFile, type StackFrame } from "@mivo/shared/report/stack";
import { RENDERER_MESSAGE_BYTES } from "@mivo/shared/report/telemetry";
import { utf8Length } from "@mivo/shared/values/utf8";

/** One error of an event. */
export interface ExceptionValue {
  readonly type?: string;
  readonly value?: string;
  readonly mechanism?: {
    readonly type: string;
    readonly handled?: boolean;
    readonly data?: Readonly<Record<string, unknown>>;
    readonly exception_id?: number;
    readonly parent_id?: number;
    readonly source?: string;
  };
  readonly stacktrace?: { readonly frames?: readonly StackFrame[] };
}

/**
 * Comparing with `true` turns a missing mechanism into false.
 */
export const isUnhandledRejection = ({ mechanism }: ExceptionValue): boolean =>
  mechanism?.type.includes("unhandledrejection") === true;

/** What the event tells about each of its errors. */
interface ExceptionFacts {
  /** Stands for every text but that of a rejection. */
  readonly category: string;
  readonly cause: unknown;
  /** Whether a text that is too long is left out. */
  readonly isBudgeted: boolean;
  readonly isOnlyValue: boolean;
  /** The error behind a rejection, with those that it names. */
  readonly tree: ReturnType<typeof errorTree> | undefined;
}

export function shapeExceptionValue(value: ExceptionValue, facts: ExceptionFacts): ExceptionValue {
  const { category, cause, isBudgeted, isOnlyValue, tree } = facts;
  // A category starting with `handled:` wins over the mechanism, so such an error does not keep
  // its own text.
  const isRejection = !category.startsWith("handled:") && isUnhandledRejection(value);
  const error = isRejection ? tree?.root : undefined;
  // Something other than an error was rejected: there is no root error and the type is the
  // placeholder `UnhandledRejection`.
  const isNonError = isRejection && error === undefined && value.type === "UnhandledRejection";

  // The category stands unless a rejection replaces it. A rejected string gives itself; a rejected
  // error gives its message, then the captured value, then an empty text. A rejected number or
  // object keeps the category, as its content is not spelled out.
  let text = category;
  if (isNonError && typeof cause === "string") text = cause;
  else if (isRejection && !isNonError) text = error?.message ?? value.value ?? "";
  const isTooLong = isBudgeted && isOverBudget(text);

  // The tree's frames describe the root error, so they are used just for the rejection itself or a
  // sole value. An empty frame list from the tree still counts and does not fall back to the
  // captured stack.
  const treeFrames = isOnlyValue || isRejection ? tree?.root?.frames : undefined;
  // Filtering comes before cutting, so dropped frames do not use up the limit. The cut keeps the
  // end of the list.
  const frames = (treeFrames ?? value.stacktrace?.frames ?? [])
    .filter((frame) => tree === undefined || tree.keep(frame, value))
    .slice(-MAX_STACK_FRAMES)
    .map(plainFrame);
  const className = ErrorClassSchema.safeParse(error?.name ?? value.type).data ?? "Error";
  return {
    type: isNonError ? "NonErrorRejection" : className,
    value: isTooLong ? "" : text,
    ...(value.mechanism && { mechanism: plainMechanism(value.mechanism, isTooLong) }),
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
}

/**
 * A text never has fewer UTF-8 bytes than UTF-16 units, so the cheap length check settles very
 * long texts without encoding. The byte count is still needed: "é" has length 1 but takes 2 bytes.
 */
const isOverBudget = (text: string) =>
  text.length > RENDERER_MESSAGE_BYTES || utf8Length(text) > RENDERER_MESSAGE_BYTES;

const plainFrame = ({ filename, function: name, lineno, colno }: StackFrame): StackFrame => ({
  filename: normalizeFrameFile(filename, ""),
  ...(name !== undefined && { function: name }),
  lineno,
  colno,
});

type Mechanism = NonNullable<ExceptionValue["mechanism"]>;

function plainMechanism(mechanism: Mechanism, isTooLong: boolean): Mechanism {
  const { type, handled = false, data, exception_id, parent_id } = mechanism;
  // A mark that is already there is kept, so shaping the same value again does not lose it. Other
  // entries of `data`, and `source`, are not carried over.
  const isOmitted = isTooLong || data?.rejection_message_omitted === true;
  return {
    type,
    handled,
    ...(isOmitted && { data: { rejection_message_omitted: true } }),
    ...(exception_id !== undefined && { exception_id }),
    ...(parent_id !== undefined && { parent_id }),
  };
}
