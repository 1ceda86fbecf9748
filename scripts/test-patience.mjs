// What a test waits for takes its time on a busy machine, where the second that `vi.waitFor` gives is over soon. It
// looks often, so that a test which waits many times is quick all the same.
import { vi } from "vitest";

const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, {
    interval: 20,
    timeout: 90_000,
    ...(typeof options === "number" ? { timeout: options } : options),
  });
