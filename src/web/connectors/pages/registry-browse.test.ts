/*
 * Runs readOn against catalogs held in memory. A row gives a starting list, a cursor and the pages
 * by cursor, and the result is compared as one string of phase, joined ids and cursor. The last
 * test checks that hidden characters in names come out as visible escapes.
 */
import type { RegistryEntry, RegistryPage } from "@mivo/shared/connectors/registry";
import { expect, it } from "vitest";
import { type RegistryList, readOn } from "./registry-browse";

const entry = (id: string) => ({ id }) as RegistryEntry;
/**
 * One entry per character: "ab" gives the entries a and b, "" an empty page.
 */
const page = (ids: string, next_cursor: string | null): RegistryPage => ({
  entries: [...ids].map(entry),
  next_cursor,
});
const listed = (ids: string, cursor: string | null): RegistryList => ({
  phase: "loading",
  cursor,
  entries: [...ids].map(entry),
});

/** What a catalog answers by cursor ("" is its beginning), and what the list is then. */
it.each<[string, RegistryList, string | null, Record<string, RegistryPage | null>, string]>([
  ["the first page", listed("", null), null, { "": page("ab", "2") }, "ready ab 2"],
  ["no catalog", listed("", null), null, { "": null }, "offline  null"],
  ["more of it", listed("ab", "2"), "2", { 2: page("bc", null) }, "ready abc null"],
  ["a page that fails", listed("ab", "2"), "2", { 2: null }, "page-error ab 2"],
  [
    "empty pages",
    listed("", null),
    null,
    { "": page("", "2"), 2: page("", "3"), 3: page("c", "4") },
    "ready c 4",
  ],
  [
    "more empty pages than it follows",
    listed("", null),
    null,
    { "": page("", "2"), 2: page("", "3"), 3: page("", "4"), 4: page("", "5") },
    "page-error  5",
  ],
  ["nothing but known entries", listed("ab", "2"), "2", { 2: page("ab", "3") }, "page-error ab 3"],
  ["a cursor that leads back", listed("ab", "2"), "2", { 2: page("c", "1") }, "ready abc null"],
])("reads %s", async (_, list, from, catalog, expected) => {
  const ask = async (cursor: string | null) => {
    const answer = catalog[cursor ?? ""];
    // Null is a page that fails; a cursor the row lacks breaks the test. So the row that ends at 5
    // also proves that reading stops after four empty pages.
    if (answer === undefined) throw new Error(`Asked for ${cursor}`);
    return answer;
  };
  // Cursor 1 counts as asked for already, so the page that leads back to it ends the list with
  // null.
  const { phase, entries, cursor } = await readOn(list, from, new Set(["1"]), ask);
  expect(`${phase} ${entries.map(({ id }) => id).join("")} ${cursor}`).toBe(expected);
});

it("shows what is hidden in a stranger's name", async () => {
  // U+202E makes the letters after it run right to left, so they would be seen in reverse.
  const publisher = { kind: "github", name: "\u202eoviM" };
  const found = { entries: [{ id: "a", name: "Mail\u200b", publisher } as RegistryEntry], next_cursor: null };
  const { entries } = await readOn(listed("", null), null, new Set(), async () => found);
  expect(entries).toMatchObject([{ name: "Mail\\u{200b}", publisher: { name: "\\u{202e}oviM" } }]);
});
