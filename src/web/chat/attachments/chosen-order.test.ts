import { expect, it } from "vitest";
import { inChosenOrder } from "./chosen-order";

it("leaves files in their places while they arrive one before the other", () => {
  const file = (target: string) => ({ kind: "file", target }) as const;
  const upload = (id: string) => ({ id, file: new File([], id), state: "waiting" }) as const;
  // "b" and "d" have arrived; "a" was chosen anew after "c".
  const rows = inChosenOrder(
    [file("b"), file("d")],
    [upload("c"), upload("e"), upload("a")],
    [{ id: "a", before: "file b" }, { id: "c", before: "file d" }, { id: "e" }],
  );
  expect(rows.map((row) => ("target" in row ? row.target : row.id))).toEqual(["a", "b", "c", "d", "e"]);
});
