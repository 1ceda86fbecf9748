import type { Harness } from "../runtime/protocol/harness";

/** The app itself is here; only what stands between it and Mivo is missing. */
export const lacksAdapter = (harness: Pick<Harness, "command_path" | "installed"> | undefined): boolean =>
  harness?.command_path !== undefined && harness.installed === false;
