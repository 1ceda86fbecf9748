import { expect, it } from "vitest";
import { readToolInputFields, type ToolInputValue } from "./input";

const text = (value: string): ToolInputValue => ({ kind: "text", text: value });
const list = (...items: string[]): ToolInputValue => ({ kind: "list", items });
const other = (source: string): ToolInputValue => ({ kind: "other", text: source });

const cases: readonly [input: string, cut: boolean, ...fields: [string, ToolInputValue][]][] = [
  [' {"a": 1, "a" : "x"} ', false, ["a", other("1")], ["a", text("x")]],
  ['{"a":1', true, ["a", other("1")]],
  ['{"a":1…', true, ["a", other("1")]],
  [String.raw`{"a":"\"\\\/\n\u00e9\u00E9"}`, false, ["a", text('"\\/\néé')]],
  ['{"file_path":"/data/re…', true, ["file_path", text("/data/re")]],
  [String.raw`{"a":"one\u00…`, true, ["a", text("one")]],
  ['{"a":{"b":["}"]},"c":true}', false, ["a", other('{"b":["}"]}')], ["c", other("true")]],
  ['{"a":{"b":"}', true, ["a", other('{"b":"}')]],
  [
    '{"a":["x",1,{"b":["no"]},null,"y"]}',
    false,
    ["a", { kind: "list", items: ["x", "y"], source: '["x",1,{"b":["no"]},null,"y"]' }],
  ],
  ['{"a":["x","y…', true, ["a", list("x", "y")]],
  ['{"a":["x"}', true, ["a", list("x")]],
  ['{"a":"x","b', true, ["a", text("x")]],
  ['{"a":"x","b":', true, ["a", text("x")]],
  ["{}", false],
  ["{", true],
  ["a.txt, b/c.txt", false],
  ['["x"]', false],
  ["", false],
];

it.each(cases)("reads %s (cut: %s)", (input, cut, ...fields) => {
  expect(readToolInputFields(input)).toEqual({ fields, cut });
});
