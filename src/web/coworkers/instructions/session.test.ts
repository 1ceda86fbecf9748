/*
 * Checks the text that the builders of personal and thread instructions return, and how their
 * failures become the reason a chat did not start. Files and limits come from an in-memory reader,
 * the project's memory from a small fake client, and secrets from a mocked page function. A
 * builder returns either a string or a failure, so the refusal tests rule out the string first.
 * The text locale outlives a test and is reset after each.
 */
import type { Coworker } from "@mivo/shared/records/coworker";
import { HardLimitSchema } from "@mivo/shared/records/hard-limit";
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { testPage } from "../../device/testing";
import { setTextLocale } from "../../i18n/store";
import {
  type AgentFileAccess,
  buildPersonalInstructions,
  buildThreadInstructions,
  contextReadFailure,
} from "./session";

/**
 * Tests that get as far as the secrets queue one answer per build. Where the memory cannot be
 * read, the builder returns before it asks for secrets, so those cases queue none.
 */
const projectSecrets = vi.fn();
// With void the hook returns undefined whatever testPage returns; Vitest would run a returned
// function as a teardown.
beforeAll(() => void testPage({ mivo: { features: {}, projectSecrets } }));
afterEach(() => setTextLocale("en"));

type Reply = Awaited<ReturnType<AgentFileAccess["read"]>>;
const owner = { version: 1, organization_id: null, user_id: null } as const;

/**
 * The id has to match the paths under coworkers/ada and the default coworker_id of the limits
 * below.
 */
const coworker = (value: Partial<Coworker> = {}) => ({
  id: "ada",
  value: { ...owner, name: "Ada", engine: null, model: null, ...value },
});

/**
 * A string stands for a file that was read, a Reply is passed on as it is, and a path that is not
 * listed answers not_found. The builder skips a file that is not found, so an empty record means a
 * coworker without files, not a failure.
 */
const readers = (
  files: Readonly<Record<string, string | Reply>>,
  limits: object[] = [],
): AgentFileAccess => ({
  async read(path) {
    const file = files[path] ?? ({ ok: false, error: "not_found" } as const);
    return typeof file === "string" ? { ok: true, text: file } : file;
  },
  // Ids follow the position in the list, so the first is limit-0. A limit's own fields are spread
  // last and win over the defaults, which is how one of them can belong to bob.
  limits: () =>
    limits.map((limit, index) => ({
      id: `limit-${index}`,
      value: HardLimitSchema.parse({ ...owner, coworker_id: "ada", project_id: null, ...limit }),
    })),
});

describe("instructions of a personal chat", () => {
  // AGENTS.md holds only white space, so it counts as empty and leaves no gap. The memory keeps
  // its leading space and its final line break, which with the blank line between paragraphs makes
  // three line breaks.
  it("begin with what is the coworker's own, as it stands", async () => {
    const files = { "coworkers/ada/AGENTS.md": " \n", "coworkers/ada/memory.md": " Likes tables.\n" };
    const text = await buildPersonalInstructions(readers(files), coworker({ instructions: "Be brief." }));
    expect(text).toMatch(/^Be brief\.\n\n Likes tables\.\n\n\nYou can propose projects/);
  });

  it("tell of limits, first those that hold always", async () => {
    const onLimits = vi.fn();
    const limits = [
      { text: "Write to customers", mode: "ask_first" },
      { text: "Delete invoices" },
      { text: "Buy anything", coworker_id: "bob" },
    ];
    const text = await buildPersonalInstructions(readers({}, limits), coworker(), null, onLimits);
    // Anchored at both ends, so bob's limit cannot appear. The limit without a mode is told first
    // although it is listed second.
    const told =
      /^Limits: never do any of the following\.\n- Delete invoices\n\nAsk first: [^\n]+\n- Write to customers$/;
    expect(onLimits).toHaveBeenCalledWith(expect.stringMatching(told));
    expect(text).toContain(onLimits.mock.calls[0]?.[0]);

    // The callback is called even when there are no limits, with a sentence in place of an empty
    // text.
    await buildPersonalInstructions(readers({}), coworker(), null, onLimits);
    expect(onLimits).toHaveBeenLastCalledWith("No limits apply.");
  });

  it("name modes and languages as the person knows them", async () => {
    setTextLocale("nb-NO");
    const text = await buildPersonalInstructions(readers({}), coworker(), "icloud");
    // The first part spans both modes and the "or" between them, which is written only when the
    // person can change the mode.
    for (const part of ["“Spør ved behov” or “Handle uten å spørre”", "in Norwegian Bokmål: the person"])
      expect(text).toContain(part);
    expect(text).toMatch(/\n\nThis folder is synced by iCloud Drive\.[^\n]+\n[^\n]+$/);
  });

  const policy = {};
  // Each row holds the case, the files, the limits, and the expected failure without its ok field.
  it.each<[string, Readonly<Record<string, Reply>>, object[], object]>([
    [
      "the Runtime is away",
      { "coworkers/ada/memory.md": { ok: false, error: "runtime_unreachable" } },
      [],
      { kind: "runtime", error: { code: "runtime_unreachable", message: "Runtime is offline" } },
    ],
    [
      "a file cannot be read",
      { "coworkers/ada/AGENTS.md": { ok: false, error: "ipc_failed", reported: true } },
      [],
      { kind: "files", reported: true },
    ],
    [
      "a limit has no text",
      {},
      [{ text: "Be kind", policy }],
      { kind: "files", missing: { limit: "limit-0", owner: "ada" } },
    ],
  ])("are refused when %s", async (_, files, limits, failure) => {
    const result = await buildPersonalInstructions(readers(files, limits), coworker());
    // Fails the test if instructions were built, and narrows the type for contextReadFailure.
    if (typeof result === "string") throw new Error("There are instructions");
    expect(contextReadFailure(result)).toEqual({ ok: false, ...failure });
  });
});

describe("instructions of a thread", () => {
  const project = { id: "oil", value: { folder: "/oil" } };
  const memory = (result: object) => ({
    callTool: async () => ({ structuredContent: { result } }),
  });
  const known = { ok: true, memory: { text: "## Data\n- In tonnes", sections: [] } };
  const build = (result: object) => buildThreadInstructions(memory(result), readers({}), project, coworker());

  it("tell of limits, of what the project's coworkers know, and of its secrets by name", async () => {
    projectSecrets.mockResolvedValueOnce({ ok: true, names: ["API_KEY", "TOKEN"], signInNames: ["BANK"] });
    const text = await build(known);
    expect(text).toMatch(
      /^Project limits are managed [^\n]+\n\nProject memory [^\n]+\n\n## Data\n- In tonnes\n\nWrite /,
    );
    expect(text).toMatch(/variables: API_KEY, TOKEN\. [^\n]+\n\nSaved [^\n]+ by name: BANK\. [^\n]+$/);

    // Unlike unreadable memory, unreadable secrets do not refuse the instructions: their paragraph
    // becomes empty and is dropped, so the text ends with the memory rules.
    projectSecrets.mockResolvedValueOnce({ ok: false, error: "keychain" });
    expect(await build(known)).toMatch(/Never describe the tools, keys or JSON to the person\.$/);
  });

  // cwd_missing keeps its code and becomes a folder failure. An error that the builder does not
  // single out becomes null, and then a files failure with no detail.
  it.each([
    ["cwd_missing", { kind: "folder", error: "unavailable", reason: "cwd_missing" }],
    ["refused", { kind: "files" }],
  ])("are refused when the memory is %s", async (error, failure) => {
    const result = await build({ ok: false, error });
    if (typeof result === "string") throw new Error("There are instructions");
    expect(contextReadFailure(result)).toEqual({ ok: false, ...failure });
  });
});
