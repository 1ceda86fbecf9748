import type { UserTask } from "@mivo/shared/records/user-task";
import type { RecordRow } from "../stores/records";
import type { ChatRow } from "./chat-tree";

/** Something that a coworker asked the person to do. */
export interface TodoRow {
  readonly type: "todo";
  readonly id: string;
  readonly task: UserTask;
  /** The coworker's name; empty where they are gone. */
  readonly agent: string;
  /** The name of the project, or of the folder of a chat outside projects. */
  readonly project: string;
  readonly chat: string;
  readonly chatId: string;
  /** The record's version. */
  readonly generation: number | undefined;
}

interface TodoInput {
  readonly tasks: readonly RecordRow<"user_tasks">[];
  /** The chat of a session, unless it is put away. */
  readonly chatOf: (sessionId: string) => ChatRow | undefined;
  readonly coworkerName: (id: string) => string | undefined;
  readonly projectName: (id: string) => string | undefined;
}

/** What is still to be done, the oldest first. What was asked for in a chat that is gone is nobody's wish any more. */
export const todoRows = ({ tasks, chatOf, coworkerName, projectName }: TodoInput): readonly TodoRow[] =>
  tasks
    .toSorted((a, b) => (a.value.created_at < b.value.created_at ? -1 : 1))
    .flatMap(({ id, value, record_version }) => {
      const chat = chatOf(value.session_id);
      if (!chat || chat.archived) return [];
      const { projectId, place } = chat;
      return [
        {
          type: "todo",
          id,
          task: value,
          agent: coworkerName(value.coworker_id) ?? "",
          project: (projectId === null ? place : projectName(projectId)) ?? "",
          chat: chat.title,
          chatId: chat.id,
          generation: record_version,
        },
      ];
    });
