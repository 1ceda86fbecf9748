import {
  type ChatSearchEntry,
  type ChatSearchPage,
  type chatTools,
  PERSONAL_GROUP_ID,
} from "@mivo/shared/runtime/protocol/tools/chats";
import type { ToolInput } from "@mivo/shared/runtime/protocol/tools/define";
import {
  normalizeSearchWord,
  SEARCH_WORD,
  type SearchTerms,
  searchTerms,
} from "@mivo/shared/values/search-words";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { readCursor, writeCursor } from "../cursor";
import { type EventRow, readEvent } from "../store/stored-events";
import { type ChatRow, createChatRows, createOwnerTest, messageSource } from "./chat-rows";
import { createMessageIndex, type FoundMessage } from "./message-index";
import { saidIn } from "./said";
import { snippetOf } from "./snippet";

const ENTRIES_PER_PAGE = 20;
/** After as many messages of other chats a page is sent as it is, perhaps empty, and the next one goes on. */
const MESSAGES_PER_PAGE = 2000;
const MESSAGES_AT_ONCE = 100;
const TITLES_AT_ONCE = 1000;
/** What was said a moment ago is found at once; the rest of a new installation is read beside its work. */
const CATCH_UP_MS = 15;

type SearchRequest = ToolInput<typeof chatTools.chat_search>;

export interface ChatSearch {
  start(): void;
  stop(): void;
  find(request: SearchRequest): ChatSearchPage;
}

/** Titles are looked through first, then messages, both from the newest on. */
const PlaceSchema = z.union([
  z.strictObject({ titles: z.string() }),
  z.strictObject({ messages: z.int().min(0) }),
]);
type Place = z.infer<typeof PlaceSchema>;
/** Behind every id: they begin with the same letters. */
const BEGINNING: Place = { titles: "ses_~" };

function beginsWords(text: string, terms: SearchTerms): boolean {
  const words = text.split(SEARCH_WORD).map(normalizeSearchWord);
  return [...terms].every((term) => words.some((word) => word.startsWith(term)));
}

export function createChatSearch(context: RuntimeContext): ChatSearch {
  const index = createMessageIndex(context);
  const chats = createChatRows(context);
  const event = context.database.prepare<[string, number], EventRow>(
    "SELECT seq, at, type, payload_json FROM events WHERE session_id = ? AND seq = ?",
  );

  /** Null also for a message to several that is listed already: each of them has it in their own chat. */
  function messageEntry(
    { session_id, seq }: FoundMessage,
    terms: SearchTerms,
    listed: Set<string>,
  ): Pick<ChatSearchEntry, "at" | "snippet"> | null {
    const row = event.get(session_id, seq);
    if (!row) return null;
    const found = readEvent(row);
    const said = saidIn(found);
    const part = said && snippetOf(said.text, terms);
    const key = part && found.type === "user_message" ? found.payload.key : undefined;
    if (key !== undefined && listed.has(key)) return null;
    if (key !== undefined) listed.add(key);
    return (
      part && { at: row.at, snippet: { session_id, seq, ...part, source: messageSource(session_id, seq) } }
    );
  }

  /** Reads each chat once for a page; null for one that is not looked for. */
  function createFilter(
    { project_id, coworker_id, state, app_scope }: SearchRequest,
    pending: ReadonlySet<string>,
  ) {
    const isOwn = createOwnerTest(app_scope);
    const isWanted = (chat: ChatRow) =>
      isOwn(chat) &&
      (project_id === undefined || project_id === (chat.project_id ?? PERSONAL_GROUP_ID)) &&
      (coworker_id === undefined || coworker_id === chat.coworker_id);
    const read = (id: string) => {
      const chat = chats.get(id);
      if (!chat || !isWanted(chat)) return null;
      const ownState = chats.stateOf(chat);
      if (state !== undefined && state !== ownState) return null;
      const { title } = chat;
      const about = { title, project_id: chat.project_id, coworker_id: chat.coworker_id, state: ownState };
      return {
        chat,
        entry: { kind: "chat", chat_id: id, ...about, coverage_complete: !pending.has(id) },
      } as const;
    };
    const known = new Map<string, ReturnType<typeof read>>();
    return (id: string) => {
      const found = known.get(id);
      if (found !== undefined) return found;
      const chat = read(id);
      known.set(id, chat);
      return chat;
    };
  }

  function find(request: SearchRequest): ChatSearchPage {
    const terms = searchTerms(request.query);
    index.catchUp(CATCH_UP_MS);
    const pending = index.pendingChats();
    const wanted = createFilter(request, pending);
    const entries: ChatSearchEntry[] = [];

    function readTitles(from: string): Place | null {
      for (let before = from; ; ) {
        const rows = chats.titlesBefore(before, TITLES_AT_ONCE);
        for (const { id, title } of rows) {
          before = id;
          const found = beginsWords(title, terms) ? wanted(id) : null;
          if (!found) continue;
          entries.push({
            ...found.entry,
            at: chats.lastAt(found.chat),
            source: `#/chat/${id}`,
            snippet: null,
          });
          if (entries.length === ENTRIES_PER_PAGE) return { titles: before };
        }
        if (rows.length < TITLES_AT_ONCE) return readMessages(Number.MAX_SAFE_INTEGER);
      }
    }

    function readMessages(from: number): Place | null {
      let before = from;
      const listed = new Set<string>();
      for (let count = 0; count < MESSAGES_PER_PAGE; count += MESSAGES_AT_ONCE) {
        const messages = index.find(terms, before, MESSAGES_AT_ONCE);
        for (const message of messages) {
          before = message.place;
          const found = wanted(message.chat_id);
          const own = found && messageEntry(message, terms, listed);
          if (!own) continue;
          entries.push({ ...found.entry, ...own, source: own.snippet?.source ?? null });
          if (entries.length === ENTRIES_PER_PAGE) return { messages: before };
        }
        if (messages.length < MESSAGES_AT_ONCE) return null;
      }
      return { messages: before };
    }

    const place = request.cursor === undefined ? BEGINNING : readCursor(PlaceSchema, request.cursor);
    const next =
      terms.size === 0 ? null : "titles" in place ? readTitles(place.titles) : readMessages(place.messages);
    return {
      entries,
      coverage: {
        scanned_chats: index.chatCount() - pending.size,
        pending_index_chats: pending.size,
        partial_history_chats: 0,
      },
      next_cursor: next && writeCursor(next),
    };
  }

  return { start: index.start, stop: index.stop, find };
}
