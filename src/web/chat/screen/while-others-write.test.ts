import { tmpdir } from "node:os";
import { createOwnerRecordStore, type OwnerRecordStore } from "@mivo/shared/records/owner-store";
import { TABLES, type Table } from "@mivo/shared/records/tables";
import { pauseProjectSchedule } from "@mivo/shared/records/task-schedules";
import { createRecordsTools } from "@mivo/shared/records/tools";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { RecordValue } from "@mivo/shared/records/validate";
import { createRuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createMcpClient } from "@mivo/shared/runtime/calling/mcp-client";
import { createRuntimeTransport } from "@mivo/shared/runtime/calling/mcp-transport";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startLiveChat } from "../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { changeChatArchive, chatArchiveStore } from "../../actions/chat-archive";
import { onRecordChange } from "../../stores/record-session";
import { removeRecord, renameRecord, saveRecord } from "../../stores/record-write";
import { findChat, getProjects, trainedTasksStore, userTasksStore } from "../../stores/records";
import { getSessionStatus } from "../../stores/sessions";
import { setContinueAfterLimits } from "../delivery/after-limits";
import { switchChatEngine } from "../delivery/continuation/choose";
import { followContinuations } from "../delivery/continuation/read";
import { startChatContinuation } from "../delivery/continuation/start";
import { saveChatMode } from "../delivery/mode/change";
import { renameChatByText } from "../delivery/titles";
import { dismissOnboardingMove, moveChatToProject } from "./proposals/move-to-project";

// Other windows and the Runtime write to the records that the person's actions change. Here a neighbour does so at the worst
// times: just before the page writes a record, and again before the page has its answer.

/** Numbers from 0 to below 1, always the same ones. */
let seed = 7;
function random(): number {
  seed = (seed * 48271) % 2147483647;
  return seed / 2147483647;
}

/** What the neighbour writes, which no action touches. */
const FIELDS: { readonly [T in Table]?: (count: number) => Partial<RecordValue<T>> } = {
  chats: (count) => ({ last_read_at: count }),
  projects: (count) => ({ lead_coworker_id: `ada-${count}` }),
  trained_tasks: (count) => ({ skill: `look-${count}` }),
  user_tasks: (count) => ({ after_seq: count }),
};

let stores: LiveStores;
let neighbour: OwnerRecordStore;
let stopFollowing: () => void;
let writes = 0;
const written = new Map<string, object>();
const heard = new Map<string, number>();
const request = fetch;

/** Ends once the page has heard of the change. */
async function writeToo(table: Table, id: string): Promise<void> {
  writes += 1;
  const fields = FIELDS[table]?.(writes);
  if (!fields) return;
  const result = await neighbour.change(table, id, (value) => ({ ...value, ...fields }) as typeof value);
  if (!result.ok) return;
  written.set(id, fields);
  await vi.waitFor(() => expect(heard.get(id)).toBeGreaterThanOrEqual(result.version ?? 0), { interval: 2 });
}

/** The page's requests; one write in two meets a change that it does not know of, but never the same one twice in a row. */
const overtaken = new Set<string>();
async function disturbed(url: string | URL, init?: RequestInit): Promise<Response> {
  const { name, arguments: args } = JSON.parse(String(init?.body ?? "{}")).params ?? {};
  const table = TABLES.find((each) => each === args?.collection);
  if (!table || (name !== "records_put" && name !== "records_delete")) return request(url, init);
  const { id } = args;
  if (!overtaken.delete(id) && random() < 0.5) {
    overtaken.add(id);
    await writeToo(table, id);
  }
  const response = await request(url, init);
  const answer = await response.text();
  if (name === "records_put") await writeToo(table, id);
  return new Response(answer, response);
}

beforeAll(async () => {
  vi.stubGlobal("fetch", disturbed);
  stores = await startLiveStores({ coworker: "Ada" });
  const client = createMcpClient();
  await client.connect(createRuntimeTransport(stores.runtime(), { fetch: request }));
  neighbour = createOwnerRecordStore(createRecordsTools(createRuntimeCaller(client)), stores.owner, () => 1);
  const stopListening = onRecordChange((notice) => notice && heard.set(notice.id, notice.version));
  const stopContinuations = followContinuations();
  stopFollowing = () => {
    stopListening();
    stopContinuations();
    void client.close();
  };
});
afterAll(async () => {
  stopFollowing();
  await stores.stop();
});

it("does all that the person asks for while others write to the same records", async () => {
  const chatId = await startLiveChat();
  await vi.waitFor(() => expect(getSessionStatus(chatId)?.state).toBe("done"));
  const chat = () => findChat(chatId)?.value;

  const cards = [1, 2, 3].map((turn) => ({ session_id: chatId, turn, proposals: [] }));
  const [first, second, third] = cards as unknown as [never, never, never];
  await Promise.all([
    renameChatByText(chatId, "Seeds"),
    setContinueAfterLimits(chatId, true),
    saveChatMode(chatId, "auto"),
    dismissOnboardingMove(chatId, second),
    dismissOnboardingMove(chatId, third),
  ]);
  expect(chat()).toMatchObject({ title: "Seeds", continue_after_limits: true, mode: "auto" });
  expect(chat()?.onboarding_move_dismissed?.toSorted()).toEqual([`${chatId}:2`, `${chatId}:3`]);

  const schedule = { cron: "0 0 1 1 *", label: "Yearly", paused: false, last_run_at: null };
  const task: TrainedTask = {
    version: 1,
    ...stores.owner,
    coworker_id: "ada",
    project_id: null,
    skill: "look",
    schedules: ["garden", "field"].map((project_id) => ({ ...schedule, project_id })),
  };
  await saveRecord("trained_tasks", "task", task);
  const seen = trainedTasksStore.getSnapshot()[0]?.value as TrainedTask;
  const pause = (place: string) =>
    saveRecord("trained_tasks", "task", pauseProjectSchedule(seen, place), seen);
  expect(await Promise.all(["garden", "field"].map(pause))).toEqual([true, true]);
  expect(trainedTasksStore.getSnapshot()[0]?.value.schedules).toMatchObject([
    { paused: true },
    { paused: true },
  ]);

  const todo = { session_id: chatId, coworker_id: "ada", project_id: null, title: "Water", details: null };
  const asked = { request_id: "1", after_seq: 0, created_at: new Date().toISOString() };
  await saveRecord("user_tasks", "todo", { version: 1, ...stores.owner, ...todo, ...asked });
  expect(await removeRecord("user_tasks", "todo")).toBe(true);
  expect(userTasksStore.getSnapshot()).toEqual([]);

  await switchChatEngine(chatId, { harness: "codex", model: null });
  const sessionIs = (harness: string) =>
    expect(getSessionStatus(chat()?.active_session_id ?? "")).toMatchObject({ harness, state: "done" });
  await vi.waitFor(() => sessionIs("codex"));

  const folder = tmpdir();
  const project = { version: 1 as const, ...stores.owner, name: "Garden", folder, group_id: null };
  await saveRecord("projects", "project", project);
  expect(await renameRecord("projects", "project", "Orchard")).toBe(true);
  const before = chat();
  if (!before) throw new Error("The chat is gone");
  const onboarding_apply = { card: { id: "project", status: "applied" as const } };
  await saveRecord("chats", chatId, { ...before, onboarding_apply }, before);
  expect(await moveChatToProject(chatId, first, "card", startChatContinuation)).toBe(true);
  await vi.waitFor(() => expect(chat()).toMatchObject({ project_id: "project", pending_continuation: null }));
  expect(getProjects()[0]?.value.name).toBe("Orchard");

  await Promise.all([
    changeChatArchive(chatArchiveStore, { chatId, action: "archive", hidesNow: true }),
    renameChatByText(chatId, "Trees"),
  ]);
  await vi.waitFor(() => expect(chat()).toMatchObject({ archived: true, title: "Trees" }));

  // Nor has the neighbour lost anything.
  const rows = [...getProjects(), ...trainedTasksStore.getSnapshot(), { id: chatId, value: chat() }];
  expect(written.size).toBe(rows.length + 1);
  for (const { id, value } of rows) expect(value).toMatchObject(written.get(id) as object);
});
