/*
 * Follows one cron text through a good answer, a refused one, one that comes after following has
 * stopped, and a reset. The fake tool reads `answer` when it is called, so each step sets it
 * before asking.
 */
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { expect, it, vi } from "vitest";
import { resetAppData } from "../stores/lifecycle";
import { checkSchedule, followNextRuns, nextRunOf } from "./next-runs";

const task = (cron: string, paused = false) => ({
  value: {
    schedules: [{ cron, paused, label: cron, project_id: "p", last_run_at: null } satisfies ProjectSchedule],
  },
});

it("asks once about each schedule that runs, and keeps the last good answer", async () => {
  const next_run_at = "2027-01-05T09:00:00+01:00";
  let answer: object = { valid: true, next_run_at };
  const callTool = vi.fn(async (_request: { arguments: { cron: string } }) => ({
    structuredContent: answer,
  }));
  const client = callerOver({ callTool } as never);
  // The 9 o'clock text is there twice, once paused, and still has to be asked about once. The 8
  // o'clock one is only paused, so nothing is asked.
  const tasks = [task("0 9 * * *"), task("0 9 * * *", true), task("0 8 * * *", true)];
  const ask = async () => {
    followNextRuns(client, tasks);
    // Joins the request that is still pending instead of making another. The store's handler was
    // attached first, so the store is up to date once this resolves.
    await checkSchedule(client, "0 9 * * *");
  };
  await ask();
  expect(callTool.mock.calls.map(([request]) => request.arguments)).toEqual([{ cron: "0 9 * * *" }]);
  expect(nextRunOf("0 9 * * *")).toEqual(new Date(next_run_at));
  expect(nextRunOf("0 8 * * *")).toBeNull();

  answer = { valid: false, error: "no" };
  await ask();
  answer = { valid: true, next_run_at: "2027-01-06T09:00:00+01:00" };
  // Stops following at once, so the good answer with the later date must not reach the store.
  followNextRuns(client, tasks)();
  await checkSchedule(client, "0 9 * * *");
  // One call for each of the three rounds, though each round asks twice.
  expect(callTool).toHaveBeenCalledTimes(3);
  expect(nextRunOf("0 9 * * *")).toEqual(new Date(next_run_at));
  resetAppData();
  expect(nextRunOf("0 9 * * *")).toBeNull();
});
