import { expect, it } from "vitest";
import { defaultExportSelection } from "./export-selection";

const file = (path: string, text: string | null = "Hello") => ({
  path,
  bytes: 1,
  sha256: "0".repeat(64),
  text,
});

it("selects what is not private at first, and later keeps the person's choice", () => {
  const files = [file("b.md"), file(".env"), file("a.png", null)];
  expect(defaultExportSelection(true, [".env"], files, "skill")).toEqual(["b.md", "a.png"]);
  expect(defaultExportSelection(false, [".env", "gone.md"], files, "skill")).toEqual([".env"]);
});
