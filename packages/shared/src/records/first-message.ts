import type { Chat } from "./chat";

type FirstDelivery = Pick<Chat, "pending_first_message" | "first_delivery_state">;

/**
 * What became of the message with which a chat began, as far as its record tells. "held": it waits, such as for quota.
 * "failed" is how earlier versions left it. Null: the session's log tells of it like of any other.
 */
export function firstMessageFate(chat: FirstDelivery): "held" | "failed" | null {
  const { pending_first_message: pending, first_delivery_state: state } = chat;
  if (state === "failed" || state === "uncertain") return "failed";
  return pending && state !== undefined ? "held" : null;
}
