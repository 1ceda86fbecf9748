import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { startChild } from "./child";

it("ends a program that could not begin, without a failure that nobody hears", async () => {
  const unheard: unknown[] = [];
  const hear = (error: unknown) => unheard.push(error);
  process.on("unhandledRejection", hear);
  const child = startChild("true", [], { cwd: join(tmpdir(), "mivo-gone", "away"), env: {} });
  await child.kill();
  expect(await child.ended).toBeNull();
  expect(child.errorOutput()).toContain("ENOENT");
  await new Promise(setImmediate);
  process.off("unhandledRejection", hear);
  expect(unheard).toEqual([]);
});
