import { RequestError } from "@agentclientprotocol/sdk";
import { expect, it } from "vitest";
import { readFailure, readLastWords } from "./failure";

const INTERNAL = -32_603;

it.each([
  ["Internal error: You've hit your 5-hour limit", { errorKind: "rate_limit" }, "rate_limited"],
  ["Internal error", { message: "No more", codexErrorInfo: "usageLimitExceeded" }, "rate_limited"],
  ["Internal error: You exceeded your current quota", { errorName: "APIError" }, "rate_limited"],
  ["Internal error: exceeded retry limit, last status: 429 Too Many Requests", {}, "rate_limited"],
  ["402 The plan is used up", {}, "rate_limited"],
  ["Internal error: EDQUOT: disk quota exceeded, write", {}, "failed"],
  ["Unexpected token in settings.json at line 429", {}, "failed"],
  ["Internal error: The usage limit of memory is reached", { errorName: "UnknownError" }, "failed"],
  ["Internal error: No", { errorKind: "authentication_failed" }, "login_required"],
  ["API Error: 401 Unauthorized", {}, "login_required"],
  ["claude is not logged in", {}, "login_required"],
  ["The server Mail could not start: invalid API key", {}, "failed"],
])("reads %j with %j as %s", (message, data, type) => {
  expect(readFailure(new RequestError(INTERNAL, message, data))).toMatchObject({ type });
});

it.each([
  ["Starting\nInvalid API key · Please run /login", "login_required"],
  ["[mail] invalid api key\n    at send (mail.js:429:7)", "failed"],
])("reads the last words %j as %s", (message, type) => {
  expect(readLastWords(message)).toMatchObject({ type });
});
