import { readdirSync, readFileSync } from "node:fs";
import type { ProcessMetric } from "../../../../src/main/host";

/** What Chromium calls its processes. */
const TYPES: Readonly<Record<string, ProcessMetric["type"]>> = {
  renderer: "page",
  "gpu-process": "graphics",
  utility: "utility",
};

/** Linux counts processor time in hundredths of a second for programs, whatever its own clock does. */
const TICKS_PER_SECOND = 100;
const PAGE_KB = 4;

interface Reading {
  readonly pid: number;
  readonly type: ProcessMetric["type"];
  readonly cpuSeconds: number;
  readonly memoryKb: number;
}

/** Tells what the host's own process and Chromium's need; beyond Linux only the own one is known. */
export function createProcessMetrics(chromiumPid: () => number | undefined): () => readonly ProcessMetric[] {
  let last = new Map<number, number>();
  let lastAt = 0;
  return () => {
    const now = performance.now();
    const seconds = (now - lastAt) / 1000;
    const readings = [readOwn(), ...readGroup(chromiumPid())];
    const metrics = readings.map(({ pid, type, cpuSeconds, memoryKb }) => {
      const used = cpuSeconds - (last.get(pid) ?? cpuSeconds);
      return { pid, type, cpuPercent: (used / seconds) * 100, memoryKb };
    });
    last = new Map(readings.map(({ pid, cpuSeconds }) => [pid, cpuSeconds]));
    lastAt = now;
    return metrics;
  };
}

function readOwn(): Reading {
  const { user, system } = process.cpuUsage();
  const memoryKb = Math.round(process.memoryUsage.rss() / 1024);
  return { pid: process.pid, type: "main", cpuSeconds: (user + system) / 1e6, memoryKb };
}

/** Chromium leads a process group of its own. */
function readGroup(leader: number | undefined): readonly Reading[] {
  if (leader === undefined || process.platform !== "linux") return [];
  return readdirSync("/proc").flatMap((name) => {
    const pid = Number(name);
    if (!pid) return [];
    try {
      const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
      // The program's name stands in brackets and may hold anything.
      const fields = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      // One without memory has ended and only waits to be noticed.
      if (Number(fields[2]) !== leader || fields[21] === "0") return [];
      const type = /--type=([\w-]+)/.exec(readFileSync(`/proc/${pid}/cmdline`, "latin1"))?.[1] ?? "";
      return [
        {
          pid,
          type: TYPES[type] ?? "other",
          cpuSeconds: (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND,
          memoryKb: Number(fields[21]) * PAGE_KB,
        },
      ];
    } catch {
      // It has just ended.
      return [];
    }
  });
}
