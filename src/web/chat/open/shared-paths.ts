import { sentWords } from "@mivo/shared/runtime/protocol/message-words";
import { logReducer } from "../../stores/event-log";

const NOTHING: readonly string[] = [];

/** The files and folders that the person has named to the coworker in the session. */
export const sharedPaths = logReducer(NOTHING, (paths, event) => {
  if (event.type !== "user_message" || event.payload.sender_session_id) return paths;
  const own = sentWords(event.payload).targets.filter((target) => !/^https?:\/\//i.test(target));
  return own.length === 0 ? paths : [...paths, ...own];
});
