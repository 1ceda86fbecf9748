import { getEventListeners } from "node:events";
import { expect, it } from "vitest";
import type { AppLaunch, AppProcess } from "./app-process";
import { createSpareProcess } from "./spare-process";

it("leaves nothing with a client that starts one chat after another", async () => {
  const client = new AbortController();
  const spare = createSpareProcess();
  const start = async () => ({ child: { ended: new Promise(() => {}), kill() {} } }) as unknown as AppProcess;
  const launchFor = (owner: string) => ({ owner }) as AppLaunch;
  for (const owner of ["one", "two", "three"]) {
    spare.keep(launchFor(`${owner}, given up`), start, client.signal);
    spare.keep(launchFor(owner), start, client.signal);
    expect(getEventListeners(client.signal, "abort")).toHaveLength(1);
    expect(await spare.take(launchFor(owner))).not.toBeNull();
  }
  expect(getEventListeners(client.signal, "abort")).toEqual([]);
});
