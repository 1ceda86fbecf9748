/*
 * Builds one list from sample paths and checks how a folder is labelled and which folders a query,
 * the expansion and the selection leave.
 */
import { expect, it } from "vitest";
import { filterFolderSuggestions, folderSuggestionsFromCandidates } from "./suggestions";

/**
 * The root has no name and is dropped, so seven remain and `list[3]` is Four. Past the limit of
 * five, Six and Seven need the expansion or the selection to show.
 */
const paths = [
  "/",
  "/home/mia/Docs/One",
  "/b/Two",
  "/b/Three",
  "C:\\work\\Four",
  "/b/Five",
  "/b/Six",
  "/b/Seven",
];
const list = folderSuggestionsFromCandidates(
  paths.map((path) => ({
    path,
    harnesses: ["codex", "else"],
    last_used_at: "2027-01-01T10:00:00Z",
    session_count: 2,
  })),
  new Date(),
  () => "yesterday",
);

it("names folders as people know them", () => {
  expect(list[3]).toEqual({
    name: "Four",
    folder: "C:\\work\\Four",
    pathLabel: "C: › work › Four",
    engine: "ChatGPT, else",
    when: "yesterday",
    chatCount: 2,
  });
});

// A query of one space counts as none. "DOCS " is found in the label "mia › Docs › One", and the
// selected Seven is not kept beside it.
it.each<[string, string, boolean, string | null, string]>([
  ["the first five", "", false, null, "One Two Three Four Five"],
  ["the selected one too", " ", false, "/b/Seven", "One Two Three Four Five Seven"],
  ["all", "", true, "/b/Seven", "One Two Three Four Five Six Seven"],
  ["those whose place matches", "DOCS ", false, "/b/Seven", "One"],
])("shows %s", (_, query, expanded, selected, names) => {
  const shown = filterFolderSuggestions(list, query, expanded, selected);
  expect(shown.map(({ name }) => name).join(" ")).toBe(names);
});
