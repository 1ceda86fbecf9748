/*
 * Starts a daemon in temporary folders with scripted apps, has the coworker Ana propose things in
 * a chat, and then answers the card through the client as the person would. Each test gets a
 * daemon with a new runtime folder, while the home folder and the scripted apps are shared.
 * `propose` gives the key and the proposal ids that `decide` and `finish` pass on, and the outcome
 * is checked mostly in the daemon's own records. One test calls `start` again on the same folder
 * to play a restart.
 */
import { mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Chat } from "@mivo/shared/records/chat";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder, type TestClient } from "../daemon/testing";
import { installScriptedApps } from "../harness/testing";

let home: string;
let environment: Record<string, string>;
let daemon: Daemon;
let client: TestClient;

beforeAll(async () => {
  // The temporary folder can be reached through a symbolic link on some systems; the real path
  // keeps links out of the folders that are compared later.
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-proposals-")));
  environment = await installScriptedApps(home);
});
afterAll(() => removeFolder(home));
beforeEach(async () => {
  await start(mkdtempSync(join(home, "runtime-")));
});
afterEach(() => daemon.stop());

/**
 * Replaces `daemon` and `client` together, because a client belongs to one daemon. Given a folder
 * used before, it goes on with the records kept there.
 */
async function start(directory: string): Promise<void> {
  const started = await startDaemon({ directory, environment });
  if (!started) throw new Error("The folder has a daemon");
  daemon = started;
  client = await connectClient(daemon);
}

const owner = { organization_id: "o", user_id: "u" };
const chatOf = (id: string) => daemon.context.records.get("chats", id)?.value as unknown as Chat;
/**
 * Gives the names in the order of the records, so callers sort where that order does not matter.
 */
const namesIn = (collection: string) =>
  daemon.context.records.list(collection, { limit: 50 }).map(({ value }) => (value as { name: string }).name);
async function textsOf(session_id: string): Promise<string[]> {
  const { events } = await client.call("events", { session_id });
  return (events as SessionEvent[]).flatMap((event) =>
    event.type === "user_message" || event.type === "text" ? event.payload.text : [],
  );
}

/** Has a coworker make these proposals; gives what names their card. */
async function propose(message: string) {
  // Makes `home` a folder that the person has chosen. Projects may then lie in it or below it, but
  // not at "/".
  daemon.context.workFolders.choose(home);
  const coworker = { version: 1, ...owner, name: "Ana", engine: "claude", model: null };
  daemon.context.records.put("coworkers", "ana", coworker);
  const { session_id } = await client.call("spawn", {
    cwd: home,
    harness: "claude",
    app_scope: '["o","u","local"]',
    first_delivery: { coworker_id: "ana", project_id: null, thread_id: null, message, title: "Start" },
  });
  const chat_id = String(session_id);
  // The proposals arrive while the scripted turn runs, so the card is read once the session is
  // done.
  await vi.waitFor(() => expect(daemon.context.sessions.status(chat_id)?.state).toBe("done"));
  // A scripted turn that went wrong leaves no group; the error then carries the texts of the chat,
  // which show why.
  const [group] = chatOf(chat_id).onboarding_proposals ?? [];
  if (!group) throw new Error(`Nothing was proposed: ${await textsOf(chat_id)}`);
  const proposal_ids = group.proposals.map((proposal) => proposal.proposal_id);
  return { key: { chat_id, session_id: group.session_id, turn: group.turn }, proposal_ids };
}

const decide = (action: string, args: object) => client.call("app_proposals", { action, ...args });
/**
 * A wait can end before the work does and then answers "accepted", so this asks again until
 * another state comes.
 */
async function finish(key: object): Promise<Record<string, unknown>> {
  for (;;) {
    const reply = await decide("wait", key);
    if (reply.state !== "accepted") return reply;
  }
}

it("takes no more proposals in a chat than the person can still approve there", async () => {
  // With 70,000 characters each, two teammates fit into the chat and the third does not, so Sage
  // is turned away while Flora and Basil stay.
  const teammate = (name: string) => JSON.stringify({ name, instructions: "x".repeat(70_000) });
  const lines = ["Flora", "Basil", "Sage"].map(
    (name) => `use mivo_runtime propose_teammate ${teammate(name)}`,
  );
  const { key, proposal_ids } = await propose(lines.join("\n"));
  expect(proposal_ids).toHaveLength(2);
  expect((await textsOf(key.chat_id)).join()).toContain("This chat can hold no more proposals");
  await decide("approve", { ...key, proposal_ids, locale: "en" });
  expect(await finish(key)).toEqual({ state: "done" });
  expect(namesIn("coworkers").sort()).toEqual(["Ana", "Basil", "Flora"]);
});

it("sets up what depends on each other once the person has approved it, and tells the coworker once", async () => {
  // The coworker tries to approve its own card. The tool is unknown to it, so approval is left to
  // the client of the person.
  const itself = 'use mivo_runtime app_proposals {"action":"approve"}';
  const { key, proposal_ids } = await propose(`propose a garden team\n${itself}`);
  expect((await textsOf(key.chat_id)).join()).toContain("Unknown tool: app_proposals");
  expect([namesIn("projects"), namesIn("coworkers")]).toEqual([[], ["Ana"]]);
  const approval = { ...key, proposal_ids, locale: "en" };
  // The ids come in the order of the proposals: the garden project, Flora, Basil, and the task.
  const [project, flora, basil, task] = proposal_ids as [string, string, string, string];
  // Without `folders` the project has no place yet, so nothing begins, and the reply names the
  // project that waits.
  expect(await decide("approve", approval)).toEqual({ state: "needs_folder", pending: project });
  await expect(decide("approve", { ...approval, folders: { [project]: "/" } })).rejects.toThrow(/not chosen/);
  expect(await decide("back", key)).toEqual({ state: "paused" });
  // Neither the refused folder nor going back has made a teammate.
  expect(namesIn("coworkers")).toEqual(["Ana"]);

  const folder = join(home, "garden");
  mkdirSync(folder);
  // Both approvals are sent before either is answered. The second must find the work of the first
  // and join it, or things would be made twice.
  const answers = [1, 2].map(() => decide("approve", { ...approval, folders: { [project]: folder } }));
  expect(await Promise.all(answers)).toEqual([{ state: "accepted" }, { state: "accepted" }]);
  expect(await finish(key)).toEqual({ state: "done" });
  expect([namesIn("projects"), namesIn("coworkers").sort()]).toEqual([["Garden"], ["Ana", "Basil", "Flora"]]);

  const entries = chatOf(key.chat_id).onboarding_apply ?? {};
  const limits = daemon.context.records.list("hard_limits", { limit: 5 });
  // The one limit hangs on the id that was reserved for Basil, which shows that the reserved id
  // became the id of the record.
  expect(limits.map(({ value }) => value)).toMatchObject([
    { coworker_id: entries[basil]?.id, text: "Never order anything" },
  ]);
  // The task went to a chat of its own, and its entry notes which one. That chat must belong to
  // Flora and to the new project.
  const handedTo = String(entries[task]?.handover?.chat_id);
  expect(chatOf(handedTo)).toMatchObject({
    coworker_id: entries[flora]?.id,
    project_id: entries[project]?.id,
    title: "Plan the first bed",
  });
  await vi.waitFor(async () =>
    expect(await textsOf(handedTo)).toContain("The first bed gets beans, squash and corn."),
  );
  // Approving again after all is applied starts a run that finds nothing reserved and nothing
  // untold, so it ends as done without a second message or record.
  expect(await decide("approve", approval)).toEqual({ state: "accepted" });
  expect(await finish(key)).toEqual({ state: "done" });
  const told = (await textsOf(key.chat_id)).filter((text) => text.startsWith("I approved"));
  expect(told).toEqual([expect.stringContaining("- Garden\n- Flora\n- Basil\n- Plan the first bed")]);
  expect(namesIn("coworkers")).toHaveLength(3);
});

it("goes on after the Runtime ended in the middle, and makes nothing twice", async () => {
  const { key, proposal_ids } = await propose("propose a garden team");
  const [project, , , task] = proposal_ids as [string, string, string, string];
  const { directory } = daemon.context;
  const approval = { ...key, proposal_ids, locale: "en", folders: { [project]: home } };
  expect(await decide("approve", approval)).toEqual({ state: "accepted" });
  // Stops right after the approval was accepted. The next daemon removes finished runs when it
  // starts, and `wait` would then say "idle"; the "done" below therefore means that it took up an
  // unfinished run.
  await daemon.stop();
  await start(directory);
  expect(await finish(key)).toEqual({ state: "done" });
  const made = () => [
    ...namesIn("coworkers").sort(),
    ...namesIn("projects"),
    ...daemon.context.records.list("chats", { limit: 9 }).map(({ id }) => id),
  ];
  const before = made();
  // Three coworkers, one project and two chats: the one with the card and the one for the task.
  expect(before).toHaveLength(6);

  // As it stood when the teammate's chat had just started.
  const { records } = daemon.context;
  const chat = chatOf(key.chat_id);
  // Takes the finished task back to "reserved" with its own proposal id in place of the noted id,
  // and a handover that has its key but no chat id.
  const { [task]: entry, ...others } = chat.onboarding_apply ?? {};
  const handover = { key: entry?.handover?.key, initial_tasks: [task] };
  const onboarding_apply = { ...others, [task]: { id: task, status: "reserved", handover } };
  // The round trip through JSON drops fields that are undefined.
  records.put("chats", key.chat_id, JSON.parse(JSON.stringify({ ...chat, onboarding_apply })));
  // A loose object keeps fields that the schema does not name, so the run can be written back
  // whole.
  const [run] = records.allOwn("_proposal_runs", z.looseObject({}));
  // A run marked as running is what the next daemon looks for when it starts; a finished one it
  // would remove.
  records.put("_proposal_runs", String(run?.id), { ...(run?.value as object), state: "running" });
  await daemon.stop();
  await start(directory);
  expect(await finish(key)).toEqual({ state: "done" });
  // The handover with the old key must lead to the chat that exists already, so the ids, and not
  // just their number, stay the same.
  expect(made()).toEqual(before);
  expect(chatOf(key.chat_id).onboarding_apply?.[task]).toMatchObject({ status: "applied", id: entry?.id });
});

it("leaves out what the person does not want, and what cannot be without it", async () => {
  const { key, proposal_ids } = await propose("propose a garden team");
  const [project, flora, basil, task] = proposal_ids as [string, string, string, string];
  await decide("remove", { ...key, proposal_id: basil });
  const approval = { ...key, proposal_ids: [project, flora, task], locale: "nb-NO" };
  // A null folder means that the person goes on without this project. It is cancelled, and the
  // task that needs it is skipped, while Flora is still set up.
  await decide("approve", { ...approval, folders: { [project]: null } });
  expect(await finish(key)).toEqual({ state: "done" });
  expect(chatOf(key.chat_id).onboarding_apply).toMatchObject({
    [project]: { status: "cancelled" },
    [flora]: { status: "applied", outcome: { accepted: true } },
    [basil]: { status: "removed" },
    [task]: { status: "skipped", dependency: project },
  });
  // An approval without `folders` puts the cancelled project back to "reserved", so the question
  // for its folder comes up again.
  expect(await decide("approve", approval)).toEqual({ state: "needs_folder", pending: project });
  // Nothing is left that a task could wait for.
  await decide("remove", { ...key, proposal_id: project });
  expect(chatOf(key.chat_id).onboarding_apply).toMatchObject({
    [project]: { status: "removed" },
    [flora]: { status: "applied" },
    [task]: { status: "removed" },
  });
  await decide("dismiss", key);
  // A dismissed card takes no approval, even with ids that were valid before.
  expect(await decide("approve", approval)).toEqual({ state: "idle" });
  expect(namesIn("coworkers").sort()).toEqual(["Ana", "Flora"]);
});

it("keeps what the person has written of a teammate since a change was proposed", async () => {
  const { key, proposal_ids } = await propose("propose change Ana: Write short answers");
  const { records } = daemon.context;
  // Drops the old instructions first, so `write({})` leaves Ana without any, as she was when the
  // change was proposed.
  const write = (written: { readonly instructions?: string }) =>
    records.change("coworkers", "ana", ({ instructions: _, ...ana }) => ({ ...ana, ...written }));
  const approve = async () => {
    await decide("approve", { ...key, proposal_ids, locale: "en" });
    return finish(key);
  };
  write({ instructions: "Write in verse" });
  // The person's own text came after the proposal, so the change must fail and leave that text
  // alone.
  expect(await approve()).toEqual({ state: "failed", failure: { code: "record_version_conflict" } });
  expect(records.read("coworkers", "ana")?.value?.instructions).toBe("Write in verse");
  write({});
  // The second approval carries no `folders` and so tries the failed change again; this time the
  // teammate is back as it was.
  expect(await approve()).toEqual({ state: "done" });
});

it("goes on showing what the person has not seen yet of a card that they leave", async () => {
  const { key, proposal_ids: shown } = await propose("propose teammate Flora: Water the beds");
  // Connects as the coworker of this session, so that proposals can arrive after the person was
  // shown the card.
  const { token } = daemon.context.coworkerEndpoint(key.session_id);
  const coworker = await connectClient({ url: daemon.url, token });
  const suggest = (name: string, instructions = "Help") =>
    coworker.call("propose_teammate", { name, instructions });
  // Names what a person would still see: nothing once a card is dismissed, otherwise each proposal
  // that was not removed.
  const open = () => {
    const chat = chatOf(key.chat_id);
    if (chat.onboarding_dismissed?.length) return [];
    const all = (chat.onboarding_proposals ?? []).flatMap(({ proposals }) => proposals);
    return all
      .filter(({ proposal_id }) => chat.onboarding_apply?.[proposal_id]?.status !== "removed")
      .map((proposal) => "name" in proposal && proposal.name);
  };
  await suggest("Basil");
  // Basil is missing from the ids shown, so leaving the card puts away Flora alone.
  await decide("dismiss", { ...key, proposal_ids: shown });
  expect(open()).toEqual(["Basil"]);
  await decide("dismiss", key);
  expect(open()).toEqual([]);
  // A new proposal brings a dismissed card back, but without what was dismissed on it.
  await suggest("Rosa");
  expect(open()).toEqual(["Rosa"]);
  const long = "x".repeat(70_000);
  // Two long proposals fill the chat, and dismissing them does not make room for a third.
  for (const name of ["Sage", "Fern"]) await suggest(name, long);
  await decide("dismiss", key);
  const left = chatOf(key.chat_id);
  await expect(suggest("Iris", long)).rejects.toThrow("no more proposals");
  // The refused proposal must not bring back the dismissed card either, so the chat is compared as
  // a whole.
  expect(chatOf(key.chat_id)).toEqual(left);
});
