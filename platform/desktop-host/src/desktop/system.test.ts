import { expect, it } from "vitest";
import { markInFolder } from "./system";
import { startTestBus } from "./testing-bus";

it("has the desktop's file manager mark a file in its folder, and says where there is none", async () => {
  const calls: unknown[] = [];
  const { environment } = await startTestBus((...call) => {
    calls.push(call);
    return calls.length === 1 ? {} : undefined;
  });
  await markInFolder("/home/ana/My files/start.sh", environment);
  expect(calls).toEqual([["ShowItems", [["file:///home/ana/My%20files/start.sh"], ""]]]);
  await expect(markInFolder("/home/ana", environment)).rejects.toThrow();
  await expect(markInFolder("/home/ana", {})).rejects.toThrow();
});
