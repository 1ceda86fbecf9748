import { expect, it } from "vitest";
import { DictationInferenceError, nativeFailureOf } from "./inference-error";

it.each([
  ["a named native error", Object.assign(new Error("x"), { name: "OutOfMemory" }), "OutOfMemory"],
  ["a name that nobody knows", Object.assign(new Error("x"), { name: "Strange" }), "other"],
  ["a plain error", new Error("x"), "Error"],
  ["an inherited name", new TypeError("x"), "other"],
  ["no error at all", { name: "Busy" }, "other"],
])("tells the class of %s", (_name, error, native_class) => {
  expect(nativeFailureOf(error)).toEqual({ reason: "native_failure", native_class });
});

it("keeps the failure of an error that has one", () => {
  const known = new DictationInferenceError({ reason: "utility_exit" });
  expect(DictationInferenceError.from(known, "Stopped")).toMatchObject({
    message: "Stopped",
    failure: { reason: "utility_exit" },
  });
  expect(DictationInferenceError.from("gone").message).toBe("Dictation inference failed");
});
