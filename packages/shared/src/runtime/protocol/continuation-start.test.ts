/*
 * Tries the start schema on whole requests: `manual` is a valid choice by the person, `quota` and
 * `removed` are valid automatic starts. Each refused row changes or adds one field of a valid
 * request, so a wrong result points to a single rule.
 */
import { expect, it } from "vitest";
import { ContinuationStartSchema } from "./continuation-start";

const manual = {
  contract_version: 1,
  session_id: "ses_0192f3a1-7c4e-7abc-8def-0123456789ab",
  request_id: "r",
  action: "start",
  reason: "manual",
  trigger_seq: null,
  candidate_harnesses: ["codex", "claude"],
  harness: "codex",
  model: "m",
  fast: true,
  requires: ["code"],
  mode: "recommended",
  browser: false,
};
/**
 * An automatic start must carry no `fast` at all, not even false, and must leave harness and model
 * null. `trigger_seq` stays null here, which suits `removed`, while `quota` needs a number.
 */
const { fast: _, ...automatic } = { ...manual, harness: null, model: null };
const quota = { ...automatic, reason: "quota", trigger_seq: 7 };
const removed = { ...automatic, reason: "removed" };

it("reads a start, with the mode of an earlier version as the ordinary one", () => {
  expect(ContinuationStartSchema.parse(manual)).toEqual({ ...manual, mode: "auto" });
});

// The 33 ids are distinct, so only the limit of 32 refuses them. The 16,384 letters are a valid id
// by themselves; the JSON around them takes the request over 16,384 bytes.
it.each([
  ["quota", quota, true],
  ["quota without its event", { ...quota, trigger_seq: null }, false],
  ["quota with a chosen model", { ...quota, model: "m" }, false],
  ["removed", removed, true],
  ["removed with an event", { ...removed, trigger_seq: 7 }, false],
  ["a choice that is no candidate", { ...manual, harness: "cursor" }, false],
  ["fast without a model", { ...manual, model: null }, false],
  ["no candidate", { ...quota, candidate_harnesses: [] }, false],
  ["33 candidates", { ...quota, candidate_harnesses: Array.from({ length: 33 }, (_, i) => `h${i}`) }, false],
  ["the same candidate twice", { ...quota, candidate_harnesses: ["codex", "codex"] }, false],
  ["the same need twice", { ...quota, requires: ["code", "code"] }, false],
  ["a folder on a drive", { ...manual, destination_folder: "C:\\Work" }, true],
  ["a folder on the network", { ...manual, destination_folder: "\\\\studio\\work" }, true],
  ["a relative folder", { ...manual, destination_folder: "work" }, false],
  ["a folder with a tab", { ...manual, destination_folder: "/wo\trk" }, false],
  ["a request id beyond ASCII", { ...manual, request_id: "é" }, false],
  ["a scope with a line break", { ...manual, app_scope: "a\nb" }, false],
  ["more than 16 KiB", { ...quota, candidate_harnesses: ["a".repeat(16_384)] }, false],
])("a start: %s", (_case, start, valid) => {
  expect(ContinuationStartSchema.safeParse(start).success).toBe(valid);
});

// 86 characters of 3 bytes each make 258 bytes, over the limit of 256; 85 would make 255 and pass.
it("counts a model's name in bytes", () => {
  const { error } = ContinuationStartSchema.safeParse({ ...manual, model: "語".repeat(86) });
  expect(error?.issues.map(({ message }) => message)).toEqual(["model exceeds 256 UTF-8 bytes"]);
});
