import { bench, describe } from "vitest";
import "../../../i18n/testing";
import { putCachedRecords, RECORD_STORES } from "../../../stores/records";
import { call, eventsOf, result } from "../../../stores/sample-session";
import { appendSessionEvents } from "../../../stores/session-events";
import { applySessionStatuses, setSessionList } from "../../../stores/sessions";
import { createNeedsYouBoard } from "./board";
import { chat, coworker, project, request, sessionId, status, thread } from "./sample-board";

// What an event of one coworker at work costs a person who has 3,000 chats in 200 projects, with 30 coworkers at work.

const CHATS = 3000;
const PROJECTS = 200;
const AT_WORK = 30;

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);
const projectId = (index: number) => `project-${index % PROJECTS}`;
const isPersonal = (index: number) => index % 3 === 0;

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
const statuses = places.map(({ index, id }) =>
  status(id, {
    ...{ state: index < AT_WORK ? "running" : "done", group_id: `grp-thread-${index}`, last_event_at: 1 },
    ...(index < 5 && { pending_permission: request(index) }),
  }),
);
setSessionList(
  statuses.map(({ session_id, group_id, parent_session_id, harness, state, mode, model, cwd }) => ({
    ...{ session_id, group_id, parent_session_id, harness, state, mode, model, cwd },
    ...{ kind: "chat" as never, created_at: 0, ended_at: null },
  })),
);
applySessionStatuses(statuses);

const board = createNeedsYouBoard();
board.subscribe(() => {});
board.getSnapshot();

describe("with 3,000 chats in 200 projects", () => {
  let seq = 0;
  for (const [name, index] of [
    ["a chat outside projects", 9],
    ["a thread", 10],
    ["a chat that waits for the person", 3],
  ] as const) {
    const id = sessionId(index + 1);
    bench(`an event of ${name}`, () => {
      seq += 1;
      appendSessionEvents(id, eventsOf([seq % 2 ? call(`call-${seq}`) : result(`call-${seq - 1}`)], seq));
    });
  }

  bench("a coworker begins to work, or is done", () => {
    seq += 1;
    applySessionStatuses([
      status(sessionId(100), { state: seq % 2 ? "running" : "done", last_event_at: seq }),
    ]);
  });

  bench("the board from nothing", () => {
    createNeedsYouBoard().getSnapshot();
  });
});
