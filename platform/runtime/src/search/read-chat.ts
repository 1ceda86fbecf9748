/*
 * Reads a chat as one run of messages, although its events lie in several sessions, and gives it
 * out in pages. The sessions are walked in the order the chat's record lists them; a generator
 * fetches rows in batches while the last loop fills the page. Both work with a place, a session's
 * position in that list and a seq, which is also what the cursor carries.
 */
import type { ChatPage, chatTools } from "@mivo/shared/runtime/protocol/tools/chats";
import type { ToolInput } from "@mivo/shared/runtime/protocol/tools/define";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { readCursor, writeCursor } from "../cursor";
import { refuse } from "../refusal";
import { type EventRow, readEvent } from "../store/stored-events";
import { createChatRows, createOwnerTest, messageSource } from "./chat-rows";
import { saidIn } from "./said";

const MESSAGES_PER_PAGE = 50;
/** A message longer than this still comes whole, alone on its page. */
const MAX_PAGE_LENGTH = 1_000_000;

/** The next message stands in this session of the chat, behind `seq`. */
const PlaceSchema = z.strictObject({ session: z.int().min(0), seq: z.int().min(0) });
type Place = z.infer<typeof PlaceSchema>;

/** What was said in a chat over all its sessions: from the beginning, from a message or from a cursor on. */
export function readChat(
  context: RuntimeContext,
  {
    chat_id,
    session_id,
    seq,
    cursor,
    limit = MESSAGES_PER_PAGE,
    app_scope,
  }: ToolInput<typeof chatTools.chat_read>,
): ChatPage {
  const chat = createChatRows(context).get(chat_id);
  // A chat that fails the owner test gets the same answer as a missing one, so the reply does not
  // tell that it exists.
  if (!chat || !createOwnerTest(app_scope)(chat))
    refuse("session_not_found", "The chat does not exist", { chat_id });
  const sessions = context.database
    .prepare<[string], string>(
      `SELECT own.value FROM app_records, json_each(value_json, '$.session_ids') AS own
       WHERE collection = 'chats' AND app_records.id = ?`,
    )
    .pluck()
    .all(chat_id);
  const read = context.database.prepare<[string, number], EventRow>(
    `SELECT seq, at, type, payload_json FROM events
     WHERE session_id = ? AND seq > ? AND type IN ('text', 'user_message') ORDER BY seq LIMIT ${MESSAGES_PER_PAGE}`,
  );

  function* messagesFrom(from: Place) {
    for (let session = from.session; session < sessions.length; session += 1) {
      const id = sessions[session] ?? "";
      for (let after = session === from.session ? from.seq : 0; ; ) {
        const rows = read.all(id, after);
        for (const row of rows) {
          const { seq, at } = row;
          // Moves on for rows that say nothing too: a full batch of them would otherwise be read
          // again without end.
          after = seq;
          const said = saidIn(readEvent(row));
          const source = messageSource(id, seq);
          if (said)
            yield {
              place: { session, seq: after },
              entry: { kind: "message", session_id: id, seq, at, ...said, source },
            };
        }
        if (rows.length < MESSAGES_PER_PAGE) break;
      }
    }
  }

  const asked = session_id === undefined ? 0 : sessions.indexOf(session_id);
  if (asked === -1) refuse("session_not_found", "The session is not one of the chat's", { session_id });
  // The query takes what lies behind `seq`, hence one less: message 7 is reached from place 6.
  let place: Place =
    cursor === undefined ? { session: asked, seq: (seq ?? 1) - 1 } : readCursor(PlaceSchema, cursor);
  const entries: object[] = [];
  let length = 0;
  for (const message of messagesFrom(place)) {
    const isAsked = message.entry.session_id === session_id && message.entry.seq === seq;
    // Where `seq` belongs to something that is no message, the generator would begin with a later
    // one.
    if (cursor === undefined && seq !== undefined && entries.length === 0 && !isAsked)
      refuse("session_not_found", "The message does not exist", { session_id, seq });
    length += message.entry.text.length;
    // Tested with the next message already in hand, so a cursor is given only when more follows.
    // After 600,000 characters, one of 500,000 makes 1,100,000 and waits for the next page; a
    // first one of 1,500,000 is let through.
    if (
      entries.length === Math.min(limit, MESSAGES_PER_PAGE) ||
      (entries.length > 0 && length > MAX_PAGE_LENGTH)
    )
      return { entries, next_cursor: writeCursor(place) };
    entries.push(message.entry);
    place = message.place;
  }
  if (cursor === undefined && seq !== undefined && entries.length === 0)
    refuse("session_not_found", "The message does not exist", { session_id, seq });
  return { entries, next_cursor: null };
}
