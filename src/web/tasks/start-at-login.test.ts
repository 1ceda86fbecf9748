/*
 * Checks that the text standing for a schedule ignores the last run time, disappears on pause and
 * differs for another cron, and that a failed login-item request shows one toast which a later
 * success takes away.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { TrainedTaskSchema } from "@mivo/shared/records/trained-task";
import { expect, it } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { testPage } from "../device/testing";
import { toastTitles } from "../ui/testing";
import { activeSchedules, applyLoginItem } from "./start-at-login";

const daily = { cron: "0 9 * * *", label: "Daily", paused: false, project_id: null, last_run_at: null };
const task = (coworker_id: string, ...schedules: object[]) => ({
  id: "report",
  value: TrainedTaskSchema.parse({
    version: 1,
    organization_id: "o",
    user_id: "ada",
    coworker_id,
    skill: "report",
    schedules,
  }),
});

it("knows a schedule by what it does, not by how often it ran", () => {
  // Both coworkers hold an equal schedule, so a length of 1 shows that only kim's task was
  // counted.
  const known = activeSchedules([task("kim", daily), task("lee", daily)], "kim");
  expect(known).toHaveLength(1);
  const now = (change: object) => activeSchedules([task("kim", { ...daily, ...change })], "kim");
  expect(now({ last_run_at: "2027-01-01T09:00:00Z" })).toEqual(known);
  expect(now({ paused: true })).toEqual([]);
  expect(known).not.toContain(now({ cron: "0 10 * * *" })[0]);
});

it("says so when the computer could not be told, until it was", async () => {
  testPage();
  let isFull = true;
  // Reads isFull at each call, so the same bridge fails first and succeeds once the flag is
  // flipped.
  const setLoginItem = async () => {
    if (isFull) throw new Error("ENOSPC");
  };
  setBridgeSource({ features: {}, setLoginItem } as unknown as MivoBridge);
  await applyLoginItem(true);
  expect(toastTitles()).toEqual(["skills.login.notOn"]);
  isFull = false;
  await applyLoginItem(true);
  expect(toastTitles()).toEqual([]);
  // Takes the fake bridge away again so that it does not outlast this test.
  setBridgeSource(null);
});
