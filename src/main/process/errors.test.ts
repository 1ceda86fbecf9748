import { afterEach, describe, expect, it } from "vitest";
import {
  classifyResourceFailure,
  errorCode,
  isResourceExhausted,
  observeHandledErrors,
  reportMainError,
  resourceKindOfExitCode,
} from "./errors";

const failure = (fields: object, cause?: unknown) => Object.assign(new Error("x", { cause }), fields);

it.each([
  [failure({ code: "EEXIST2" }), "EEXIST2"],
  [{ code: "E" }, "E"],
  [{ code: `E${"X".repeat(31)}` }, `E${"X".repeat(31)}`],
  [{ code: `E${"X".repeat(32)}` }, "unknown"],
  [{ code: "enoent" }, "unknown"],
  [{ code: 17 }, "unknown"],
  [null, "unknown"],
  ["ENOENT", "unknown"],
])("reads the code of %o as %s", (error, code) => {
  expect(errorCode(error)).toBe(code);
});

describe("resource failures", () => {
  const loop = failure({ code: "EIO" });
  loop.cause = loop;

  it.each([
    ["a full disk", failure({ code: "ENOSPC" }), "disk"],
    ["a full disk further down", failure({}, failure({ code: "SQLITE_FULL" })), "disk"],
    ["too many file watchers", failure({ code: "ENOSPC", syscall: "watch" }), undefined],
    [
      "watchers that failed for lack of memory",
      failure({ code: "ENOSPC", syscall: "watch" }, failure({ code: "ENOMEM" })),
      "memory",
    ],
    [
      "an answer that names the resource",
      { code: "out_of_resources", details: { resource: "disk" } },
      "disk",
    ],
    [
      "an answer that names another one, whatever caused it",
      failure({ code: "out_of_resources", details: { resource: "cpu" } }, failure({ code: "ENOSPC" })),
      undefined,
    ],
    ["a chain that runs in a circle", loop, undefined],
    ["no error at all", undefined, undefined],
  ])("tells %s", (_name, error, kind) => {
    expect(classifyResourceFailure(error)).toBe(kind);
    expect(isResourceExhausted(error)).toBe(kind !== undefined);
  });

  it("knows a result that carries the code as its errno", () => {
    expect(isResourceExhausted({ errno: "ENOSPC" })).toBe(true);
    expect(isResourceExhausted({ errno: -28 })).toBe(false);
  });

  it("knows the exit status of a process without memory, unsigned and signed", () => {
    expect([3221225773, -1073741523, 1, null].map(resourceKindOfExitCode)).toEqual([
      "memory",
      "memory",
      undefined,
      undefined,
    ]);
  });
});

describe("reports", () => {
  afterEach(() => observeHandledErrors(async () => {}));

  it("reach the handler and never disturb the caller", async () => {
    const seen: unknown[] = [];
    reportMainError("too early", { site: "main.test" });
    observeHandledErrors(async (error, context) => {
      seen.push([error, context.site]);
      throw new Error("nobody listens");
    });
    reportMainError("late", { site: "main.test" });
    observeHandledErrors(() => {
      throw new Error("broken");
    });
    reportMainError("lost", { site: "main.test" });
    expect(seen).toEqual([["late", "main.test"]]);
    // An unhandled rejection would fail the run here.
    await new Promise(setImmediate);
  });
});
