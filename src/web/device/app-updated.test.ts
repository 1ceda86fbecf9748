/*
 * Checks how guardLazyImport names a failed import, and which update state follows. The browser is
 * stubbed: the page runs old.js, `served` is the build that the server names, and `stored` plays
 * the session storage.
 */
import { MivoUpdatedError } from "@mivo/shared/runtime/protocol/errors";
import { afterEach, beforeEach, expect, it, vi } from "vitest";

const GONE = "Importing a module script failed.";
/**
 * nested(3) wraps the import error three times, which is still recognised; nested(4) is one layer
 * too many.
 */
const nested = (depth: number): Error =>
  depth === 0 ? new TypeError(GONE) : new Error("Could not load", { cause: nested(depth - 1) });

let served: string | null;
let stored: string | null;
beforeEach(() => {
  vi.resetModules();
  served = "/assets/new.js";
  stored = null;
  const script = { src: "https://app.mivo/assets/old.js" };
  vi.stubGlobal("document", { baseURI: "https://app.mivo/", querySelector: () => script });
  vi.stubGlobal("sessionStorage", {
    getItem: () => stored,
    setItem(_key: string, build: string) {
      stored = build;
    },
  });
  vi.stubGlobal("fetch", async () => {
    if (served === null) throw new TypeError("Failed to fetch");
    return new Response(served);
  });
  // The parser hands the response body back as the attribute's value, so `served` can be a bare
  // script path instead of a whole page.
  vi.stubGlobal("DOMParser", function parser() {
    return {
      parseFromString: (source: string) => ({ querySelector: () => ({ getAttribute: () => source }) }),
    };
  });
});
afterEach(() => vi.unstubAllGlobals());

async function load(failure: Error) {
  // Imported here and not at the top, so that a module reset before it gives the code fresh state.
  const { appUpdateState, guardLazyImport, markReloadedFrom } = await import("./app-updated");
  const thrown = await guardLazyImport(() => Promise.reject(failure)).catch((error: Error) => error.name);
  markReloadedFrom();
  return [thrown, appUpdateState()];
}

it.each<[string, Error, string | null, string, string | null]>([
  ["the server has a newer build", nested(3), "/assets/new.js", MivoUpdatedError.name, "countdown"],
  ["the failure lies too deep", nested(4), "/assets/new.js", "Error", null],
  ["the build is the same", nested(0), "/assets/old.js", "TypeError", null],
  ["the server cannot be reached", nested(0), null, "TypeError", null],
  ["it fails by itself", new RangeError("Bad part"), "/assets/new.js", "RangeError", null],
])("knows why a part of the page cannot be loaded: %s", async (_case, failure, build, name, state) => {
  served = build;
  expect(await load(failure)).toEqual([name, state]);
});

it("does not reload twice for one build", async () => {
  expect((await load(nested(0)))[1]).toBe("countdown");
  // Resetting the modules acts like a reload: their state is lost, but `stored` keeps the build
  // from the first round. That memory turns the second countdown into "loopGuard".
  vi.resetModules();
  expect((await load(nested(0)))[1]).toBe("loopGuard");
});
