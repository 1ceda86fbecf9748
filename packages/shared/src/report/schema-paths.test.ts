/*
 * Parses bad values and checks the places that `schemaPaths` names for them: declared names stay,
 * while keys of a map turn into "*" and list indices into "#".
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { schemaPaths } from "./schema-paths";

const Schema = z.object({
  chats: z.record(z.string(), z.object({ title: z.string().nullable().optional() })).optional(),
  pair: z.tuple([z.string(), z.object({ coworkerId: z.string() })]).optional(),
  deadbeef: z.string().optional(),
  either: z
    .union([z.object({ size: z.number() }), z.array(z.object({ name: z.string() }))])
    .readonly()
    .optional(),
});

// For `{ size: "big" }` the object alternative fails at `size` and the array alternative at the
// value itself, hence both "either.size" and "either". A bare string fails at the empty path,
// which is dropped.
it.each([
  ["a key of a map", { chats: { "Ana's secret chat": { title: 1 } } }, ["chats.*.title"]],
  ["places in lists", { pair: ["a", { coworkerId: 1 }] }, ["pair.#.coworkerId"]],
  ["a name that looks like an id", { deadbeef: 1 }, ["*"]],
  ["every alternative of a union", { either: { size: "big" } }, ["either.size", "either"]],
  ["the same place once", { chats: { a: { title: 1 }, b: { title: 2 } } }, ["chats.*.title"]],
  ["nothing but the whole value", "text", undefined],
])("names %s", (_case, value, paths) => {
  expect(schemaPaths(Schema.safeParse(value).error, Schema)).toEqual(paths);
});

it("names at most eight places, and none for other errors", () => {
  const Wide = z.object(Object.fromEntries([..."abcdefghij"].map((name) => [name, z.string()])));
  // All ten fields are missing, so ten issues arise and the last two are cut.
  expect(schemaPaths(Wide.safeParse({}).error, Wide)).toEqual([..."abcdefgh"]);
  expect(schemaPaths(new Error("other"), Wide)).toBeUndefined();
});
