import { bench, describe } from "vitest";
import "../../i18n/testing";
import { needsYouBoard } from "../../needs-you/board";
import { sessionId, status } from "../../needs-you/sample-board";
import { putManyChats } from "../../needs-you/sample-crowd";
import { applySessionStatuses } from "../../stores/sessions";
import { createSidebarDestinations } from "./destinations";

putManyChats();
const sidebarDestinations = createSidebarDestinations();
sidebarDestinations(needsYouBoard.getSnapshot());

describe("the sidebar with 3,000 chats in 200 projects", () => {
  let seq = 1;
  bench("a coworker begins to work, or is done", () => {
    seq += 1;
    const state = seq % 2 ? "running" : "done";
    applySessionStatuses([status(sessionId(100), { state, group_id: "grp-thread-99", last_event_at: seq })]);
    sidebarDestinations(needsYouBoard.getSnapshot());
  });

  const board = needsYouBoard.getSnapshot();
  bench("from nothing", () => {
    createSidebarDestinations()(board);
  });
});
