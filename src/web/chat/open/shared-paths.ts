import { shownText } from "@mivo/shared/runtime/protocol/message-words";
import { matchMessageMarkers } from "@mivo/shared/runtime/protocol/shared-documents";
import { logReducer } from "../../stores/event-log";

const NOTHING: readonly string[] = [];

/** The files and folders that the person has named to the coworker in the session. */
export const sharedPaths = logReducer(NOTHING, (paths, event) => {
  if (event.type !== "user_message" || event.payload.sender_session_id) return paths;
  const { text, person_text, attachments } = event.payload;
  const { targets = NOTHING } = matchMessageMarkers(shownText(text), attachments ?? [], person_text) ?? {};
  const own = targets.filter((target) => !/^https?:\/\//i.test(target));
  return own.length === 0 ? paths : [...paths, ...own];
});
