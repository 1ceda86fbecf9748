import { afterAll, beforeAll, expect, it } from "vitest";
import { eventOf, startLiveChat } from "../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { deliveryDetail } from "../../stores/send-queue";
import { answerPermission } from "./permission-reply";
import { sendQuestionReply } from "./question-reply";

let stores: LiveStores;
beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
});
afterAll(() => stores.stop());

it("says no to a coworker, and what to do instead", async () => {
  const chatId = await startLiveChat("ask permission rm -r old");
  const { request_id } = (await eventOf(chatId, "permission_request")).payload;
  expect(await answerPermission(chatId, request_id, "deny", "Keep it, and tell me what is in it")).toEqual({
    ok: true,
  });
  expect((await eventOf(chatId, "permission_resolved")).payload).toMatchObject({
    request_id,
    decision: "deny",
  });
  expect(deliveryDetail(chatId, request_id)).toMatchObject({ text: "Keep it, and tell me what is in it" });
});

it("answers a coworker's question once", async () => {
  const chatId = await startLiveChat("question Which date? Paid, Placed");
  const { request_id, questions } = (await eventOf(chatId, "question")).payload;
  const answers = { [questions[0]?.id ?? ""]: ["Paid"] };
  expect(await sendQuestionReply(chatId, request_id, answers)).toBeNull();
  expect((await eventOf(chatId, "question_resolved")).payload).toMatchObject({ state: "answered", answers });
  expect(await sendQuestionReply(chatId, request_id, answers)).toBe("invalid_state");
});
