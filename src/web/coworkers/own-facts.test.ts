/*
 * Runs readOwnFacts against a scripted Runtime whose tools answer from plain objects. The caller
 * is both passed in and set as the current Runtime, because readAgentFile is given no client.
 * Limits come from the record cache instead, so a test has to call putLimit before it calls read.
 * All of this is state shared between tests, which is why it is set before each one and emptied
 * afterwards.
 */
import { HardLimitSchema } from "@mivo/shared/records/hard-limit";
import type { Table } from "@mivo/shared/records/tables";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { testPage } from "../device/testing";
import { setCurrentRuntime } from "../stores/current-runtime";
import { resetAppData } from "../stores/lifecycle";
import { markTableLoaded } from "../stores/loaded";
import { putCachedRecord } from "../stores/records";
import { readOwnFacts } from "./own-facts";

const owner = { version: 1, organization_id: null, user_id: null } as const;
const NEEDED: readonly Table[] = ["hard_limits", "coworkers", "threads"];

beforeEach(() => {
  setBridgeSource(testPage({ mivo: { features: { localHost: true } } }).mivo ?? null);
  for (const table of NEEDED) markTableLoaded(table);
});
afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
  setBridgeSource(null);
  vi.unstubAllGlobals();
});

/** Asks a Runtime in which the coworker has what `files` say, and that refuses the rest. */
function read(
  files: Readonly<Record<string, string | RuntimeErrorCode>>,
  refused: Readonly<Record<string, object>> = {},
) {
  // Answers of the tools other than file_read; a tool that is not listed here succeeds with
  // undefined as its content.
  const answers: Readonly<Record<string, object>> = {
    workspace_skills: { skill_dirs: ["/ada/skills/report"] },
    prepare_coworker_folder: { folder: "/ada" },
  };
  const client = callerOver({
    async callTool({ name, arguments: args }: { name: string; arguments: object }) {
      const refusal = (error: object) => ({ isError: true, structuredContent: { message: "No", ...error } });
      // Refusals come first, so a test can make any tool fail, even one that has an answer above.
      if (refused[name]) return refusal(refused[name]);
      if (name !== "file_read") return { structuredContent: answers[name] };
      // A file that a test does not mention is missing, which readOwnFacts accepts for the told
      // files.
      const file = files[(args as { path: string }).path] ?? "path_not_found";
      // One string serves as text or as error code: lower-case letters and underscores alone make
      // it a code. File texts in these tests therefore need some other character, as the capital
      // and the space in "Be brief." are.
      return /^[a-z_]+$/.test(file)
        ? refusal({ code: file })
        : { structuredContent: { text: file, bytes: file.length, next: null } };
    },
  });
  setCurrentRuntime(client);
  return readOwnFacts(client, { id: "ada", value: { name: "Ada" } }, null, "/work");
}

const putLimit = (text: string, policy: object | null = {}) =>
  putCachedRecord({
    table: "hard_limits",
    id: "kind",
    value: HardLimitSchema.parse({ ...owner, coworker_id: "ada", project_id: null, text, policy }),
  });

it("reads what is the coworker's own, with the text of limits that are in words only", async () => {
  putLimit("Be kind");
  // One told file is not listed, so it is answered with path_not_found and becomes the empty
  // string in files. It keeps its place there, since the texts follow the order of TOLD_FILES.
  const files = { "AGENTS.md": "Be brief.", "adrs/hard-limit-kind.md": "# Be kind" };
  expect(await read(files)).toMatchObject({
    ok: true,
    value: {
      files: ["Be brief.", ""],
      standards: ["# Be kind"],
      skillFolders: ["/ada/skills/report"],
      folder: "/ada",
    },
  });
});

it.each<[string, Parameters<typeof read>, object]>([
  [
    "the Runtime is away",
    [{ "memory.md": "runtime_unreachable" }],
    { kind: "runtime", error: { code: "runtime_unreachable", message: "Runtime is offline" } },
  ],
  ["a file cannot be read", [{ "AGENTS.md": "forbidden" }], { kind: "files" }],
  [
    "its folder is gone",
    [{}, { workspace_skills: { code: "path_not_found", details: { reason: "launch_cwd" } } }],
    { kind: "folder", reason: "cwd_missing", skillReadError: { code: "path_not_found" } },
  ],
  ["the coworker has no folder", [{}, { prepare_coworker_folder: { code: "forbidden" } }], { kind: "files" }],
  [
    "a limit has no text",
    [{}, { records_get: { code: "internal_error" } }],
    { kind: "files", missing: { limit: "kind", owner: "ada" } },
  ],
])("does not start a chat when %s", async (reason, given, failure) => {
  // Only this row needs a limit in the cache, and it is picked by its title, so renaming the row
  // means changing this comparison too.
  if (reason === "a limit has no text") putLimit("Be kind");
  expect(await read(...given)).toMatchObject({ ok: false, ...failure });
});
