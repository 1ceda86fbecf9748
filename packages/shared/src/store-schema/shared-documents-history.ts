/*
 * Rewrites stored user messages and chat titles that still carry the plain list of documents. Both
 * steps look for rows holding the list's marker line, join them to the user message event with its
 * attachments, and let the shared matcher decide whether a list is really there. Neither step
 * reads what the other writes. Each checks all its rows against a schema before its first write,
 * so one malformed row throws before that step has changed anything.
 */
import { z } from "zod";
import { cutSessionTitle } from "../runtime/protocol/ids";
import { messageBody } from "../runtime/protocol/message-markers";
import { matchPlainSharedDocuments, SHARED_DOCUMENTS_LINE } from "../runtime/protocol/shared-documents";
import type { MigrationDatabase } from "./core";

/**
 * Only the fields used below are required. An attachment may lack a name, but a payload without an
 * attachments array fails, which is why both queries filter on that array.
 */
const UserMessageSchema = z.object({
  text: z.string(),
  source: z.string(),
  sender_session_id: z.string().optional(),
  attachments: z.array(z.object({ name: z.string().optional() })),
});

/**
 * The column holds JSON as text, so it is parsed first and then checked. Text that is not JSON
 * throws.
 */
const PayloadSchema = z
  .string()
  .transform((text): unknown => JSON.parse(text))
  .pipe(UserMessageSchema);

const ShownMessageSchema = z.object({ id: z.int(), text: z.string(), payload_json: PayloadSchema });

/**
 * Only the thread may be null. The query's conditions already rule out rows where the title, first
 * message, coworker or attachment name is missing.
 */
const TitledChatSchema = z.object({
  id: z.string(),
  title: z.string(),
  first_message: z.string(),
  thread_id: z.string().nullable(),
  coworker_id: z.string(),
  attachment_name: z.string(),
  payload_json: PayloadSchema,
});

/**
 * Earlier versions named a message's documents in a plain list at its end. The attachments stand in the events, so
 * the list goes from the history that chats show and from the titles that were cut from such a message.
 */
export function migrateSharedDocumentsHistory(database: MigrationDatabase): void {
  removeListsFromHistory(database);
  renewTitles(database);
}

function removeListsFromHistory(database: MigrationDatabase): void {
  // A shown message and its event share session and sequence number. Finding the marker line is
  // only a first filter, since a person may have typed the same words.
  const rows = database
    .prepare(
      `SELECT message.id, message.text, event.payload_json
       FROM app_history_messages AS message
       JOIN events AS event ON event.session_id = message.session_id AND event.seq = message.seq
       WHERE message.role = 'user' AND instr(message.text, ?) > 0
         AND event.type = 'user_message' AND json_type(event.payload_json, '$.attachments') = 'array'`,
    )
    .all(SHARED_DOCUMENTS_LINE);
  const remove = database.prepare("DELETE FROM app_history_messages WHERE id = ?");
  const replace = database.prepare("UPDATE app_history_messages SET text = ? WHERE id = ?");
  for (const { id, text, payload_json: payload } of z.array(ShownMessageSchema).parse(rows)) {
    const documents = matchPlainSharedDocuments(text, payload.attachments);
    // Null means the text does not end in a list that fits these attachments, so the message stays
    // as it is.
    if (documents === null) continue;
    // A message that held nothing but the list would be left blank, so its row goes. Otherwise the
    // remaining text is stored untrimmed.
    if (documents.text.trim() === "") remove.run(id);
    else replace.run(documents.text, id);
  }
}

function renewTitles(database: MigrationDatabase): void {
  // Pairs a chat with the earliest user message of its first session, the one its title may have
  // been cut from. Chats with any value under generated_title or title_renamed, even false, are
  // left out, because their title has another origin.
  const rows = database
    .prepare(
      `SELECT chat.id, event.payload_json,
         json_extract(chat.value_json, '$.title') AS title,
         json_extract(chat.value_json, '$.first_message') AS first_message,
         json_extract(chat.value_json, '$.thread_id') AS thread_id,
         json_extract(chat.value_json, '$.coworker_id') AS coworker_id,
         json_extract(event.payload_json, '$.attachments[0].name') AS attachment_name
       FROM app_records AS chat
       JOIN events AS event ON event.session_id = json_extract(chat.value_json, '$.session_ids[0]')
         AND event.seq = (
           SELECT min(seq) FROM events WHERE session_id = event.session_id AND type = 'user_message'
         )
       WHERE chat.collection = 'chats'
         AND instr(json_extract(chat.value_json, '$.first_message'), ?) > 0
         AND json_type(chat.value_json, '$.title') = 'text'
         AND json_type(chat.value_json, '$.coworker_id') = 'text'
         AND json_extract(chat.value_json, '$.generated_title') IS NULL
         AND json_extract(chat.value_json, '$.title_renamed') IS NULL
         AND json_type(event.payload_json, '$.attachments') = 'array'
         AND json_type(event.payload_json, '$.attachments[0].name') = 'text'`,
    )
    .all(SHARED_DOCUMENTS_LINE);
  const renameChat = database.prepare(
    `UPDATE app_records SET value_json = json_set(value_json, '$.title', ?), version = version + 1
     WHERE collection = 'chats' AND id = ?`,
  );
  // The thread follows only while it still bears the chat's old title and is led by the same
  // coworker; a thread with a title of its own keeps it.
  const renameThread = database.prepare(
    `UPDATE app_records SET value_json = json_set(value_json, '$.title', $title), version = version + 1
     WHERE collection = 'threads' AND id = $thread
       AND json_extract(value_json, '$.title') = $oldTitle
       AND json_extract(value_json, '$.lead_coworker_id') = $coworker`,
  );
  for (const chat of z.array(TitledChatSchema).parse(rows)) {
    const title = titleWithoutList(chat);
    // An unchanged title is skipped so that the record's version does not rise without a change.
    if (title === null || title === "" || title === chat.title) continue;
    renameChat.run(title, chat.id);
    // A chat without a thread passes null here, and comparing an id with NULL matches no row.
    renameThread.run({ title, thread: chat.thread_id, oldTitle: chat.title, coworker: chat.coworker_id });
  }
}

/** Null when the title was not cut from the person's first message, or that message has no list. */
function titleWithoutList(chat: z.infer<typeof TitledChatSchema>): string | null {
  const { payload_json: payload, first_message: firstMessage } = chat;
  if (payload.sender_session_id !== undefined || payload.source === "notification") return null;
  // Both comparisons must hold to prove the origin: the event's body is the chat's first message,
  // and cutting that message gives exactly the present title.
  if (messageBody(payload.text) !== firstMessage || cutSessionTitle(firstMessage) !== chat.title) return null;
  const documents = matchPlainSharedDocuments(firstMessage, payload.attachments);
  if (documents === null) return null;
  // When the message was only a list, the first attachment's name becomes the title.
  return cutSessionTitle(documents.text === "" ? chat.attachment_name : documents.text);
}
