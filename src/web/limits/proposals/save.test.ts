/*
 * Runs saveLimitProposal against live stores and their Runtime, from the coworker's proposal to
 * the stored limits. The tests share one coworker and one chat and must run in order, since each
 * starts from the limits that the one before left. A message makes the coworker propose, the
 * proposal is awaited in the chat's record, and the save is judged by its result, the failures it
 * reports and the limits that hold afterwards.
 */
import { createRecordsTools } from "@mivo/shared/records/tools";
import { changeChatTools } from "@mivo/shared/runtime/protocol/tools/change-chats";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { currentRuntime } from "../../stores/current-runtime";
import { removeRecord, saveRecord } from "../../stores/record-write";
import { findChat, getCoworkers, getHardLimits, subscribeHardLimits } from "../../stores/records";
import { addHardLimit, changeHardLimit, type LimitChangeFailure } from "../change";
import { saveLimitProposal } from "./save";

let stores: LiveStores;
let chatId: string;

const texts = () =>
  getHardLimits()
    .map(({ value: { text, mode } }) => `${mode}: ${text}`)
    .sort();
const runtime = () => {
  const client = currentRuntime();
  if (!client) throw new Error("The Runtime is not there");
  return client;
};

const answered = (turns: number) =>
  vi.waitFor(async () => {
    const status = await runtime().call(sessionTools.status, { session_id: chatId });
    expect(status).toMatchObject({ ok: true, data: { state: "done", turns } });
  });
/**
 * Turns of the shared chat so far, its opening one included. Waiting for this exact number keeps
 * the end of an earlier turn from passing for the new reply.
 */
let turns = 1;

/** Has the coworker propose changes, as the person told it to in a chat about that. */
async function ask(changes: string): Promise<void> {
  const sent = { session_id: chatId, message: `propose limits ${changes}`, key: crypto.randomUUID() };
  const reply = await runtime().call(sessionTools.send, sent);
  if (!reply.ok) throw new Error(reply.error.message);
  turns += 1;
  await answered(turns);
}

async function propose(changes: string) {
  // A failed save leaves its proposal in the chat, so only one that differs counts as new.
  // Proposing the same changes again while they are pending would wait until the time runs out.
  const earlier = JSON.stringify(findChat(chatId)?.value.limit_proposal);
  await ask(changes);
  return vi.waitFor(() => {
    const proposal = findChat(chatId)?.value.limit_proposal;
    if (!proposal || JSON.stringify(proposal) === earlier) throw new Error("Nothing is proposed");
    return proposal;
  });
}

beforeAll(async () => {
  stores = await startLiveStores();
  const coworker = { version: 1, ...stores.owner, name: "Ada", engine: "claude", model: null } as never;
  // Tried again until it succeeds, so the setup does not rely on the stores taking writes at once.
  await vi.waitFor(async () => expect(await saveRecord("coworkers", "ada", coworker)).toBe(true));
  const owner = { coworker_id: "ada", project_id: null };
  for (const [id, text] of Object.entries({ files: "Never delete files", push: "Never push" }))
    expect(await addHardLimit(id, { ...owner, text, mode: "enforced" })).toBeNull();
  const request = { coworker_id: "ada", change_context: {}, locale: "en" } as const;
  const opened = await runtime().call(changeChatTools.app_change_chat, request);
  if (!opened.ok) throw new Error(opened.error.message);
  chatId = opened.data.session_id;
  await answered(turns);
  // The turn is reported by the Runtime, but the chat is read from the page's store, where it may
  // arrive later.
  await vi.waitFor(() => expect(findChat(chatId)).toBeDefined());
});
afterAll(() => stores.stop());

it("takes no proposal about limits that are not the coworker's, nor two changes of one", async () => {
  const owner = { coworker_id: "basil", project_id: null };
  expect(await addHardLimit("mail", { ...owner, text: "Never mail", mode: "enforced" })).toBeNull();
  // These name basil's limit by its text and by its id, a project where the chat was opened
  // without one, and a single limit twice, once by id and once by text.
  for (const changes of [
    "remove Never mail",
    "remove mail",
    "for the project add X",
    "remove push; remove Never push",
  ])
    await ask(changes);
  // Asks the Runtime's records directly, as the page's store might merely not show a proposal yet.
  // The match on coworker_id proves that the chat was read, so the missing property means
  // something.
  const stored = await createRecordsTools(runtime()).get("chats", chatId);
  expect(stored).toMatchObject({ ok: true, data: { value: { coworker_id: "ada" } } });
  expect(stored.ok && stored.data.value).not.toHaveProperty("limit_proposal");
  // Later tests compare the whole list of limits, which this one would upset.
  expect(await removeRecord("hard_limits", "mail")).toBe(true);
});

it("touches no limit that is another one by now than the card shows", async () => {
  const proposal = await propose("add Never open example.com; remove Never push");
  const rewrite = async (text: string) => {
    const limit = getHardLimits().find(({ id }) => id === "push");
    if (!limit) throw new Error("The limit is gone");
    expect(await changeHardLimit(limit, { text })).toBeNull();
  };
  // The limit now matches neither the "Never push" of the proposal nor the null that its removal
  // would leave. The addition in the same proposal must not be made either.
  await rewrite("Never touch the old oak");
  const before = texts();
  const failures: LimitChangeFailure[] = [];
  expect(await saveLimitProposal(chatId, proposal, (failure) => failures.push(failure))).toBe(false);
  expect([failures, texts()]).toEqual([[{ step: "changed", restored: true }], before]);
  // The next test names the limit by these words.
  await rewrite("Never push");
});

it("puts what a coworker proposes in force as a whole, once", async () => {
  const before = texts();
  const proposal = await propose(
    "add Never open example.com; edit Never delete files to Never read secret/; switch Never push to ask first",
  );
  expect(texts()).toEqual(before);
  // One entry for each change, in the same order; the addition has no earlier limit and gets null.
  expect(findChat(chatId)?.value.limit_proposal_before).toEqual([
    null,
    { text: "Never delete files", mode: "enforced" },
    { text: "Never push", mode: "enforced" },
  ]);
  const failures: LimitChangeFailure[] = [];
  const fail = (failure: LimitChangeFailure) => failures.push(failure);
  // Both start before either is awaited. One succeeds, and the other gives false without reporting
  // a failure.
  const saves = [1, 2].map(() => saveLimitProposal(chatId, proposal, fail));
  expect([await Promise.all(saves), failures]).toEqual([[true, false], []]);
  expect(texts()).toEqual([
    "ask_first: Never push",
    "enforced: Never open example.com",
    "enforced: Never read secret/",
  ]);
  // A limit made from a change starts with a null policy, so this shows that the save ends only
  // after the policies are there.
  expect(getHardLimits().every(({ value }) => value.policy !== null)).toBe(true);
  expect(findChat(chatId)?.value).toMatchObject({ limit_proposal: null, limit_change_saved: true });
  // Only the words replaced by the edit are listed; the limit that switched its mode keeps its
  // text.
  expect(getCoworkers()[0]?.value.superseded_limit_lines).toEqual(["Never delete files"]);

  // By now the chat holds no proposal, so a late repeat does report a failure, unlike the
  // simultaneous one above.
  expect(await saveLimitProposal(chatId, proposal, fail)).toBe(false);
  expect(failures).toEqual([{ step: "records", restored: true }]);
});

it("takes all of it back where somebody else changes a limit meanwhile, whose words stay", async () => {
  const before = texts();
  const proposal = await propose(
    "remove Never push; add Never install anything; edit files to Never move files",
  );
  // Plays another writer: as soon as the edit shows in the store, it overwrites the same limit
  // while the save is still under way. Unsubscribing first makes it happen once.
  const stop = subscribeHardLimits(() => {
    const limit = getHardLimits().find(({ id }) => id === "files")?.value;
    if (limit?.text !== "Never move files") return;
    stop();
    const value = { ...limit, text: "Never publish", policy: null, compile: null };
    // Goes over the connection itself instead of saveRecord, as a write from elsewhere would.
    void runtime().connection.callTool({
      name: "records_put",
      arguments: { collection: "hard_limits", id: "files", value },
    });
  });
  const failures: LimitChangeFailure[] = [];
  expect(await saveLimitProposal(chatId, proposal, (failure) => failures.push(failure))).toBe(false);
  // The removal and the addition are undone, but the edited limit keeps the other writer's words,
  // so not everything is restored.
  expect(failures).toEqual([{ step: "confirmation", restored: false }]);
  await vi.waitFor(() =>
    expect(texts()).toEqual(before.map((text) => text.replace("Never read secret/", "Never publish")).sort()),
  );
  expect(findChat(chatId)?.value.limit_proposal).toEqual(proposal);
  // Still the entry from the earlier save: "Never read secret/" is not added, because its edit was
  // taken back.
  expect(getCoworkers()[0]?.value.superseded_limit_lines).toEqual(["Never delete files"]);
});

it("takes all of it back once the Runtime is there again that died in the middle", async () => {
  const before = texts();
  const proposal = await propose("edit files to Never move files; add Never install anything");
  // The addition is the second change, so once it shows there are writes to undo, and the Runtime
  // that has to undo them is gone.
  const stop = subscribeHardLimits(() => {
    if (!texts().includes("enforced: Never install anything")) return;
    stop();
    stores.runtime().kill();
  });
  const failures: LimitChangeFailure[] = [];
  expect(await saveLimitProposal(chatId, proposal, (failure) => failures.push(failure))).toBe(false);
  // Which step notices the loss is left open; what counts is that everything was put back.
  expect(failures).toEqual([{ step: expect.any(String), restored: true }]);
  await vi.waitFor(() => expect(texts()).toEqual(before));
  expect(findChat(chatId)?.value.limit_proposal).toEqual(proposal);
});
