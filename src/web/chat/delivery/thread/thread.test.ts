import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../../../e2e/live-stores";
import { addHardLimit } from "../../../limits/change";
import { currentRuntime } from "../../../stores/current-runtime";
import { saveRecord } from "../../../stores/record-write";
import { findChat, getChats, getCoworkers, getProjects, getThreads } from "../../../stores/records";
import { getSessionEvents } from "../../../stores/session-events";
import { getSessionStatus } from "../../../stores/sessions";
import { focusChat } from "../../../sync/session-follower";
import { createSendController } from "../controller";
import type { Row } from "../start/planner";
import { createThreadStartPlanner } from "../start/thread";
import { writeMessage } from "../write-message";
import { threadContextFromText } from "./context";
import { passedOn } from "./passed-on";

let stores: LiveStores;
let home: string;
const projectId = crypto.randomUUID();
const coworker = (name: string, engine: string) => ({
  version: 1 as const,
  ...stores.owner,
  name,
  engine,
  model: null,
});

beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-thread-")));
  mkdirSync(join(home, "plans"));
  stores = await startLiveStores();
  await vi.waitFor(() => expect(currentRuntime()).not.toBeNull());
  for (const [name, engine] of [
    ["Ada", "claude"],
    ["Bo", "codex"],
    ["Cy", "nowhere"],
    ["Di", "codex"],
  ] as const)
    await vi.waitFor(async () =>
      expect(await saveRecord("coworkers", name, coworker(name, engine))).toBe(true),
    );
  const project = { version: 1 as const, ...stores.owner, name: "Plans", group_id: null };
  expect(await saveRecord("projects", projectId, { ...project, folder: join(home, "plans") })).toBe(true);
});
afterAll(async () => {
  await stores.stop();
  rmSync(home, { recursive: true, force: true });
});

const chatOf = (name: string) => getChats().find(({ value }) => value.coworker_id === name)?.id ?? "";
const isAtRest = (name: string) =>
  vi.waitFor(() => {
    focusChat(chatOf(name));
    expect(getSessionStatus(chatOf(name))?.state).toBe("done");
  });
/** What a coworker was told, without what Mivo adds for itself. */
const toldTo = (name: string) =>
  Array.from(getSessionEvents(chatOf(name))).flatMap((event) =>
    event.type === "user_message" ? event.payload.text : [],
  );

it("gives a message to each teammate that it names, once, and tells the lead of it", async () => {
  const getProject = () => getProjects()[0] as Row<"projects">;
  const getLead = () => getCoworkers().find(({ id }) => id === "Ada") as Row<"coworkers">;
  const request = { prompt: "say hello", engine: "claude", model: null };
  const started = await createThreadStartPlanner(getProject, getLead).run(
    currentRuntime() as RuntimeCaller,
    request,
  );
  if (!started.ok) throw new Error(JSON.stringify(started));
  const chatId = started.sessionId;
  await vi.waitFor(() => expect(findChat(chatId)).toBeDefined());
  await vi.waitFor(() =>
    expect(getThreads()).toMatchObject([{ id: started.threadId, value: { title: "say hello" } }]),
  );
  await isAtRest("Ada");

  const controller = createSendController(chatId);
  const toBoth = writeMessage(chatId, "say on it", { mentions: ["Bo", "Cy"] });
  expect(await controller.deliver(toBoth)).toMatchObject({ ok: false, error: { code: "harness_not_found" } });
  const cy = getCoworkers().find(({ id }) => id === "Cy")?.value;
  expect(await saveRecord("coworkers", "Cy", coworker("Cy", "claude"), cy)).toBe(true);
  expect(await controller.deliver(toBoth)).toEqual({ ok: true });
  for (const name of ["Bo", "Cy"]) {
    await isAtRest(name);
    await vi.waitFor(() => expect(toldTo(name)).toEqual(["say on it"]));
  }
  expect(await controller.deliver(writeMessage(chatId, "say more", { mentions: ["Bo"] }))).toEqual({
    ok: true,
  });
  focusChat(chatOf("Bo"));
  await vi.waitFor(() => expect(toldTo("Bo")).toEqual(["say on it", "say more"]));

  expect(await controller.deliver(writeMessage(chatId, "say thanks"))).toEqual({ ok: true });
  await isAtRest("Ada");
  expect(await controller.deliver(writeMessage(chatId, "say bye"))).toEqual({ ok: true });
  focusChat(chatId);
  await vi.waitFor(() => expect(toldTo("Ada")).toHaveLength(3));
  const [, thanks, bye] = toldTo("Ada");
  expect(thanks).toMatch(/say on it[\s\S]*say more[\s\S]*say thanks$/);
  expect(bye).toBe("say bye");
  // Sent again after a reload, it tells the same.
  expect(threadContextFromText(thanks ?? "")).toEqual({ message: thanks, keys: [] });
  expect(threadContextFromText("say bye")).toBeUndefined();

  // It is for the lead, and shows where it was written, too.
  const fromBo = createSendController(chatOf("Bo"));
  expect(await fromBo.deliver(writeMessage(chatOf("Bo"), "say to you"))).toEqual({ ok: true });
  focusChat(chatId);
  await vi.waitFor(() => expect(toldTo("Ada").at(-1)).toBe("say to you"));
  expect(passedOn.get(chatOf("Bo"))).toMatchObject([{ names: ["Ada"], leadChatId: chatId }]);

  // The second one waits while the first is on its way.
  const toDi = (words: string) => controller.deliver(writeMessage(chatId, words, { mentions: ["Di"] }));
  expect(await Promise.all([toDi("say one"), toDi("say two")])).toEqual([{ ok: true }, { ok: true }]);
  focusChat(chatOf("Di"));
  await vi.waitFor(() => expect(toldTo("Di")).toEqual(["say one", "say two"]));

  const limit = { coworker_id: null, project_id: projectId, text: "Never delete files" } as const;
  expect(await addHardLimit("files", { ...limit, mode: "enforced" })).toBeNull();
  expect(await controller.deliver(writeMessage(chatId, "say yes", { mentions: ["Bo"] }))).toEqual({
    ok: true,
  });
  focusChat(chatOf("Bo"));
  await vi.waitFor(() => expect(toldTo("Bo").at(-1)).toMatch(/Never delete files[\s\S]*say yes$/));
});
