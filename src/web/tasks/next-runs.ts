import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { type ScheduleCheck, taskTools } from "@mivo/shared/runtime/protocol/tools/tasks";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { useEffect, useState } from "react";
import { useStore } from "../hooks/use-store";
import { useRuntimeClient } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { useTrainedTasks } from "../stores/records";

// When schedules run next: the Runtime knows, by the clock and the time zone of the computer that it runs on.

const REFRESH_MS = 60_000;

/** Date-time texts by the schedules' cron texts. */
export const nextRunStore = createExternalStore<ReadonlyMap<string, string>>(new Map());
onAppDataReset(() => nextRunStore.set(new Map()));

type Check = Promise<RuntimeCallResult<ScheduleCheck>>;
const pending = new WeakMap<RuntimeCaller, Map<string, Check>>();

/** Asks about a schedule; whoever asks about the same one meanwhile gets the same answer. */
export function checkSchedule(client: RuntimeCaller, cron: string): Check {
  const own = pending.get(client) ?? new Map<string, Check>();
  pending.set(client, own);
  const known = own.get(cron);
  if (known) return known;
  const check = client.call(taskTools.schedule_check, { cron }).finally(() => own.delete(cron));
  own.set(cron, check);
  return check;
}

interface TaskRow {
  readonly value: Pick<TrainedTask, "schedules">;
}

/** Keeps the next runs of these tasks, and asks again with each new `tick`. */
export function useScheduleNextRuns(
  client: RuntimeCaller | null,
  tasks: readonly TaskRow[],
  tick: number,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new tick asks again
  useEffect(() => (client ? followNextRuns(client, tasks) : undefined), [client, tasks, tick]);
}

/** Asks once about each schedule that is not paused; gives what has later answers not count. */
export function followNextRuns(client: RuntimeCaller, tasks: readonly TaskRow[]): () => void {
  let isCurrent = true;
  const schedules = tasks.flatMap(({ value }) => value.schedules).filter(({ paused }) => !paused);
  for (const cron of new Set(schedules.map((schedule) => schedule.cron)))
    void checkSchedule(client, cron).then((answer) => {
      if (!isCurrent || !answer.ok || !answer.data.valid) return;
      const { next_run_at } = answer.data;
      if (nextRunStore.getSnapshot().get(cron) !== next_run_at)
        setStoreEntry(nextRunStore, cron, next_run_at);
    });
  return () => {
    isCurrent = false;
  };
}

/** For the whole page, once. */
export function useNextRunsRefresh(): void {
  const [tick, setTick] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setTick((last) => last + 1), REFRESH_MS);
    return () => clearInterval(timer);
  }, []);
  useScheduleNextRuns(useRuntimeClient(), useTrainedTasks(), tick);
}

/** Null while it is not known. */
export function nextRunOf(cron: string): Date | null {
  const next = nextRunStore.getSnapshot().get(cron);
  return next === undefined ? null : new Date(next);
}

export const useNextRuns = (): ReadonlyMap<string, string> => useStore(nextRunStore);
