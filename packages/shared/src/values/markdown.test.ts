import { expect, it } from "vitest";
import { readMarkdown } from "./markdown";

const shape = (text: string) =>
  readMarkdown(text).children.map((node) =>
    "children" in node ? node.children.map(({ type }) => type) : node.type,
  );

it("leaves the marks of a paragraph as they are written where they would hold the parser up", () => {
  expect(shape(`*a* ~b~\n\n${"*a_b~".repeat(20_000)}\n\n- *a*`)).toEqual([
    ["emphasis", "text", "delete"],
    ["text"],
    ["listItem"],
  ]);
  expect(shape("*a* ".repeat(200))[0]).toHaveLength(399);
});

it("does not follow quotes and lists that are made to have no end", () => {
  expect(shape(`${"> ".repeat(9000)}a\nb`)).toEqual([["text", "break", "text"]]);
  expect(shape(`${"> ".repeat(20)}a`)).toEqual([["blockquote"]]);
});
