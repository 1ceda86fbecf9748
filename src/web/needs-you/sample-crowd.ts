import { markTableLoaded } from "../stores/loaded";
import { putCachedRecords, RECORD_STORES } from "../stores/records";
import { applySessionStatuses, setSessionList } from "../stores/sessions";
import { chat, coworker, project, request, sessionId, status, thread } from "./sample-board";

const CHATS = 3000;
const PROJECTS = 200;
const AT_WORK = 30;

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);
const projectId = (index: number) => `project-${index % PROJECTS}`;
const isPersonal = (index: number) => index % 3 === 0;

/** Fills the page's stores with the chats of somebody who has 3,000 of them in 200 projects, and 30 coworkers at work. */
export function putManyChats(): void {
  const records = [
    ...numbers(10).map((index) => coworker(`coworker-${index}`, `Coworker ${index}`)),
    ...numbers(PROJECTS).map((index) => project(projectId(index), `Project ${index}`)),
  ];
  putCachedRecords(records);
  const places = numbers(CHATS).map((index) => ({
    index,
    id: sessionId(index + 1),
    lead: `coworker-${index % 10}`,
  }));
  const inProjects = places.filter(({ index }) => !isPersonal(index));
  RECORD_STORES.threads.set(
    inProjects.map(({ index, lead }) => thread(`thread-${index}`, projectId(index), lead)),
  );
  RECORD_STORES.chats.set(
    places.map(({ index, id, lead }) =>
      chat(
        id,
        lead,
        isPersonal(index)
          ? { last_read_at: 1 }
          : { project_id: projectId(index), thread_id: `thread-${index}` },
      ),
    ),
  );
  for (const table of Object.keys(RECORD_STORES)) markTableLoaded(table as keyof typeof RECORD_STORES);
  const statuses = places.map(({ index, id }) =>
    status(id, {
      state: index < AT_WORK ? "running" : "done",
      group_id: `grp-thread-${index}`,
      last_event_at: 1,
      ...(index < 5 && { pending_permission: request(index) }),
    }),
  );
  setSessionList(
    statuses.map(({ session_id, group_id, parent_session_id, harness, state, mode, model, cwd }) => ({
      session_id,
      group_id,
      parent_session_id,
      harness,
      state,
      mode,
      model,
      cwd,
      kind: "chat" as never,
      created_at: 0,
      ended_at: null,
    })),
  );
  applySessionStatuses(statuses);
}
