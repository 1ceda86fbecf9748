/*
 * Checks that the instructions given to a coworker match what the tools and the daemon do. A test
 * daemon is started and a chat begun in a project; the tests then pick tool names, keys and fields
 * out of the instruction text with patterns and call the tools with them. A change of wording can
 * therefore fail a test here as well as a change of a tool. The tests share one daemon, one
 * session and the text in `told`, and the last one builds up records as it goes.
 */
import { readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { connectClient, startTestDaemon, type TestClient } from "../daemon/testing";
import { makeCoworkerFolder } from "../folders/own-folders";
import { createTokens } from "../runtime/access";
import { instructionsOf } from "../sessions/conversation-context";
import { startCoworkerChat } from "./start-chat";

// A coworker who knows nothing but its instructions gets from Mivo what they promise.

const owner = { version: 1, organization_id: "o", user_id: "u" };
const { home, daemon, stop } = await startTestDaemon();
afterAll(stop);
let coworker: TestClient;
/** What the coworker was told, with the id of its session. */
let told: string;

beforeAll(async () => {
  const { context } = daemon;
  // Adds the owner's fields to each record, so that coworker and project belong to the same person
  // and organization.
  const put = (collection: string, id: string, value: object) =>
    context.records.put(collection, id, { ...owner, ...value });
  put("coworkers", "ana", { name: "Ana", engine: "claude", model: null });
  const folder = makeCoworkerFolder(context.directory, "ana");
  writeFileSync(join(folder, "AGENTS.md"), "Ana likes tables");
  writeFileSync(join(home, "hidden.txt"), "behind a link");
  // The coworker's memory.md is a symbolic link to the file just written, whose words must not
  // turn up in `told`.
  symlinkSync(join(home, "hidden.txt"), join(folder, "memory.md"));
  // The project's folder is `home`, which is why the last test looks for MEMORY.md there.
  put("projects", "plans", { name: "Plans", group_id: null, folder: home, archived: false });
  const place = { coworker_id: "ana", project_id: "plans", thread_id: crypto.randomUUID() };
  const session = await startCoworkerChat(
    context,
    { ...place, key: crypto.randomUUID(), title: "Plans", message: "say hello" },
    AbortSignal.timeout(60_000),
  );
  // The text has a placeholder where a coworker would put its session id. Filling it in makes the
  // keys quoted in the text usable as they stand.
  told = (instructionsOf(context.records, session) ?? "").replaceAll("<your Runtime session id>", session);
  // The token is made for this session, so the calls below come from the coworker and not from the
  // daemon's owner.
  coworker = await connectClient({ ...daemon, token: createTokens(daemon.token).forSession(session) });
});

/** What the coworker wants to say, by the names under which it is asked for. */
const WORDS: Readonly<Record<string, unknown>> = {
  skill: "sales-report",
  name: "Sales report",
  description: "When sales are due",
  instructions: "1. Add up the sales",
  scope: "global",
  action: "set",
  cron: "0 8 * * 1-5",
  label: "Weekdays at 8:00",
  title: "Send me the May numbers",
  details: "They are on paper",
  section: "Data",
  text: "In tonnes",
};

/**
 * Gives the first group of the pattern. It throws where nothing matches, so a paragraph that has
 * gone missing is reported by its pattern and not by a later, unrelated failure.
 */
function found(text: string, pattern: RegExp): string {
  const match = pattern.exec(text)?.[1];
  if (match === undefined) throw new Error(`They say nothing of ${pattern}`);
  return match;
}
/**
 * Words between two of the given quotes, with bracketed remarks removed first: from `"cron" (such
 * as "daily"), "label"` it takes cron and label, not daily.
 */
const namesIn = (text: string, quote: string): readonly string[] =>
  [...text.replaceAll(/\([^)]*\)/g, "").matchAll(new RegExp(`${quote}(\\w+)${quote}`, "g"))].map(
    ([, name = ""]) => name,
  );

it("tells what the coworker has written down, and nothing that it only links to", () => {
  expect(told).toContain("Ana likes tables");
  expect(told).not.toContain("behind a link");
});

/**
 * Builds the schedule from the fields that the text names, so a field left out of the text is left
 * out of the request too.
 */
const schedule = () => {
  const shape = found(told, /"schedule" is \{([^}]+)\}/);
  return Object.fromEntries(namesIn(shape, '"').map((name) => [name, WORDS[name]]));
};

/** Asks for something as the paragraph about it says, and gives the answer. */
async function ask(subject: string): Promise<unknown> {
  // The `m` flag lets ^ and $ match at each line, so one whole line of the instructions is taken
  // for the request and another for its result.
  const line = found(told, new RegExp(`^(To .+ with the key "mivo/${subject}-request/.+)$`, "m"));
  const answerLine = found(told, new RegExp(`^(Then .+ with the key "mivo/${subject}-result/.+)$`, "m"));
  // What follows these words up to the first full stop and space lists the fields: `and a value
  // with "id", "title". Then wait` gives id and title.
  const [, fields = ""] = line.split(" and a value with ");
  const id = crypto.randomUUID();
  const value = Object.fromEntries(
    namesIn(fields.split(". ")[0] ?? "", '"').map((name) => [
      name,
      name === "id" ? id : name === "schedule" ? schedule() : WORDS[name],
    ]),
  );
  await coworker.call(found(line, /`(\w+)`/), { key: found(line, /key "([^"]+)"/), value });
  const answer = await coworker.call(found(answerLine, /`(\w+)`/), {
    key: found(answerLine, /key "([^"]+)"/),
  });
  // The answer must carry the id made above, which ties it to this request and not to an earlier
  // one of the same subject.
  expect(answer.value).toMatchObject({ id });
  return (answer.value as { readonly status: unknown }).status;
}

it("names only tools that there are", async () => {
  const tools = await coworker.tools();
  // They speak of this one for coworkers who have it, and of what it answers.
  const elsewhere = ["type_secret", "not_a_password_field"];
  // A backquoted word with an underscore is taken for a tool.
  const named = namesIn(told, "`").filter((name) => name.includes("_") && !elsewhere.includes(name));
  // An empty list would pass the next check, so this makes sure that the pattern still finds
  // names.
  expect(named.length).toBeGreaterThan(5);
  expect(tools.map(({ name }) => name)).toEqual(expect.arrayContaining(named));
});

it("leads to a task, its schedule, a to-do and a note", async () => {
  const line = found(told, /^(When the person asks you to remember .+)$/m);
  // The first backquoted name in the line is the tool, and the rest are its fields.
  const [tool = "", ...fields] = namesIn(line, "`");
  const task = Object.fromEntries(fields.map((name) => [name, WORDS[name]]));
  expect(await coworker.call(tool, task)).toMatchObject({ skill: WORDS.skill, scheduled: false });

  // Has to follow the saving of the task: a schedule request is rejected where the coworker has no
  // task of that skill.
  expect(await ask("schedule")).toBe("applied");
  expect(await ask("user-task")).toBe("applied");
  expect(await ask("memory-suggestion")).toBe("applied");
  const kept = (collection: string) => daemon.context.records.list(collection, { limit: 9 })[0]?.value;
  expect(kept("trained_tasks")).toMatchObject({ schedules: [{ cron: WORDS.cron, project_id: "plans" }] });
  expect(kept("user_tasks")).toMatchObject({ title: WORDS.title, details: WORDS.details });
  expect(readFileSync(join(home, "MEMORY.md"), "utf8")).toMatch(/^## Data\n+- In tonnes /m);
});
