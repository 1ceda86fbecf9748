import { isInWords, standardFile } from "@mivo/shared/coworkers/own-files";
import type { Chat } from "@mivo/shared/records/chat";
import { limitsAsTold, limitsIn, limitsTextOrNone } from "@mivo/shared/records/limits-told";
import type { RuntimeContext } from "../context";
import { readOwnText } from "../folders/own-folders";
import type { SessionStore } from "./store";

// A coworker knows its limits from the start of its chat. Of a change it hears with the next message that is not a teammate's.

type Context = Pick<RuntimeContext, "directory" | "limits" | "records">;

/** What the chat's coworker has to know of its limits; null as long as they are being worked out. */
function limitsNow({ directory, limits }: Context, chat: Chat): string | null {
  if (limits.obstacleIn(chat) !== null) return null;
  const binding = limits.of(chat);
  const standards: string[] = [];
  for (const limit of binding.filter(isInWords)) {
    const text = readOwnText(directory, standardFile(limit, chat.coworker_id));
    if (text === null) return null;
    standards.push(text);
  }
  return limitsTextOrNone(limitsAsTold(binding, standards, chat.project_id, chat.training === "change"));
}

/** What a session's chat has told its coworker of its limits, and what holds by now. */
function knownLimits(context: Context, store: SessionStore, id: string) {
  const chat = context.records.read("chats", store.chatOf(id)?.id ?? "")?.value;
  return chat?.limit_context ? { ...chat.limit_context, now: limitsNow(context, chat) } : null;
}

/**
 * What the coworker of a session's chat has yet to hear of its limits; null where it knows them. Who may change them in a
 * project is no change of theirs.
 */
export function untoldLimits(context: Context, store: SessionStore, id: string): string | null {
  const known = knownLimits(context, store, id);
  return known?.now && limitsIn(known.now) !== limitsIn(known.delivered ?? "") ? known.now : null;
}

/** The coworker hears of them. */
export function noteToldLimits({ records }: Context, store: SessionStore, id: string, limits: string): void {
  records.change("chats", store.chatOf(id)?.id ?? "", (chat) => ({
    ...chat,
    limit_context: { delivered: limits, current: limits, source: CHANGED, submission: null },
  }));
}

/** In place of the limits with which the chat began. */
const CHANGED = "changed";

/** The limits of a session's chat where they are others than its coworker's instructions say. */
export function changedLimits(context: Context, store: SessionStore, id: string): string | null {
  const known = knownLimits(context, store, id);
  if (known?.now && known.now !== known.delivered) return known.now;
  return known?.source === undefined ? null : known.current;
}
