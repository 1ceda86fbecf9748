import { expect, it, vi } from "vitest";
import type { AppProcess } from "./app-process";
import { createTurnStop } from "./turn-stop";

it("ends no later turn for a stop that came just after the end of the one before", () => {
  vi.useFakeTimers();
  try {
    const kill = vi.fn();
    const process = { agent: { notify: async () => {} }, child: { kill } } as unknown as AppProcess;
    const stop = createTurnStop({}, process, "conversation");
    stop.turnEnded();
    stop.interrupt(false);
    stop.clear();
    vi.runAllTimers();
    expect(kill).not.toHaveBeenCalled();
    stop.interrupt(false);
    vi.runAllTimers();
    expect(kill).toHaveBeenCalledOnce();
  } finally {
    vi.useRealTimers();
  }
});
