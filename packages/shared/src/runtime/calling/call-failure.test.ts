import { expect, it } from "vitest";
import { MivoUpdatedError } from "../protocol/errors";
import {
  attachmentFailureOf,
  classifyCallFailure,
  isOfflineError,
  isTransportFailure,
  runtimeErrorFromResult,
  toRuntimeError,
} from "./call-failure";
import { clientError, protocolError } from "./connection-errors";
import { httpError } from "./mcp-transport";

const busy = { code: "session_busy", message: "Busy" };
const NO_ANSWER = "runtime_unreachable: The Runtime did not answer";
const systemError = (code: string) => Object.assign(new Error(code), { code });
const looped = new Error("a");
looped.cause = new Error("b", { cause: looped });

it.each<
  [failure: unknown, error: string, kind: string | undefined, isOffline: boolean, isTransport: boolean]
>([
  [
    httpError(403, ""),
    "runtime_unreachable: The Runtime rejected the client token",
    "protocol",
    false,
    false,
  ],
  [httpError(500, ""), NO_ANSWER, "protocol", false, false],
  [protocolError("Busy", busy, -32037), "session_busy: Busy", "runtime", false, false],
  [protocolError("No method", undefined, -32601), "internal_error: No method", "protocol", false, false],
  [
    clientError("REQUEST_TIMEOUT", "Late"),
    "internal_error: The Runtime request failed",
    "timeout",
    false,
    true,
  ],
  [clientError("CONNECTION_CLOSED", "Closed"), NO_ANSWER, "transport", true, true],
  [new DOMException("Late", "TimeoutError"), NO_ANSWER, "timeout", false, true],
  [new DOMException("Stopped", "AbortError"), NO_ANSWER, undefined, false, false],
  [new TypeError("Failed to fetch"), NO_ANSWER, undefined, true, true],
  [new TypeError("fetch failed", { cause: systemError("ECONNREFUSED") }), NO_ANSWER, undefined, true, true],
  [new TypeError("fetch failed", { cause: systemError("ENOMEM") }), NO_ANSWER, undefined, false, false],
  [new MivoUpdatedError(), "runtime_unreachable: Mivo was updated", undefined, false, false],
  [looped, "internal_error: The Runtime request failed", undefined, false, false],
  ["odd", "internal_error: The Runtime request failed", undefined, false, false],
])("%o means %s", (failure, error, kind, isOffline, isTransport) => {
  const { code, message } = toRuntimeError(failure);
  expect(`${code}: ${message}`).toBe(error);
  expect(classifyCallFailure(failure, false, {}, true).failure?.kind).toBe(kind);
  expect([isOfflineError(failure), isTransportFailure(failure)]).toEqual([isOffline, isTransport]);
});

it("reports the Runtime's message without what the call sent", () => {
  const refusal = { code: "invalid_params", message: "No model opus-secret in /home/mia/plans" };
  const failure = protocolError(refusal.message, refusal, -32602);
  expect(classifyCallFailure(failure, false, { prompt: "opus-secret" }, true).message).toBe(
    "No model <value> in ",
  );
});

it("finds a refusal wherever a result carries it", () => {
  const text = (value: unknown) => ({ type: "text", text: JSON.stringify(value) });
  const content = [{ type: "text", text: "Sorry" }, text(busy), text({ ...busy, code: "forbidden" })];
  const results = [
    { structuredContent: busy },
    { structuredContent: { error: { data: busy } } },
    { content },
  ];
  for (const result of results) expect(runtimeErrorFromResult(result)).toEqual(busy);
  expect(runtimeErrorFromResult({ structuredContent: {}, content: [] })).toBeUndefined();
});

it("says why an attachment could not be copied, only where the refusal is about that", () => {
  const refused = (details: object) =>
    protocolError("No", { code: "invalid_params", message: "No", details });
  const copy = { operation: "open_source", errno: "EACCES" };
  const unsafe = { reason: "attachment_source_unsafe", cause_code: "unreadable", ...copy };
  expect(attachmentFailureOf(refused(unsafe))).toEqual({ causeCode: "unreadable", attachmentCopy: copy });
  expect(attachmentFailureOf(refused({ ...unsafe, cause_code: "not_regular" }))).toEqual({
    causeCode: "not_regular",
  });
  expect(attachmentFailureOf(refused({ ...unsafe, reason: "cwd_missing" }))).toBeUndefined();
});
