import type { Coworker } from "@mivo/shared/records/coworker";
import { describe, expect, it } from "vitest";
import { putCachedRecord } from "../../stores/records";
import { mentionQueryAt, mentionsIn, namedIn } from "./mentions";

describe("the name that is being typed", () => {
  it.each([
    ["@", 1, { offset: 0, query: "" }],
    ["Hi @Bo", 6, { offset: 3, query: "Bo" }],
    ["Hi @Bo", 5, { offset: 3, query: "B" }],
    ["line\n@Bo", 8, { offset: 5, query: "Bo" }],
    ["@Bo", 0, null],
    ["mail@bo", 7, null],
    ["@Bo is", 6, null],
    ["Hi @Ana", 7, null],
  ])("%j at %i", (text, caret, query) => {
    const chosen = text.includes("@Ana") ? [{ id: "ana", offset: 3, length: 4 }] : [];
    expect(mentionQueryAt(text, caret, chosen)).toEqual(query);
  });
});

it.each([
  ["@Ana, look", ["ana"]],
  ["Hi @Ana!", ["ana"]],
  ["@Bo and\n@Ana", ["bo", "ana"]],
  ["@Ana Maria, not @Ana", ["maria", "ana"]],
  ["@Anabel", []],
  ["Hi@Ana", []],
  ["> @Ana said so\n\nIs that right, @Bo?", ["bo"]],
  ["@Eva", ["eva2"]],
])("%j names %j", (text, ids) => {
  const people = { ana: "Ana", bo: "Bo", maria: "Ana Maria", eva1: "Eva", eva2: "Eva" };
  const coworkers = Object.entries(people).map(([id, name]) => ({ id, value: { name } }));
  const chosen = [{ id: "eva2", offset: 0, length: 4 }];
  expect(mentionsIn(text, coworkers, chosen).map(({ id }) => id)).toEqual(ids);
});

it("still names whom the person has chosen once they are called otherwise", () => {
  const dina = { id: "dina", offset: 3, length: 5 };
  expect(namedIn({ text: "Hi @Dina!", mentions: [dina] })).toEqual([]);
  putCachedRecord({ table: "coworkers", id: "dina", value: { name: "Dinah" } as Coworker });
  expect(namedIn({ text: "Hi @Dina!", mentions: [dina] })).toEqual(["dina"]);
  expect(namedIn({ text: "Hi all of you", mentions: [dina] })).toEqual([]);
});
