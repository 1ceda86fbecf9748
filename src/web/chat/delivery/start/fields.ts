import type { SpawnArguments } from "@mivo/shared/runtime/protocol/tools/sessions";
import { sha256 } from "@mivo/shared/values/sha256";
import { defaultChatTitle } from "../titles";
import type { StartRequest } from "./planner";

/** Where a new chat belongs. */
interface ChatPlace {
  readonly coworker_id: string;
  readonly project_id: string | null;
  readonly thread_id: string | null;
  /** The text of the limits that the coworker was instructed with. */
  readonly limit_context?: string | undefined;
  readonly folder?: string;
}

type FirstDeliveryFields = Pick<SpawnArguments, "first_delivery" | "history_content" | "attachments">;

/** How the first message goes out together with the start of its session. */
export function firstDeliveryFields(request: StartRequest, place: ChatPlace): FirstDeliveryFields {
  const { prompt, personText = prompt, key, kind, taskId, attachments } = request;
  const isPersons = !request.firstMessageAppOwned && !taskId;
  const first_delivery: SpawnArguments["first_delivery"] = {
    ...place,
    message: request.deferPrompt ? null : prompt,
    title: request.title ?? defaultChatTitle(personText),
    ...(kind && { kind }),
    ...(key !== undefined && { message_key: key }),
    ...(request.firstMessageAppOwned && { first_message_app_owned: true }),
    ...(taskId && { trained_task_id: taskId }),
  };
  if (request.deferPrompt) return { first_delivery };
  return {
    first_delivery,
    ...(isPersons && { history_content: { origin: "person", text: personText } }),
    ...(attachments?.length && { attachments }),
  };
}

/** The key under which one coworker's session starts for a message that goes to several. */
export async function attachmentSpawnKey(
  messageKey: string,
  threadId: string,
  coworkerId: string,
): Promise<string> {
  const hex = await sha256(JSON.stringify(["attachment-spawn/1", messageKey, threadId, coworkerId]));
  // It has the shape of a UUID.
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-8${hex.slice(12, 15)}-8${hex.slice(15, 18)}-${hex.slice(18, 30)}`;
}
