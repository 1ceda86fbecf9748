import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { isBareOpening, stripMessageMarkers } from "@mivo/shared/runtime/protocol/message-markers";
import { onAppDataReset } from "../../stores/lifecycle";
import type { BrainstormFlavour } from "../../stores/message";
import { activeSessionOf } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";

// A coworker is told with each message of a call that it is spoken, and with the first one after it that people
// write again.

const spokenChats = new Set<string>();
/** By chat: the written flavour that goes with the next message; null where it has gone. */
const written = new Map<string, BrainstormFlavour | null>();
const settled = new WeakSet<BrainstormFlavour>();
let revision = 0;

onAppDataReset(() => {
  spokenChats.clear();
  written.clear();
});

/** Says whether a call runs in the chat. */
export function setSpokenChat(chatId: string, isSpoken: boolean): void {
  if (isSpoken) spokenChats.add(chatId);
  else spokenChats.delete(chatId);
}

function newFlavour(kind: BrainstormFlavour["kind"]): BrainstormFlavour {
  revision += 1;
  return { kind, revision };
}

export function newWrittenFlavour(chatId: string): BrainstormFlavour {
  const flavour = newFlavour("written");
  written.set(chatId, flavour);
  return flavour;
}

/** What the chat's next message tells of the conversation. */
export function brainstormFlavour(chatId: string): BrainstormFlavour | null {
  if (spokenChats.has(chatId)) return newFlavour("spoken");
  const known = written.get(chatId);
  if (known !== undefined) return known;
  return lastWasSpoken(activeSessionOf(chatId)) ? newWrittenFlavour(chatId) : null;
}

/** After a reload only the session's own log knows. */
function lastWasSpoken(sessionId: string): boolean {
  const last = getSessionEvents(sessionId).findLast(
    ({ type, payload }) =>
      type === "user_message" && payload.source !== "notification" && payload.sender_session_id === undefined,
  );
  if (last?.type !== "user_message") return false;
  const { text } = last.payload;
  const isInCall = authorOf(last.payload) === "person" || isBareOpening(text);
  return isInCall && stripMessageMarkers(text).brainstorm === "spoken";
}

/** The flavour has reached the coworker. */
export function settleBrainstormFlavour(chatId: string, flavour: BrainstormFlavour | null | undefined): void {
  if (!flavour) return;
  if (flavour.kind === "written") {
    if (written.get(chatId)?.revision === flavour.revision) written.set(chatId, null);
  } else if (!settled.has(flavour)) {
    settled.add(flavour);
    newWrittenFlavour(chatId);
  }
}
