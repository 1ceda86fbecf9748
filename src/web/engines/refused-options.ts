import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";

const OPTIONS = ["effort_level", "context_size"] as const;

/** The settings of a model that were refused. */
export const refusedOptions = (error: RuntimeErrorData | null): readonly (typeof OPTIONS)[number][] =>
  error?.code === "invalid_params" ? OPTIONS.filter((option) => error.details?.[option] !== undefined) : [];
