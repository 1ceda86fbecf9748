import { DELIVERY_UNCONFIRMED } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { z } from "zod";
import type { EventLog } from "../../stores/event-log";
import { findChat } from "../../stores/records";
import type { SendOptions } from "../../stores/send-options";
import { setMessageOptions, updateOutgoingMessage } from "../../stores/send-queue";
import { getSessionEvents } from "../../stores/session-events";

/** The details of an unconfirmed delivery. */
const DeliveryReceiptSchema = z.looseObject({ chat_id: z.string(), session_id: z.string(), key: z.string() });
export type DeliveryReceipt = Pick<z.infer<typeof DeliveryReceiptSchema>, "chat_id" | "session_id" | "key">;

/** Whether the message has turned up in any session of its chat. */
export function deliveryConfirmed(
  details: unknown,
  eventsOf: (sessionId: string) => EventLog = getSessionEvents,
): boolean {
  const receipt = DeliveryReceiptSchema.safeParse(details).data;
  if (!receipt) return false;
  const sessions = new Set([receipt.session_id, ...(findChat(receipt.chat_id)?.value.session_ids ?? [])]);
  return [...sessions].some((id) =>
    eventsOf(id).findLast(
      ({ type, payload }) =>
        type === "user_message" && payload.source === "send" && payload.key === receipt.key,
    ),
  );
}

/**
 * Keeps a message of which nobody knows whether it arrived: sent again, it goes to the same session under the same
 * key, and so arrives once.
 */
export function uncertainDelivery(
  receipt: DeliveryReceipt,
  entryId: number,
  options: SendOptions,
): RuntimeErrorData {
  setMessageOptions(receipt.chat_id, entryId, { ...options, deliveryTarget: receipt.session_id });
  updateOutgoingMessage(receipt.chat_id, entryId, null);
  return { ...DELIVERY_UNCONFIRMED, details: { ...receipt } };
}
