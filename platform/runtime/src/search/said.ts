import type { NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";

export interface Said {
  readonly by: "person" | "coworker";
  readonly text: string;
}

/**
 * What the person and the coworker said to each other in a session of the chat; null for all else, also for what the
 * application and other coworkers wrote.
 */
export function saidIn(event: NormalisedEvent, session: string, chat: string): Said | null {
  const said = readSaid(event, session !== chat);
  return said && said.text.trim() !== "" ? said : null;
}

function readSaid(event: NormalisedEvent, isLaterSession: boolean): Said | null {
  if (event.type === "text" && !event.payload.parent_tool_use_id)
    return { by: "coworker", text: event.payload.text };
  if (event.type !== "user_message") return null;
  const { source, sender_session_id } = event.payload;
  // A later session begins with what it is told of the work so far.
  const isTold = source === "spawn" && isLaterSession;
  return isTold || source === "notification" || sender_session_id !== undefined
    ? null
    : { by: "person", text: wordsOf(event.payload) };
}
