import type { Chat } from "./chat";

type FirstDelivery = Pick<Chat, "pending_first_message" | "first_delivery_state">;

/**
 * What became of the message with which a chat began, as far as its record tells. "starting": it waits for its AI app to be
 * there, "held": for more than that, such as quota. "failed" is how earlier versions left it. Null: there was none, or it
 * stands in the session's log, which tells of it like of any other.
 */
export function firstMessageFate(chat: FirstDelivery): "starting" | "held" | "failed" | null {
  const { pending_first_message: pending, first_delivery_state: state } = chat;
  if (state === "failed" || state === "uncertain") return "failed";
  if (!pending) return null;
  return state === undefined ? "starting" : "held";
}
