import { expect, it } from "vitest";
import { inOrder } from "./index-view";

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
