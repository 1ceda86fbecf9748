import { expect, it } from "vitest";
import { followFirstRun } from "./first-run";

it("remembers that the first run is done while the Runtime does not answer, and forgets it with the person", async () => {
  let step: string | null = "engines";
  const firstRun = followFirstRun({
    get: async () =>
      (step === null
        ? { ok: false }
        : { ok: true, records: [{ table: "first_run", value: { step } }] }) as never,
  });
  firstRun.follow(null);
  expect(await firstRun.isDone()).toBe(false);
  step = "done";
  firstRun.follow({ table: "first_run", id: "local" });
  await new Promise((resolve) => setImmediate(resolve));
  step = null;
  expect(await firstRun.isDone()).toBe(true);
  firstRun.forget();
  await expect(firstRun.isDone()).rejects.toThrow("could not be read");
});
