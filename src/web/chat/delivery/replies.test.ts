import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startLiveChat } from "../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { deliveryDetail } from "../../stores/send-queue";
import { getSessionEvents } from "../../stores/session-events";
import { answerPermission } from "./permission-reply";
import { sendQuestionReply } from "./question-reply";

let stores: LiveStores;
beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
});
afterAll(() => stores.stop());

const eventOf = <Type extends SessionEvent["type"]>(chatId: string, type: Type) =>
  vi.waitFor(() => {
    const event = getSessionEvents(chatId).findLast((each) => each.type === type);
    if (!event) throw new Error(`No ${type} yet`);
    return event as EventOf<Type>;
  });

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
