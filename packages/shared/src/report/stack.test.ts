/*
 * Checks how an error is told in a report: file names cut down to what follows the root, calls
 * without message text, a plain class name and the kind of failure. `parseStackFrames` returns the
 * outermost call first, while `stackText` turns the order round again.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { AccountJsonError } from "../account/contract";
import { errorClassName, errorReportFields, normalizeFrameFile, parseStackFrames, stackText } from "./stack";

// `/home/melanie` begins with `/home/me` but is another folder: the root matches only with a slash
// after it, so just the last part of the path is left.
it.each<[string, root: string, shown: string]>([
  ["mivo://app/assets/main.js?v=3", "", "app:///assets/main.js"],
  ["app:///assets/main.js", "", "app:///assets/main.js"],
  ["node:internal/process/task_queues", "", "node:internal/process/task_queues"],
  ["C:\\Users\\me\\code\\tool\\run.js", "C:\\Users\\me\\", "app:///code/tool/run.js"],
  ["file:///C:/Users/me/code/run.js", "C:\\Users\\me", "app:///code/run.js"],
  ["file:///home/me/code/run.js", "/home/me", "app:///code/run.js"],
  ["/home/melanie/letters/run.js", "/home/me", "app:///run.js"],
])("tells %s under %s as %s", (file, root, shown) => {
  expect(normalizeFrameFile(file, root)).toBe(shown);
});

it("reads the calls of a stack, and no text that a message or eval put there", () => {
  // The eval line is dropped because its file part holds another "(", and `at sea` because it has
  // no line and column. The call in `x.js` has an empty name, so its frame has no `function`.
  const stack = `Error: ana@example.org
    at send (mivo://app/assets/main.js:3:14)
    at async mivo://app/assets/main.js:5:1
    at eval (eval at run (mivo://app/assets/main.js:1:2), <anonymous>:1:1)
    at  (/home/ana/x.js:7:8)\r
    at sea`;
  expect(parseStackFrames(stack, "")).toEqual([
    { filename: "app:///x.js", lineno: 7, colno: 8 },
    { filename: "app:///assets/main.js", lineno: 5, colno: 1 },
    { function: "send", filename: "app:///assets/main.js", lineno: 3, colno: 14 },
  ]);
});

it("keeps the fifty innermost calls", () => {
  const error = new Error("deep");
  error.stack = Array.from({ length: 80 }, (_, depth) => `    at f${depth} (/srv/x.js:1:1)`).join("\n");
  const lines = stackText(error)?.split("\n");
  expect(lines).toHaveLength(50);
  expect(lines?.[0]).toBe("    at f0 (app:///x.js:1:1)");
});

// Code can set `name` to any text; one with a quote or a space fails the pattern and becomes
// "Error".
it.each<[string, unknown]>([
  ["TypeError", new TypeError("x")],
  ["DOMException:AbortError", new DOMException("x", "AbortError")],
  ["Error", Object.assign(new Error("x"), { name: "Ana's error" })],
  ["unknown", "thrown text"],
])("names the class %s", (name, error) => {
  expect(errorClassName(error)).toBe(name);
});

it("tells a reply that does not fit from a fault of our own", () => {
  const misfit = z.string().safeParse(1).error;
  // The same validation error is a `schema` failure only at a site listed for the account service.
  expect(errorReportFields(misfit, "", "main.account.request").kind).toBe("schema");
  expect(errorReportFields(misfit, "", "runtime.send").kind).toBeUndefined();
  expect(errorReportFields(new AccountJsonError(502))).toMatchObject({ kind: "protocol", http_status: 502 });
  expect(errorReportFields("thrown text")).toEqual({});
});
