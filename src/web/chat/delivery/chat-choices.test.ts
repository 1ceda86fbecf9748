import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LOCAL_RECORD_ID, ownerScopedKey } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { startLiveChat } from "../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { connectClient } from "../../../../platform/runtime/src/daemon/testing";
import { currentRuntime } from "../../stores/current-runtime";
import { createMessage } from "../../stores/message";
import { saveRecord } from "../../stores/record-write";
import { activeSessionOf, findChat, getCoworkers } from "../../stores/records";
import { getSessionStatus } from "../../stores/sessions";
import { focusChat } from "../../sync/session-follower";
import { sendToChat } from "./attempt";
import { switchChatEngine } from "./continuation/choose";
import { followContinuations } from "./continuation/read";
import { retryChatContinuation } from "./continuation/start";
import { states } from "./continuation/store";
import { saveChatMode } from "./mode/change";
import { stopChat } from "./stop";
import { followSessionTitles, renameChatByText } from "./titles";

// What a person chooses for a chat beside its messages, with a whole Runtime.

let stores: LiveStores;
let stopFollowing: () => void;
let chatId: string;

const send = async (text: string) =>
  expect(await sendToChat(chatId, createMessage(text))).toEqual({ ok: true });
const title = () => findChat(chatId)?.value.title;
const status = () => getSessionStatus(chatId);

beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
  stopFollowing = followSessionTitles();
});
afterAll(async () => {
  stopFollowing();
  await stores.stop();
});

beforeEach(async () => {
  chatId = await startLiveChat();
  await vi.waitFor(() => expect(status()?.state).toBe("done"));
});

it("is called by its first message, then as its session calls itself, and in the end as the person does", async () => {
  expect(title()).toBe("say hello");
  await send("call this Greetings");
  await vi.waitFor(() => expect(title()).toBe("Greetings"));
  await renameChatByText(chatId, "  Plan \nand more");
  await send("call this Farewells");
  await vi.waitFor(() => expect(status()).toMatchObject({ state: "done", turns: 3 }));
  expect(findChat(chatId)?.value).toMatchObject({ title: "Plan", title_renamed: true });
  await renameChatByText(chatId, " \n");
  expect(title()).toBe("Plan");
});

it("takes another mode while its coworker works, once this computer allows it", async () => {
  await send("wait");
  await vi.waitFor(() => expect(status()).toMatchObject({ state: "running", mode: "auto" }));
  const chat = () => findChat(chatId)?.value;
  expect(await saveChatMode(chatId, "yolo")).toBe("failed");
  expect(chat()?.mode).toBeUndefined();

  const account = { scope: ownerScopedKey("settings", LOCAL_RECORD_ID, stores.owner), offline: false };
  const { client, call } = await connectClient(stores.runtime());
  await call("app_machine_policy", { action: "account", account });
  client.close();
  const choices = [saveChatMode(chatId, "yolo"), saveChatMode(chatId, "auto"), saveChatMode(chatId, "yolo")];
  expect((await Promise.all(choices)).at(-1)).toBe("applied");
  expect(status()).toMatchObject({ state: "running", mode: "yolo" });
  expect(chat()).toMatchObject({ mode: "yolo", yolo_confirmed: true });
});

it("goes on though somebody has removed the chat's own folder", async () => {
  expect(await stopChat(chatId)).toEqual({ ok: true });
  rmSync(status()?.cwd ?? "", { recursive: true });
  await send("say Here again");
  await vi.waitFor(() => expect(status()).toMatchObject({ state: "done", turns: 2 }));
});

/** Starts a chat in a project, whose folder then moves. The function says where it is now. */
async function startInMovedProject() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-project-")));
  const [before, after] = [join(home, "before"), join(home, "after")];
  mkdirSync(before);
  const projectId = crypto.randomUUID();
  const project = { version: 1 as const, ...stores.owner, name: "Plans", folder: before, group_id: null };
  expect(await saveRecord("projects", projectId, project)).toBe(true);
  const started = await (currentRuntime() as RuntimeCaller).call(sessionTools.spawn, {
    cwd: before,
    harness: "claude",
    first_delivery: {
      coworker_id: getCoworkers()[0]?.id ?? "",
      project_id: projectId,
      thread_id: null,
      message: "say hello",
      title: "Hello",
    },
  });
  if (!started.ok) throw new Error(started.error.message);
  chatId = started.data.session_id;
  await vi.waitFor(() => expect(findChat(chatId)).toBeDefined());
  focusChat(chatId);
  await vi.waitFor(() => expect(status()?.state).toBe("done"));
  expect(await stopChat(chatId)).toEqual({ ok: true });

  renameSync(before, after);
  return {
    after,
    sayWhere: async () =>
      expect(await saveRecord("projects", projectId, { ...project, folder: after }, project)).toBe(true),
    remove: () => rmSync(home, { recursive: true }),
  };
}

it("goes on where its project's folder has moved to, once the person said where that is", async () => {
  const { after, sayWhere, remove } = await startInMovedProject();
  const message = createMessage("say where");
  expect(await sendToChat(chatId, message)).toMatchObject({
    error: { code: "invalid_params", details: { reason: "cwd_missing" } },
  });
  await sayWhere();
  expect(await sendToChat(chatId, message)).toEqual({ ok: true });
  await vi.waitFor(() =>
    expect(getSessionStatus(activeSessionOf(chatId))).toMatchObject({ cwd: after, state: "done", turns: 1 }),
  );
  remove();
});

it("moves to another AI app there, once that is tried again", async () => {
  const { after, sayWhere, remove } = await startInMovedProject();
  const stopFollowingMoves = followContinuations();
  await switchChatEngine(chatId, { harness: "codex", model: null });
  const missing = { code: "invalid_params", details: { reason: "cwd_missing" } };
  await vi.waitFor(() => expect(states.get(chatId)?.operation).toMatchObject({ failure: missing }));
  await sayWhere();
  await retryChatContinuation(chatId);
  await vi.waitFor(() =>
    expect(getSessionStatus(activeSessionOf(chatId))).toMatchObject({ harness: "codex", cwd: after }),
  );
  stopFollowingMoves();
  remove();
});
