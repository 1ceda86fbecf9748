import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";

export interface Said {
  readonly by: "person" | "coworker";
  readonly text: string;
}

/** What the person and the coworker said to each other; null for all else, also for what Mivo and other coworkers wrote. */
export function saidIn(event: SessionEvent): Said | null {
  const said = readSaid(event);
  return said && said.text.trim() !== "" ? said : null;
}

function readSaid(event: SessionEvent): Said | null {
  if (event.type === "text" && !event.payload.parent_tool_use_id)
    return { by: "coworker", text: event.payload.text };
  if (event.type !== "user_message") return null;
  const author = authorOf(event.payload);
  // A task runs because the person wants it to.
  return author === "person" || author === "task" ? { by: "person", text: wordsOf(event.payload) } : null;
}
