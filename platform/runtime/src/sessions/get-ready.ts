import type { GetReadyRequest } from "@mivo/shared/runtime/protocol/tools/sessions";
import type { RuntimeContext } from "../context";
import { removeConversation } from "../folders/conversations";
import { makeChatFolder, removeEmptyChatFolder } from "../folders/own-folders";
import { recordedFolder } from "../folders/recorded-folder";
import { isPrepared, reserveChat } from "../folders/reserved-chats";
import { LIMITS } from "../limits/binding-limits";
import { createAgentStart } from "./agent-start";
import { ownerOf } from "./first-delivery";
import type { SessionStore } from "./store";

/** The page asks anew a little earlier. */
const READY_MS = 5 * 60_000;

interface GetReadyPorts {
  readonly context: RuntimeContext;
  readonly store: SessionStore;
}

/**
 * Has the process of an AI app get ready for a chat that may begin soon, with the same fence, limits, secrets and folder as
 * its session will have. All that belongs to a conversation comes with the message: where none is sent, nothing was begun.
 */
export function createGetReady({ context, store }: GetReadyPorts) {
  let endLast = () => {};

  async function getReady(request: GetReadyRequest, left: AbortSignal): Promise<void> {
    const { directory, harnesses, limits, notices } = context;
    const { key, harness, coworker_id, project_id, app_scope: scope } = request;
    endLast();
    const id = reserveChat(context, key);
    const cwd =
      project_id === null ? makeChatFolder(directory, id) : recordedFolder(context, "projects", project_id);
    const chat = { id, coworker_id, project_id, ...ownerOf(scope) };
    const own = { mode: "auto", model: null, effort_level: null, fast: null, native_handle: null } as const;
    let harness_id = "";
    const starting = createAgentStart(id, {
      context,
      session: () => ({ ...own, harness_id, cwd, writable_dirs: [] }),
      workplace: () => chat,
      limitsPlace: () => chat,
      waits() {},
    });

    const over = new AbortController();
    const end = () => over.abort();
    endLast = end;
    const timer = setTimeout(end, READY_MS);
    timer.unref();
    const stopListening = notices.subscribe((notice) => {
      const changesLimits = notice.type === "record" && notice.collection === LIMITS;
      if (changesLimits || notice.type === "account") end();
    });
    over.signal.addEventListener("abort", () => {
      clearTimeout(timer);
      stopListening();
      // A session that has begun works there.
      if (store.get(id)) return;
      starting.clearUp();
      try {
        removeConversation(context, id);
      } catch {
        // The process still writes there, but no word was said to it.
      }
      if (!isPrepared(id)) removeEmptyChatFolder(directory, id);
    });
    // A page starts many chats before it leaves.
    left.addEventListener("abort", end, { signal: over.signal });
    if (left.aborted) end();

    ({ harness: harness_id } = await harnesses.route({ harness, mode: "auto", requires: [], scope }));
    await limits.forJudge(chat, over.signal);
    over.signal.throwIfAborted();
    const { start } = await starting.make(over.signal);
    await harnesses.getReady(harness_id, start, over.signal);
  }

  return { getReady, end: () => endLast() };
}
