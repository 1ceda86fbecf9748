import type { Locale } from "@mivo/shared/i18n/locales";
import type { ChangeContext } from "@mivo/shared/records/limit-change";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { changeChatTools } from "@mivo/shared/runtime/protocol/tools/change-chats";
import { rememberSessionOwner } from "../../coworkers/session-owner";
import { reportStartFailure } from "../../coworkers/start-failures";
import { allowYolo } from "../../runtime/folders";
import { currentRuntime } from "../../stores/current-runtime";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";
import { setSendRecovered } from "../../stores/send-queue";

// Chats in which a person has a coworker change something about itself. One request has one chat for as long as the
// page lives.

interface ChangeChat {
  readonly sessionId: string;
  readonly change: ChangeContext;
}

const changeChats = createKeyedStore<ChangeChat>();
const opening = new Map<string, Promise<OpenedChangeChat>>();
onAppDataReset(() => {
  changeChats.clear();
  opening.clear();
});

/** The same request to the same coworker has the same key. */
export const changeChatKey = (coworkerId: string, change: ChangeContext): string =>
  JSON.stringify([coworkerId, change]);

export const useChangeChat = (key: string): ChangeChat | undefined => useKeyedStore(changeChats, key);
export const forgetChangeChat = (key: string): void => changeChats.set(key, undefined);

interface ChangeRequest {
  readonly key: string;
  readonly coworkerId: string;
  readonly locale: Locale;
  readonly change: ChangeContext;
  /** The AI app that the person chose for it. */
  readonly harness?: string | undefined;
}

type OpenedChangeChat = { readonly ok: true } | { readonly ok: false; readonly error: RuntimeErrorData };

async function openChangeChat(request: ChangeRequest): Promise<OpenedChangeChat> {
  const client = currentRuntime();
  if (!client) return { ok: false, error: NO_ANSWER };
  const { coworkerId, locale, change, harness } = request;
  const result = await client.call(changeChatTools.app_change_chat, {
    coworker_id: coworkerId,
    change_context: change,
    locale,
    ...(harness !== undefined && { harness }),
  });
  if (!result.ok) {
    reportStartFailure("training", { tool: "spawn", error: result.error });
    return { ok: false, error: result.error };
  }
  // Another account's data may have come meanwhile.
  if (currentRuntime() === client) await rememberChangeChat(request, result.data);
  return { ok: true };
}

async function rememberChangeChat(
  { key, coworkerId, change }: ChangeRequest,
  { session_id, mode_recovered }: { readonly session_id: string; readonly mode_recovered?: true | undefined },
): Promise<void> {
  if (mode_recovered) {
    // The computer's rules may have changed since the Runtime read them.
    await allowYolo();
    setSendRecovered(session_id, "mode");
  }
  rememberSessionOwner(session_id, coworkerId, change.projectId ?? null);
  changeChats.set(key, { sessionId: session_id, change });
}

/** Opens the chat of a request. Whoever asks while that is under way gets the same answer. */
export function changeChatOnce(request: ChangeRequest): Promise<OpenedChangeChat> {
  const { key } = request;
  const known = opening.get(key);
  if (known) return known;
  const opened = openChangeChat(request).finally(() => {
    if (opening.get(key) === opened) opening.delete(key);
  });
  opening.set(key, opened);
  return opened;
}
