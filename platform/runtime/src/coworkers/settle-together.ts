import {
  type NeedsThreadAction,
  type NeedsThreadActionResult,
  NeedsThreadActionResultSchema,
  type NeedsThreadOutcome,
} from "@mivo/shared/runtime/protocol/tools/needs-you";
import type { RuntimeContext } from "../context";
import { Refusal } from "../refusal";

type Context = Pick<RuntimeContext, "records" | "sessions" | "log">;
type Item = NeedsThreadAction["items"][number];
type Status = NeedsThreadOutcome["status"];

/** By the key of its call, what became of each thing. */
const ANSWERS = "_thread_actions";

/** Settles what the person chose to settle together. One thing that fails keeps none of the others. */
export function settleTogether(context: Context, action: NeedsThreadAction): NeedsThreadActionResult {
  const { thread_id, items, key } = action;
  const known = context.records.own(ANSWERS, key, NeedsThreadActionResultSchema)?.value;
  if (known) return known;
  const settle = action.action === "approve_requests" ? approve : dismiss;
  const outcomes = items.map((item) => ({
    id: item.id,
    status: belongsTo(context, item.session_id, thread_id) ? attempt(context, item, settle) : "changed",
  }));
  context.records.put(ANSWERS, key, { outcomes });
  return { outcomes };
}

const REFUSALS: Readonly<Record<string, Status>> = {
  permission_not_found: "already_settled",
  session_not_found: "already_settled",
  record_version_conflict: "changed",
};

function attempt(context: Context, item: Item, settle: (context: Context, item: Item) => Status): Status {
  try {
    return settle(context, item);
  } catch (error) {
    const expected = error instanceof Refusal && REFUSALS[error.code];
    if (expected) return expected;
    context.log("warn", "One of several things could not be settled", { id: item.id, error: String(error) });
    return "failed";
  }
}

function approve({ sessions }: Context, item: Item): Status {
  if (!("request_id" in item)) return "failed";
  sessions.answerPermission(item.session_id, { request_id: item.request_id, decision: "allow" });
  return "done";
}

function dismiss({ records }: Context, item: Item): Status {
  if (!("if_version" in item)) return "failed";
  const { id, if_version } = item;
  return records.remove("user_tasks", id, { if_version }) ? "done" : "already_settled";
}

/** Whether the session works in the thread or chat, itself or through whoever started it. */
function belongsTo({ records, sessions }: Context, session: string, threadId: string): boolean {
  const chat = sessions.placeOf(session);
  if (chat?.id === threadId) return true;
  if (chat && records.read("chats", chat.id)?.value?.thread_id === threadId) return true;
  for (let id: string | null = session; id !== null; id = sessions.status(id)?.parent_session_id ?? null)
    if (id === threadId) return true;
  return false;
}
