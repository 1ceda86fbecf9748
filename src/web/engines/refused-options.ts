/*
 * Picks out of an error's details the settings of OPTIONS that it names, in that order; another
 * code or no error gives an empty list.
 */
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";

const OPTIONS = ["effort_level", "context_size", "fast"] as const;
export type RefusedOption = (typeof OPTIONS)[number];

/** The settings of a model that were refused. */
export const refusedOptions = (error: RuntimeErrorData | null): readonly RefusedOption[] =>
  error?.code === "invalid_params" ? OPTIONS.filter((option) => error.details?.[option] !== undefined) : [];
