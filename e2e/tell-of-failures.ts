// A failed test of the whole application also tells what that showed. Setup of every test file here.
import { afterAll, afterEach } from "vitest";
import { forgetEnded, tellOfMivo } from "./mivo";

async function tellOf(result: { readonly state: string } | undefined): Promise<void> {
  const told = result?.state === "fail" ? await tellOfMivo() : "";
  forgetEnded();
  if (told) throw Object.assign(new Error(told), { stack: "" });
}

afterEach(({ task }) => tellOf(task.result));
// For a file whose application did not get ready.
// biome-ignore lint/correctness/noEmptyPattern: Vitest takes nothing else in the fixtures' place.
afterAll(({}, suite) => tellOf(suite.result));
