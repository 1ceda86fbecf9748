import type { Chat } from "@mivo/shared/records/chat";
import type { Project } from "@mivo/shared/records/project";
import type { Thread } from "@mivo/shared/records/thread";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { uuid } from "../stores/sample-session";

// Short ways to write down what a person has going on, for tests and benches.

export const sessionId = (number: number) => `ses_${uuid(number)}`;

export const chat = (id: string, coworker_id: string, fields: Partial<Chat> = {}) => {
  const { session_ids = [id] } = fields;
  const value = {
    active_session_id: session_ids.at(-1),
    session_ids,
    pending_continuation: null,
    coworker_id,
    project_id: null,
    thread_id: null,
    title: `Chat ${id.slice(-2)}`,
    archived: false,
    training: null,
    started_by_message_id: null,
    trained_task_id: null,
    scheduled_for: null,
    first_message: null,
    ...(fields.project_id ? {} : { folder: "/home/mia/notes" }),
    ...fields,
  } as unknown as Chat;
  return { table: "chats" as const, id, value };
};

export const coworker = (id: string, name: string) => ({
  table: "coworkers" as const,
  id,
  value: { version: 1 as const, organization_id: null, user_id: null, name, engine: null, model: null },
});

export const project = (id: string, name: string, fields: Partial<Project> = {}) => ({
  table: "projects" as const,
  id,
  value: { name, folder: `/garden/${id}`, ...fields } as Project,
});

export const thread = (
  id: string,
  project_id: string,
  lead_coworker_id: string,
  fields: Partial<Thread> = {},
) => ({
  table: "threads" as const,
  id,
  value: {
    project_id,
    lead_coworker_id,
    group_id: `grp-${id}`,
    title: `Thread ${id}`,
    archived: false,
    last_read_at: null,
    ...fields,
  } as Thread,
});

export const status = (session_id: string, fields: Partial<SessionStatus> = {}): SessionStatus => ({
  session_id,
  state: "running",
  harness: "claude",
  mode: "auto",
  model: null,
  cwd: "/home/mia/notes",
  isolation: "none",
  group_id: `grp_${uuid(0)}`,
  parent_session_id: null,
  depth: 0,
  turns: 1,
  started_at: 0,
  last_event_at: null,
  pending_permission: null,
  ...fields,
});

export const request = (number: number, tool = "Bash") => ({
  request_id: `req_${uuid(number)}`,
  tool,
  input: '{"command":"ls"}',
  kind: null,
});
