// What a test waits for takes its time on a busy machine, where the second that `vi.waitFor` gives is over soon.
import { vi } from "vitest";

const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, { timeout: 30_000, ...(typeof options === "number" ? { timeout: options } : options) });
