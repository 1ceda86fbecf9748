import { expect, it } from "vitest";
import { chat } from "../needs-you/sample-board";
import { parseRoute } from "../router/parse-route";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecords } from "../stores/records";
import { phoneTabState } from "./phone";

const direct = "ses_018f0000-0000-7000-8000-000000000001";
const inProject = "ses_018f0000-0000-7000-8000-000000000002";

it.each([
  ["#/needs-you", null, "#/needs-you", null],
  ["#/projects", "#/more", "#/projects", null],
  ["#/project/web", null, "#/projects", "#/projects"],
  ["#/coworker/ana/profile", null, "#/direct", "#/direct"],
  ["#/settings", null, "#/more", "#/more"],
  [`#/chat/${direct}`, "#/needs-you", "#/direct", "#/needs-you"],
  [`#/chat/${direct}`, null, "#/direct", "#/direct"],
  [`#/chat/${inProject}`, null, "#/projects", "#/projects"],
  ["#/new/web/", null, "#/projects", "#/projects"],
] as const)("leads back from %s, opened from %s", (hash, lastTab, current, back) => {
  putCachedRecords([chat(direct, "ana"), chat(inProject, "ana", { project_id: "web" })]);
  expect(phoneTabState(parseRoute(hash), lastTab)).toMatchObject({ current, back });
  resetAppData();
});
