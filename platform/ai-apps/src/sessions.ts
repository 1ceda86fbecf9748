import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { SessionUpdate } from "@agentclientprotocol/sdk";

/** What a session is set to. */
export interface SessionSettings {
  readonly cwd: string;
  readonly mode: string;
  readonly model: string;
  readonly effort?: string;
  readonly isFast?: boolean;
}

/** A line of a session's file: its settings from there on, or something that happened in it. */
type SessionLine = { readonly settings: SessionSettings } | { readonly update: SessionUpdate };

interface StoredSession {
  readonly id: string;
  readonly settings: SessionSettings;
  readonly updates: readonly SessionUpdate[];
}

const SESSION_ID = /^[\da-f-]{36}$/;

/** Sessions as files of JSON lines, so that another run of the app can load them again. */
export function createSessionStore(folder: string) {
  const fileOf = (id: string) => join(folder, `${id}.jsonl`);
  const write = (id: string, line: SessionLine) => appendFileSync(fileOf(id), `${JSON.stringify(line)}\n`);

  const read = (id: string): StoredSession | null => {
    if (!SESSION_ID.test(id) || !existsSync(fileOf(id))) return null;
    let settings: SessionSettings | null = null;
    const updates: SessionUpdate[] = [];
    for (const text of readFileSync(fileOf(id), "utf8").split("\n")) {
      if (text === "") continue;
      const line = JSON.parse(text) as SessionLine;
      if ("settings" in line) settings = line.settings;
      else updates.push(line.update);
    }
    return settings && { id, settings, updates };
  };

  return {
    create(settings: SessionSettings): string {
      const id = randomUUID();
      mkdirSync(folder, { recursive: true });
      write(id, { settings });
      return id;
    },
    read,
    /** What was written to the session, also what stood before a person's words. */
    told: (id: string): string =>
      (read(id)?.updates ?? [])
        .flatMap((update) =>
          update.sessionUpdate === "user_message_chunk" && update.content.type === "text"
            ? update.content.text
            : [],
        )
        .join("\n"),
    list: () =>
      existsSync(folder)
        ? readdirSync(folder).flatMap((name) => read(name.replace(/\.jsonl$/, "")) ?? [])
        : [],
    remove: (id: string) => {
      if (SESSION_ID.test(id)) rmSync(fileOf(id), { force: true });
    },
    set: (id: string, settings: SessionSettings) => write(id, { settings }),
    add: (id: string, update: SessionUpdate) => write(id, { update }),
  };
}
