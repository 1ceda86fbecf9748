import { z } from "zod";
import { findChat } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";

/** The details of an unconfirmed delivery. */
const DeliveryReceiptSchema = z.looseObject({ chat_id: z.string(), session_id: z.string(), key: z.string() });

/** Whether the message has turned up in any session of its chat. */
export function deliveryConfirmed(details: unknown): boolean {
  const receipt = DeliveryReceiptSchema.safeParse(details).data;
  if (!receipt) return false;
  const sessions = new Set([receipt.session_id, ...(findChat(receipt.chat_id)?.value.session_ids ?? [])]);
  return [...sessions].some((id) =>
    getSessionEvents(id).findLast(
      ({ type, payload }) =>
        type === "user_message" && payload.source === "send" && payload.key === receipt.key,
    ),
  );
}
