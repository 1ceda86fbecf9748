import { rmSync } from "node:fs";
import { join } from "node:path";
import { normalizeSearchWord, SEARCH_WORD } from "@mivo/shared/values/search-words";
import Database from "better-sqlite3";
import type { RuntimeContext } from "../context";
import { type EventRow, readEvent } from "../store/stored-events";
import { saidIn } from "./said";

// Which words stand in which messages, in a file of its own beside the store: it holds no text, can always be made
// anew, and is never waited for. What is new is read in short steps between the daemon's other work.

export const INDEX_FILE = "search.db";
/** Counted up when the tables or the way words are read change: the index is then made anew. */
const FORMAT = 3;
const MESSAGES_AT_ONCE = 50;
const STEP_MS = 8;
const PAUSE_MS = 20;
/** Whoever started the daemon asks for other things first. */
const FIRST_PAUSE_MS = 1000;
/** As much of the index is written anew in one step. */
const PAGES_AT_ONCE = 64;
/** Places for messages of one millisecond. */
const PLACES = 1024;

export interface FoundMessage {
  /** Grows with the time of the message. */
  readonly place: number;
  readonly chat_id: string;
  readonly session_id: string;
  readonly seq: number;
}

interface MessageIndex {
  start(): void;
  stop(): void;
  /** The messages in which a word begins with each of the terms, the newest first. */
  find(terms: Iterable<string>, before: number, limit: number): readonly FoundMessage[];
  /** Reads what is new, no longer than the given time. */
  catchUp(milliseconds: number): void;
  chatCount(): number;
  /** The chats of which not all messages have been read. */
  pendingChats(): ReadonlySet<string>;
}

const SCHEMA = `
CREATE TABLE origin (store_id TEXT NOT NULL) STRICT;
CREATE TABLE sessions (
  id TEXT PRIMARY KEY, chat_id TEXT NOT NULL, through_seq INTEGER NOT NULL DEFAULT 0, through_at INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX sessions_chat ON sessions (chat_id);
CREATE TABLE messages (place INTEGER PRIMARY KEY, session_id TEXT NOT NULL, seq INTEGER NOT NULL) STRICT;
CREATE INDEX messages_session ON messages (session_id);
CREATE VIRTUAL TABLE words USING fts5(
  text, content='', contentless_delete=1, detail=none, prefix='1 2 3', tokenize='ascii'
);`;

/** The words as the index keeps them, and as a search names them. */
const indexedWords = (text: string): string =>
  text
    .split(SEARCH_WORD)
    .flatMap((word, index) => (index % 2 === 1 ? [normalizeSearchWord(word)] : []))
    .join(" ");

/** Between quotes nothing is an operator. */
const matchExpression = (terms: Iterable<string>): string =>
  Array.from(terms, (term) => `"${term.replaceAll('"', '""')}"*`).join(" ");

function openIndex(directory: string, storeId: string): Database.Database {
  const file = join(directory, INDEX_FILE);
  const open = () => {
    const index = new Database(file);
    index.pragma("journal_mode = WAL");
    index.pragma("synchronous = NORMAL");
    index.pragma("secure_delete = on");
    return index;
  };
  try {
    const index = open();
    const isCurrent =
      index.pragma("user_version", { simple: true }) === FORMAT &&
      index.prepare("SELECT store_id FROM origin").pluck().get() === storeId;
    if (isCurrent) return index;
    index.close();
  } catch {
    // A damaged one is made anew, like one of another store.
  }
  for (const end of ["", "-wal", "-shm"]) rmSync(file + end, { force: true });
  const index = open();
  index.transaction(() => {
    index.exec(SCHEMA);
    index.prepare("INSERT INTO origin VALUES (?)").run(storeId);
    index.pragma(`user_version = ${FORMAT}`);
  })();
  return index;
}

type Context = Pick<RuntimeContext, "database" | "directory" | "notices" | "log">;

export function createMessageIndex({ database, directory, notices, log }: Context): MessageIndex {
  const chatSessions = (where: string) =>
    `SELECT app_records.id AS chat, session.value AS session FROM app_records, json_each(value_json, '$.session_ids') AS session
     WHERE collection = 'chats' AND session.type = 'text' ${where}`;
  const store = {
    id: database.prepare("SELECT store_id FROM runtime_meta").pluck(),
    sessions: database.prepare<[], ChatSession>(chatSessions("")),
    sessionsOf: database.prepare<[string], ChatSession>(chatSessions("AND app_records.id = ?")),
    said: database.prepare<[string, number], EventRow>(
      `SELECT seq, at, type, payload_json FROM events
       WHERE session_id = ? AND seq > ? AND type IN ('text', 'user_message') ORDER BY seq LIMIT ${MESSAGES_AT_ONCE}`,
    ),
    at: database
      .prepare<[string, number], number>("SELECT at FROM events WHERE session_id = ? AND seq = ?")
      .pluck(),
  };

  let opened: ReturnType<typeof prepareIndex> | undefined;
  /** Opened when it is first needed, which is after the daemon's start. */
  const index = () => {
    opened ??= prepareIndex(openIndex(directory, String(store.id.get())));
    return opened;
  };
  /** The sessions that may hold something new. */
  const waiting = new Map<string, string>();
  let timer: NodeJS.Timeout | undefined;
  let purging: NodeJS.Timeout | undefined;
  let isStopped = false;
  let isCompared = false;
  let stopListening = () => {};

  function lookInto(rows: readonly ChatSession[]): void {
    index().know(rows);
    for (const { session, chat } of rows) waiting.set(session, chat);
  }

  /** Without an index nothing is found, but all else goes on. */
  function runLater(step: () => void, pause: number): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      try {
        step();
        schedule(PAUSE_MS);
      } catch (error) {
        log("warn", "Chats could not be prepared for searching", { error: String(error) });
      }
    }, pause);
  }

  function schedule(pause: number): void {
    if (waiting.size === 0 || isStopped) return;
    runLater(() => catchUp(STEP_MS), pause);
  }

  function catchUp(milliseconds: number): void {
    const end = performance.now() + milliseconds;
    if (!isCompared) compareWithStore();
    for (const session of waiting.keys()) {
      try {
        while (readMore(session)) if (performance.now() > end) return;
      } catch (error) {
        log("warn", "A chat could not be prepared for searching", { session, error: String(error) });
      }
      waiting.delete(session);
      if (performance.now() > end) return;
    }
  }

  /** Whether there may be more. */
  function readMore(session: string): boolean {
    const { through_seq, through_at } = index().through(session);
    // The store has lost its end since, and something else was said there.
    const isOther = through_seq > 0 && store.at.get(session, through_seq) !== through_at;
    if (isOther) index().empty(session);
    const rows = store.said.all(session, isOther ? 0 : through_seq);
    const last = rows.at(-1);
    if (!last) return false;
    const messages = rows.flatMap((row) => {
      const said = saidIn(readEvent(row));
      return said ? [{ seq: row.seq, at: row.at, words: indexedWords(said.text) }] : [];
    });
    index().add(session, messages, last);
    return rows.length === MESSAGES_AT_ONCE;
  }

  /** Brings the chats in line with the store's, which may have changed while nobody listened. */
  function compareWithStore(): void {
    const rows = store.sessions.all();
    const chats = new Set(rows.map(({ chat }) => chat));
    for (const chat of index().chats()) if (!chats.has(chat)) forget(chat);
    lookInto(rows);
    isCompared = true;
  }

  function forget(chat: string): void {
    for (const [session, own] of waiting) if (own === chat) waiting.delete(session);
    index().forget(chat);
    purge(true);
  }

  /** Words that cannot be found any more still stand in the file, until all of it is written anew. */
  function purge(isFirst = false): void {
    clearTimeout(purging);
    purging = setTimeout(() => {
      if (!isStopped && index().purge(isFirst)) purge();
    }, PAUSE_MS);
  }

  return {
    start() {
      stopListening = notices.subscribe((notice) => {
        if (
          notice.type === "event" &&
          (notice.event.type === "text" || notice.event.type === "user_message")
        ) {
          const chat = index().chatOf(notice.session_id);
          if (chat !== undefined) waiting.set(notice.session_id, chat);
        } else if (notice.type === "record" && notice.collection === "chats") {
          if (notice.version === 0) forget(notice.id);
          else lookInto(store.sessionsOf.all(notice.id).filter(({ session }) => !index().chatOf(session)));
        } else return;
        schedule(0);
      });
      runLater(() => catchUp(STEP_MS), FIRST_PAUSE_MS);
    },
    stop() {
      isStopped = true;
      clearTimeout(timer);
      clearTimeout(purging);
      stopListening();
      opened?.close();
    },
    find: (terms, before, limit) => index().find(matchExpression(terms), before, limit),
    catchUp,
    chatCount: () => index().chats().length,
    pendingChats: () => new Set(waiting.values()),
  };
}

interface ChatSession {
  readonly chat: string;
  readonly session: string;
}

interface Through {
  readonly through_seq: number;
  readonly through_at: number;
}

interface IndexedMessage {
  readonly seq: number;
  readonly at: number;
  readonly words: string;
}

function prepareIndex(index: Database.Database) {
  const sql = {
    know: index.prepare("INSERT INTO sessions (id, chat_id) VALUES (@session, @chat) ON CONFLICT DO NOTHING"),
    chatOf: index.prepare<[string], string>("SELECT chat_id FROM sessions WHERE id = ?").pluck(),
    through: index.prepare<[string], Through>("SELECT through_seq, through_at FROM sessions WHERE id = ?"),
    setThrough: index.prepare("UPDATE sessions SET through_seq = ?, through_at = ? WHERE id = ?"),
    chats: index.prepare<[], string>("SELECT DISTINCT chat_id FROM sessions").pluck(),
    lastPlace: index
      .prepare<[number, number], number | null>(
        "SELECT max(place) FROM messages WHERE place >= ? AND place < ?",
      )
      .pluck(),
    insertMessage: index.prepare("INSERT INTO messages VALUES (?, ?, ?)"),
    insertWords: index.prepare("INSERT INTO words (rowid, text) VALUES (CAST(? AS INTEGER), ?)"),
    removeWords: index.prepare(
      "DELETE FROM words WHERE rowid IN (SELECT place FROM messages WHERE session_id = ?)",
    ),
    removeMessages: index.prepare("DELETE FROM messages WHERE session_id = ?"),
    sessionsOf: index.prepare<[string], string>("SELECT id FROM sessions WHERE chat_id = ?").pluck(),
    removeSessions: index.prepare("DELETE FROM sessions WHERE chat_id = ?"),
    merge: index.prepare("INSERT INTO words (words, rank) VALUES ('merge', CAST(? AS INTEGER))"),
    changes: index.prepare<[], number>("SELECT total_changes()").pluck(),
    find: index.prepare<[string, number, number], FoundMessage>(
      `SELECT place, chat_id, session_id, seq FROM words JOIN messages ON place = words.rowid
         JOIN sessions ON sessions.id = session_id
       WHERE words MATCH ? AND words.rowid < CAST(? AS INTEGER) ORDER BY words.rowid DESC LIMIT ?`,
    ),
  };

  function freePlace(at: number): number {
    for (let first = at * PLACES; ; first += PLACES) {
      const last = sql.lastPlace.get(first, first + PLACES) ?? first - 1;
      if (last < first + PLACES - 1) return last + 1;
    }
  }

  function empty(session: string): void {
    for (const statement of [sql.removeWords, sql.removeMessages]) statement.run(session);
    sql.setThrough.run(0, 0, session);
  }

  return {
    know: index.transaction((rows: readonly ChatSession[]) => {
      for (const row of rows) sql.know.run(row);
    }),
    chatOf: (session: string) => sql.chatOf.get(session),
    /** As far as a session has been read. */
    through: (session: string) => sql.through.get(session) ?? { through_seq: 0, through_at: 0 },
    empty: index.transaction(empty),
    chats: () => sql.chats.all(),
    add: index.transaction((session: string, messages: readonly IndexedMessage[], last: EventRow) => {
      for (const { seq, at, words } of messages) {
        const place = freePlace(at);
        sql.insertMessage.run(place, session, seq);
        sql.insertWords.run(place, words);
      }
      sql.setThrough.run(last.seq, last.at, session);
    }),
    forget: index.transaction((chat: string) => {
      for (const session of sql.sessionsOf.all(chat)) empty(session);
      sql.removeSessions.run(chat);
    }),
    /** Writes a part of the index anew, without the words that are gone; whether there may be more to do. */
    purge(isFirst: boolean): boolean {
      const before = sql.changes.get() ?? 0;
      sql.merge.run(isFirst ? -PAGES_AT_ONCE : PAGES_AT_ONCE);
      // A step that finds nothing to do changes one row.
      const isOver = (sql.changes.get() ?? 0) - before < 2;
      if (isOver) index.pragma("wal_checkpoint(TRUNCATE)");
      return !isOver;
    },
    find: (match: string, before: number, limit: number) => sql.find.all(match, before, limit),
    close: () => void index.close(),
  };
}
