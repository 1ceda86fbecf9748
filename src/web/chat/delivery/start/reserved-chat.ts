import { callRuntimeTool, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { StatusOutputSchema } from "@mivo/shared/runtime/protocol/status";
import { z } from "zod";
import type { StartResult } from "../../../coworkers/start-result";
import type { Row } from "./planner";

/** `prepare_chat`: the chat that is about to start, and the folder made for it. */
export const ChatFolderSchema = z.object({ chat_id: z.string(), folder: z.string() });
export type ChatFolder = z.infer<typeof ChatFolderSchema>;

const ChatRecordSchema = z.object({ value: z.object({ folder: z.string().optional() }).nullable() });

const OTHER_FOLDER: RuntimeErrorData = {
  code: "invalid_state",
  message: "The reserved chat has a different folder",
};
const refusal = (error: RuntimeErrorData): StartResult => ({ ok: false, kind: "runtime", error });

/**
 * The chat that has started in the prepared folder already; null where none has. With `allowMissing`, its session may
 * be gone as long as the chat has a record.
 */
export async function checkReservedChat(
  client: RuntimeCaller,
  { chat_id: id, folder }: ChatFolder,
  chats: readonly Row<"chats">[],
  allowMissing = false,
): Promise<StartResult | null> {
  const status = await callRuntimeTool(
    client,
    "status",
    { session_id: id },
    StatusOutputSchema,
    {},
    { absentIsAnswer: true },
  );
  const isMissing = !status.ok && status.error.code === "session_not_found";
  if (!status.ok && !isMissing) return refusal(status.error);
  if (isMissing && !allowMissing) return null;
  if (status.ok && status.data.session_id !== id) return refusal(OTHER_FOLDER);

  const reused: StartResult = { ok: true, sessionId: id, reused: true };
  const known = chats.find((chat) => chat.id === id)?.value;
  if (known) return known.folder === folder ? reused : refusal(OTHER_FOLDER);
  const record = await callRuntimeTool(client, "records_get", { collection: "chats", id }, ChatRecordSchema);
  if (!record.ok) return refusal(record.error);
  if (record.data.value?.folder === folder) return reused;
  return isMissing && record.data.value === null ? null : { ok: false, kind: "data" };
}

const SyncProviderSchema = z.object({ provider: z.enum(["onedrive", "icloud"]).nullable() });
export type SyncProvider = z.infer<typeof SyncProviderSchema>["provider"];

/** The service that keeps the prepared folder in step with other computers. */
export async function inspectSyncProvider(
  client: RuntimeCaller,
  chatId: string,
  key: string,
): Promise<SyncProvider> {
  const reservation = { kind: "reservation", chat_id: chatId, key };
  const result = await callRuntimeTool(
    client,
    "workspace_inspect",
    { sync_provider: reservation },
    SyncProviderSchema,
    {},
    { absentIsAnswer: true },
  );
  return result.ok ? result.data.provider : null;
}
