import { expect, it } from "vitest";
import { pastedFiles } from "./pasted-files";

it.each([
  ["a screenshot", ["image.png"], "", 1],
  ["cells of a spreadsheet", ["image.png"], "Jan\t12\r\nFeb\t14\r\n", 0],
  ["a file that is copied with its name", ["my plan.pdf"], "my plan.pdf", 1],
  ["files that are copied with their places", ["a b.pdf", "c.txt"], "/home/ana/a b.pdf\n/home/ana/c.txt", 2],
  ["a file that is copied with its address", ["a b.pdf"], "file:///home/ana/a%20b.pdf", 1],
  ["a text", [], "hello", 0],
])("takes from %s what was meant", (_, names, text, count) => {
  const files = names.map((name) => new File(["x"], name));
  const copied = { files: files as unknown as FileList, getData: () => text };
  expect(pastedFiles(copied)).toHaveLength(count);
});
