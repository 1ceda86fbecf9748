import { expect, it } from "vitest";
import { attachmentSpawnKey, firstDeliveryFields } from "./fields";
import type { StartRequest } from "./planner";

const place = { coworker_id: "ada", project_id: null, thread_id: null };
const request: StartRequest = {
  prompt: "Read this",
  key: "k",
  attachments: [{ kind: "image", attachment_id: "att_1" }],
  engine: null,
  model: null,
  chats: [],
  coworkers: [],
};
const sent = { ...place, message: "Read this", title: "Read this", message_key: "k" };
const persons = { origin: "person", text: "Read this" };

it.each<[string, Partial<StartRequest>, object]>([
  ["whole", {}, { first_delivery: sent, history_content: persons, attachments: request.attachments }],
  ["later", { deferPrompt: true }, { first_delivery: { ...sent, message: null } }],
  ["as a task", { taskId: "t", attachments: [] }, { first_delivery: { ...sent, trained_task_id: "t" } }],
])("sends the first message %s", (_, change, expected) => {
  expect(firstDeliveryFields({ ...request, ...change }, place)).toEqual(expected);
});

it("gives each coworker of a thread its own lasting key", async () => {
  const key = await attachmentSpawnKey("m", "t", "ada");
  expect(key).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-8[0-9a-f]{3}-8[0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(await attachmentSpawnKey("m", "t", "ada")).toBe(key);
  expect(await attachmentSpawnKey("m", "t", "bob")).not.toBe(key);
});
