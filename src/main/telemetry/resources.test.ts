import { expect, it } from "vitest";
import {
  availableInVmStat,
  createResourceMonitor,
  mergeResourcePressure,
  pickResourceMetrics,
  readMemory,
  resourcePressure,
} from "./resources";

it("tells how busy the processors were, and sleeps from late samples and clock jumps", () => {
  let sample = () => {};
  let times = [{ user: 0, nice: 0, sys: 0, idle: 0, irq: 0 }];
  const clock = { wall: 0, monotonic: 0 };
  const monitor = createResourceMonitor({
    cpuTimes: () => times,
    wallClock: () => clock.wall,
    monotonicClock: () => clock.monotonic,
    runsWhileAsleep: false,
    repeat: (action) => {
      sample = action;
      return () => {};
    },
  });
  const pass = (monotonic: number, wall = monotonic) => {
    clock.monotonic += monotonic;
    clock.wall += wall;
  };
  times = [{ user: 20, nice: 5, sys: 5, idle: 60, irq: 10 }];
  pass(5000);
  sample();
  expect(monitor.snapshot()).toMatchObject({ cpu_busy_pct: 40, mem_total_mb: expect.any(Number) });
  expect(monitor.recentDisruption()).toBe(false);

  times = [...times, ...times];
  pass(12_000);
  expect(monitor.recentDisruption()).toBe(true);
  sample();
  expect(monitor.snapshot().cpu_busy_pct).toBe(0);
  for (let samples = 0; samples < 12; samples++) {
    pass(5000);
    sample();
  }
  expect(monitor.recentDisruption()).toBe(true);
  pass(1);
  expect(monitor.recentDisruption()).toBe(false);
  pass(1000, 6000);
  expect(monitor.recentDisruption()).toBe(true);
  monitor.stop();
});

it("labels what it measured", () => {
  const calm = { ...createSnapshot(), cpu_busy_pct: 69, event_loop_lag_ms: 199 };
  expect(resourcePressure(calm)).toEqual({ cpu_pressure: "low", loop_pressure: "low" });
  const busy = { ...calm, cpu_busy_pct: 90, event_loop_lag_ms: 200, mem_available_mb: 15 };
  expect(resourcePressure(busy)).toEqual({
    cpu_pressure: "high",
    mem_pressure: "medium",
    loop_pressure: "medium",
  });
  const { mem_total_mb, mem_available_mb = 0 } = readMemory();
  expect(mem_available_mb).toBeGreaterThan(0);
  expect(mem_available_mb).toBeLessThan(mem_total_mb);
});

it("reads from macOS what programs can still have", () => {
  const told = `Mach Virtual Memory Statistics: (page size of 16384 bytes)
Pages free:                                1000.
Pages active:                            300000.
Pages inactive:                            2000.
Pages speculative:                          300.
Pages wired down:                        100000.
Pages purgeable:                             40.
"Translation faults":                 123456789.
`;
  expect(availableInVmStat(told)).toBe(3340 * 16_384);
  expect(availableInVmStat("vm_stat: no")).toBeUndefined();
});

const createSnapshot = () => ({
  cpu_count: 4,
  cpu_busy_pct: 0,
  mem_total_mb: 100,
  process_rss_mb: 10,
  event_loop_lag_ms: 0,
  uptime_s: 1,
});

it("keeps only metrics and labels that make sense", () => {
  const metrics = { cpu_busy_pct: 33.333, cpu_count: 2.5, uptime_s: 1.6, harness_processes: 3, other: 1 };
  expect(pickResourceMetrics(metrics)).toEqual({ cpu_busy_pct: 33.3, uptime_s: 2, harness_processes: 3 });
  expect(pickResourceMetrics({ cpu_busy_pct: 100.5, uptime_s: Number.NaN })).toEqual({});
  expect(pickResourceMetrics([1])).toEqual({});
  const tags = { cpu_pressure: "high", mem_pressure: "severe", engine: "codex" };
  expect(mergeResourcePressure(tags)).toEqual({ cpu_pressure: "high", engine: "codex" });
});
