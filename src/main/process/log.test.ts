import { expect, it, vi } from "vitest";
import { setLogLineSink, setLogRecordSink, writeLogLine } from "./log";

it("writes a line to standard error and hands it on, even to a record sink that fails", () => {
  const written = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const heard: unknown[] = [];
  setLogLineSink((line) => heard.push(line));
  setLogRecordSink((...record) => {
    heard.push(record);
    throw new Error("full");
  });
  writeLogLine("quit: bound reached");
  expect(written).toHaveBeenCalledWith("quit: bound reached\n");
  written.mockRestore();
  expect(heard).toEqual(["quit: bound reached", ["main", "info", "quit: bound reached"]]);
});
