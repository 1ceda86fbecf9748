import { expect, it } from "vitest";
import { createHeadStart } from "./head-start";

it("goes on with what was begun for the same person, and stops what was begun for another one", () => {
  const running: string[] = [];
  const session = createHeadStart((person: string) => {
    running.push(person);
    return () => running.splice(running.indexOf(person), 1);
  });
  session.begin("Ana");
  const stop = session.takeOver("Ana");
  expect(running).toEqual(["Ana"]);
  session.drop();
  expect(running).toEqual(["Ana"]);
  stop();
  expect(running).toEqual([]);

  session.begin("Ana");
  session.takeOver("Ben");
  expect(running).toEqual(["Ben"]);
});
