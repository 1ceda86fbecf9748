import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { type ChatFolder, folderTools, type SyncProvider } from "@mivo/shared/runtime/protocol/tools/folders";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { z } from "zod";
import type { StartResult } from "../../../coworkers/start-result";
import { findChat } from "../../../stores/records";

const ChatValueSchema = z.object({ folder: z.string().optional() }).nullable();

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
  allowMissing = false,
): Promise<StartResult | null> {
  const status = await client.call(
    sessionTools.status,
    { session_id: id },
    { deferRefusalReport: ({ code }) => code === "session_not_found" },
  );
  const isMissing = !status.ok && status.error.code === "session_not_found";
  if (!status.ok && !isMissing) return refusal(status.error);
  if (isMissing && !allowMissing) return null;
  if (status.ok && status.data.session_id !== id) return refusal(OTHER_FOLDER);

  const reused: StartResult = { ok: true, sessionId: id, reused: true };
  const known = findChat(id)?.value;
  if (known) return known.folder === folder ? reused : refusal(OTHER_FOLDER);
  const record = await client.call(recordTools.records_get, { collection: "chats", id });
  if (!record.ok) return refusal(record.error);
  const stored = ChatValueSchema.safeParse(record.data.value).data;
  if (stored?.folder === folder) return reused;
  return isMissing && stored === null ? null : { ok: false, kind: "data" };
}

/** The service that keeps the prepared folder in step with other computers. */
export async function inspectSyncProvider(
  client: RuntimeCaller,
  chatId: string,
  key: string,
): Promise<SyncProvider> {
  const reservation = { kind: "reservation", chat_id: chatId, key } as const;
  const result = await client.call(folderTools.workspace_inspect, { sync_provider: reservation });
  return result.ok ? result.data.provider : null;
}
