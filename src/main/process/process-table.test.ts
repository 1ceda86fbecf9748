import { expect, it, vi } from "vitest";
import {
  elapsedMs,
  parseCreationTable,
  parseGroupTable,
  parseWindowsTable,
  readProcessTable,
} from "./process-table";

it.each([
  ["05:07", 307],
  ["1:02:03", 3723],
  ["2-03:04:05", 2 * 86_400 + 3 * 3600 + 4 * 60 + 5],
  ["soon", undefined],
])("reads the elapsed time %s", (text, seconds) => {
  expect(elapsedMs(text)).toBe(seconds && seconds * 1000);
});

it("reads each system's table and skips what is no row of it", () => {
  expect(parseGroupTable("  1 0 1\n 12  1 12\n12 1\nx 1 1\n0 0 0\n")).toEqual([
    { pid: 1, ppid: 0, pgid: 1 },
    { pid: 12, ppid: 1, pgid: 12 },
  ]);
  expect(parseCreationTable("7 1 00:10\r\n8 1 ?\r\n", 50_000)).toEqual([
    { pid: 7, ppid: 1, created: 40_000 },
  ]);
  const row = { ProcessId: 4, ParentProcessId: 0, Created: 5 };
  expect(parseWindowsTable(JSON.stringify(row))).toEqual([{ pid: 4, ppid: 0, created: 5 }]);
  expect(parseWindowsTable(JSON.stringify([{ ...row, Created: null }]))).toEqual([]);
});

it("takes no process for a later one where the system is slow to answer", async () => {
  vi.useFakeTimers({ now: 50_000 });
  const read = async () => {
    vi.setSystemTime(53_000);
    return "7 1 00:10\n";
  };
  expect(await readProcessTable("linux", read, 5000)).toEqual([{ pid: 7, ppid: 1, created: 40_000 }]);
  vi.useRealTimers();
});
