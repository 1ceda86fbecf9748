import { expect, it } from "vitest";
import { inOrder, linksIn } from "./index-view";

it("puts what teammates wrote in its place among the turns", () => {
  const replies = [0, 1, 1, 3].map((beforeTurn, index) => ({ beforeTurn, name: `reply ${index}` }));
  const order = inOrder([{ name: "turn 0" }, { name: "turn 1" }, { name: "turn 2" }], replies);
  expect(order.map(({ name }) => name)).toEqual([
    "reply 0",
    "turn 0",
    "reply 1",
    "reply 2",
    "turn 1",
    "turn 2",
    "reply 3",
  ]);
});

it.each([
  ["[Notes](notes.md)", "notes.md"],
  ["[Notes](notes%20(2).md)", "notes (2).md"],
  ["[Notes](<notes (2).md>)", "notes (2).md"],
  ["> [Notes][1]\n>\n> [1]: notes.md", "notes.md"],
  ["[Site](https://example.com/a.md)", undefined],
])("knows the file of %s", (text, entry) => {
  expect(linksIn(text, { projectId: "p", sessionId: "s", seq: 1 })[0]?.entry).toBe(entry);
});
