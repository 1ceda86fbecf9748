import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import {
  isRestartMessage,
  type SessionStatusState,
  sessionStatusState,
  waitsForPerson,
} from "@mivo/shared/runtime/session-work";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";

export interface ChatRow {
  readonly id: string;
  readonly title: string;
  readonly project_id: string | null;
  readonly coworker_id: string;
  readonly archived: 0 | 1;
  readonly organization_id: string | null;
  readonly user_id: string | null;
  readonly active_session_id: string;
}

interface SessionWork {
  readonly state: SessionState;
  readonly created_at: number;
  readonly last_event_at: number | null;
}

const ScopeSchema = z.tuple([z.string(), z.string(), z.string()]);

/** Tells whether a chat belongs to the account for which the Runtime is asked. */
export function createOwnerTest(scope: string | undefined): (chat: ChatRow) => boolean {
  const [organization = null, user = null] = ScopeSchema.safeParse(parseJson(scope ?? "")).data ?? [];
  return ({ organization_id, user_id }) => organization_id === organization && user_id === user;
}

/** The link to a message. */
export const messageSource = (session: string, seq: number): string => `#/chat/${session}/at/${seq}`;

/** What searching needs to know of a chat, without reading its whole record. */
export function createChatRows({ database, sessions }: Pick<RuntimeContext, "database" | "sessions">) {
  const text = (name: string) => `CAST(value_json ->> '$.${name}' AS TEXT) AS ${name}`;
  const fields = ["title", "project_id", "coworker_id", "organization_id", "user_id", "active_session_id"];
  // One that cannot be read is left out.
  const chats = `FROM app_records WHERE collection = 'chats' AND value_json ->> '$.title' IS NOT NULL
    AND value_json ->> '$.coworker_id' IS NOT NULL AND id`;
  const sql = {
    chat: database.prepare<[string], ChatRow>(
      `SELECT id, ${fields.map(text).join(", ")}, value_json ->> '$.archived' AS archived ${chats} = ?`,
    ),
    titles: database.prepare<[string, number], Pick<ChatRow, "id" | "title">>(
      `SELECT id, ${text("title")} ${chats} < ? ORDER BY id DESC LIMIT ?`,
    ),
    work: database.prepare<[string], SessionWork>(
      "SELECT state, created_at, last_event_at FROM sessions WHERE id = ?",
    ),
    lastError: database
      .prepare<[string], string>(
        `SELECT payload_json ->> '$.message' FROM events
         WHERE session_id = ? AND type = 'error' ORDER BY seq DESC LIMIT 1`,
      )
      .pluck(),
  };
  return {
    get: (id: string) => sql.chat.get(id),
    /** The newest first. */
    titlesBefore: (id: string, limit: number) => sql.titles.all(id, limit),
    lastAt({ active_session_id }: ChatRow): number {
      const work = sql.work.get(active_session_id);
      return work?.last_event_at ?? work?.created_at ?? 0;
    },
    stateOf({ archived, active_session_id: id }: ChatRow): SessionStatusState | "archived" | null {
      const state = sql.work.get(id)?.state;
      if (archived || state === undefined) return archived ? "archived" : null;
      const status = state === "running" || state === "done" ? sessions.status(id) : null;
      return sessionStatusState(
        state,
        waitsForPerson(status),
        state === "failed" && isRestartMessage(sql.lastError.get(id)),
        status?.unfinished,
      );
    },
  };
}
