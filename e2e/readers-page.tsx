import type { CachedRecord } from "@mivo/shared/records/record-meta";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { useReadMark } from "../src/web/chat/open/read-marks";
import { setDraftText, useDraftText } from "../src/web/stores/drafts";
import { applyTextDeltas, useLiveMessageId, useLiveTextEntry } from "../src/web/stores/live-text";
import { putCachedRecord, useChats, useChatValue } from "../src/web/stores/records";
import { appendSessionEvents, useSessionEvents } from "../src/web/stores/session-events";
import {
  applySessionStatus,
  setSessionList,
  useSessionList,
  useSessionStatus,
} from "../src/web/stores/sessions";

// A page of nothing but readers of the stores, which tell when they are drawn.

const titleOf = ({ title }: { readonly title: string }) => title;

const readers = {
  "text of a": () => useLiveTextEntry("a"),
  "text of b": () => useLiveTextEntry("b"),
  "block of a": () => useLiveMessageId("a"),
  "events of a": () => useSessionEvents("a"),
  "events of b": () => useSessionEvents("b"),
  "status of a": () => useSessionStatus("a"),
  "status of b": () => useSessionStatus("b"),
  sessions: useSessionList,
  chats: useChats,
  "title of c": () => useChatValue("c", titleOf),
  "draft of c": () => useDraftText("chat:c"),
  "draft of d": () => useDraftText("chat:d"),
};
type Reader = keyof typeof readers;

let index = 0;
let seq = 0;
const write = (delta: string) =>
  applyTextDeltas([{ session_id: "a", message_id: "m", index: index++, delta }]);
const tellStatus = (turns: number) =>
  applySessionStatus({ session_id: "a", state: "running", turns } as SessionStatus);
const putChat = (value: object) =>
  putCachedRecord({
    table: "chats",
    id: "c",
    value: { session_ids: [], ...value },
  } as unknown as CachedRecord);

const changes = {
  "a piece of text": () => write(" more"),
  "an event": () =>
    appendSessionEvents("a", [{ type: "done", seq: ++seq, at: 0, payload: { summary: null } }]),
  "a status": () => tellStatus(2),
  "the same status": () => tellStatus(2),
  "a read chat": () => putChat({ title: "Seeds", last_read_at: 1 }),
  "a renamed chat": () => putChat({ title: "Trees", last_read_at: 1 }),
  "a letter": () => setDraftText("chat:c", "D"),
};
export type Change = keyof typeof changes;

const drawn = new Set<Reader>();

function View({ name }: { readonly name: Reader }) {
  readers[name]();
  drawn.add(name);
  return null;
}

type Seen = readonly [lastRead: number | null, lastActivity: number, chat?: string];

const marks: number[] = [];
let showSeen: (seen: Seen) => void = () => {};

function Marker() {
  const [[lastRead, lastActivity, chat = "c"], setSeen] = useState<Seen>([1, 5]);
  showSeen = setSeen;
  const read = lastRead === null ? null : { at: lastRead };
  useReadMark(chat, read, { at: lastActivity }, (_id, seen) => marks.push(seen?.at ?? 0));
  return null;
}

declare global {
  interface Window {
    /** Up to when the chat on screen was marked read so far. */
    readonly marks: readonly number[];
    readonly showSeen: (seen: Seen) => void;
    readonly drawnAfter: (change: Change) => Promise<readonly Reader[]>;
  }
}
Object.assign(window, {
  marks,
  showSeen: (seen: Seen) => showSeen(seen),
  async drawnAfter(change: Change) {
    drawn.clear();
    changes[change]();
    await new Promise((resolve) => setTimeout(resolve, 20));
    return [...drawn];
  },
});

setSessionList([{ session_id: "a", state: "running" } as SessionListEntry]);
tellStatus(1);
putChat({ title: "Seeds" });
write("Dear");

const root = document.getElementById("root");
if (root)
  createRoot(root).render([
    <Marker key="marker" />,
    ...(Object.keys(readers) as Reader[]).map((name) => <View key={name} name={name} />),
  ]);
