import { expect, it } from "vitest";
import { buildThreadRules } from "./assemble";

const chat = (coworker_id: string, active_session_id: string, archived = false) => ({
  id: active_session_id,
  value: { project_id: "oil", coworker_id, active_session_id, archived },
});
const task = (coworker_id: string, skill: string) => ({ value: { coworker_id, skill } });
const person = { locale: "nb-NO", canChangeMode: false, viewsAvailable: false } as const;
const thread = {
  project: { id: "oil", value: { folder: "/oil" } },
  groupId: "grp_1",
  coworkerId: "ada",
  person,
  chats: [chat("ada", "ses_1"), chat("bo", "ses_2"), chat("bo", "ses_3"), chat("cy", "ses_4", true)],
  coworkers: ["ada", "bo", "cy"].map((id) => ({ id, value: { name: id.toUpperCase() } })),
  tasks: [task("ada", "report"), task("bo", "plot"), task("ada", "report"), task("ada", "mail")],
};

it("tells a coworker of its teammates' open chats, its own tasks and the person's words for things", () => {
  const text = buildThreadRules(thread);
  expect(text).toContain(
    '\n- BO: open chat. Post to "ses_2", "ses_3".\n- CY: no open chat. Post to "group:grp_1" with "CY" as',
  );
  expect(text).toContain("When this chat started they were: report, mail.\n");
  expect(text).toContain("“Spør ved behov” is available in this chat.");
  expect(text).not.toContain("Handle uten å spørre");
  expect(text).not.toContain("<html");

  // Whoever leads a new thread can bring the others in.
  const first = buildThreadRules({ ...thread, groupId: null, chats: [] });
  expect(first).toContain('\n- BO: no open chat. Post to "group:<your group>" with "BO" as');

  const alone = buildThreadRules({ ...thread, coworkers: thread.coworkers.slice(0, 1), tasks: [] });
  expect(alone).toContain("\n\nYou have no teammates in this project.\n\n");
  expect(alone).not.toContain("When this chat started");
});
