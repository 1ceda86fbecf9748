import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { SessionIdSchema } from "../ids";
import { defineTools, type ToolOutput } from "./define";
import { AppScopeSchema } from "./scope";

const CountSchema = z.int().min(0);
const cursor = () => z.string().max(2048);

/** A part of a message, with its place in the whole by bytes. */
export const ChatSearchSnippetSchema = z.object({
  session_id: SessionIdSchema,
  seq: z.int().min(1),
  text: z.string(),
  byte_offset: CountSchema,
  total_bytes: CountSchema,
  next_offset: CountSchema.nullable(),
  /** The link to the message. */
  source: z.string(),
});
export type ChatSearchSnippet = Readonly<z.infer<typeof ChatSearchSnippetSchema>>;

export const ChatSearchEntrySchema = z.object({
  kind: z.literal("chat"),
  chat_id: SessionIdSchema,
  title: z.string(),
  /** Null for a personal chat. */
  project_id: z.string().nullable(),
  coworker_id: z.string(),
  at: CountSchema,
  state: z.string().nullable(),
  /** Whether all that was said in the chat has been looked through. */
  coverage_complete: z.boolean(),
  source: z.string().nullable(),
  /** Null where the title was found. */
  snippet: ChatSearchSnippetSchema.nullable(),
});
export type ChatSearchEntry = Readonly<z.infer<typeof ChatSearchEntrySchema>>;

export const ChatSearchOutputSchema = z.object({
  entries: z.array(ChatSearchEntrySchema),
  coverage: z.object({
    scanned_chats: CountSchema,
    pending_index_chats: CountSchema,
    partial_history_chats: CountSchema,
  }),
  /** Null after the last page; a page before it may be empty. */
  next_cursor: cursor().nullable(),
});

/** What searches and filters call the chats outside projects. */
export const PERSONAL_GROUP_ID = "#personal";

export const chatTools = defineTools({
  /** What was said in a chat, a page at a time, or from one message on. */
  chat_read: {
    input: () =>
      z.object({
        chat_id: IdSchema,
        session_id: SessionIdSchema.optional(),
        seq: z.int().min(1).optional(),
        cursor: cursor().optional(),
        limit: z.int().min(1).optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () => z.object({ entries: z.array(z.unknown()), next_cursor: cursor().nullable() }),
    accountScope: "always",
    refusalsThatAnswer: ["session_not_found"],
  },
  /** Finds words in the titles of chats and in what was said in them, the newest first. */
  chat_search: {
    input: () =>
      z.object({
        query: z.string(),
        result_mode: z.literal("messages"),
        project_id: z.string().min(1).optional(),
        coworker_id: z.string().min(1).optional(),
        /** What the chat's work came to, or "archived". */
        state: z.string().min(1).optional(),
        cursor: cursor().optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () => ChatSearchOutputSchema,
    accountScope: "always",
  },
});

export type ChatPage = ToolOutput<typeof chatTools.chat_read>;
export type ChatSearchPage = ToolOutput<typeof chatTools.chat_search>;
