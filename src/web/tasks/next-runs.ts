import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { type LateRun, type ScheduleCheck, taskTools } from "@mivo/shared/runtime/protocol/tools/tasks";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import { useEffect, useState } from "react";
import { useStore } from "../hooks/use-store";
import { useRuntimeClient } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { useTrainedTasks } from "../stores/records";

// When schedules run next, and what could not run: the Runtime knows, by the clock and the time zone of the computer that
// it runs on.

const MINUTE_MS = 60_000;
/** Tasks are due at the full minute; by then it is known whether they could begin. */
const AFTER_DUE_MS = 5000;

/** Date-time texts by the schedules' cron texts. */
export const nextRunStore = createExternalStore<ReadonlyMap<string, string>>(new Map());
/** The runs that could not begin when they were due. */
export const lateRunStore = createExternalStore<readonly LateRun[]>([]);
onAppDataReset(() => {
  nextRunStore.set(new Map());
  lateRunStore.set([]);
});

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

/** Asks which runs could not begin; gives what has a later answer not count. */
function followLateRuns(client: RuntimeCaller): () => void {
  let isCurrent = true;
  void client.call(taskTools.late_runs, {}).then((answer) => {
    if (isCurrent && answer.ok)
      lateRunStore.set(reuseUnchanged(lateRunStore.getSnapshot(), answer.data.runs));
  });
  return () => {
    isCurrent = false;
  };
}

/** For the whole page, once. */
export function useNextRunsRefresh(): void {
  const client = useRuntimeClient();
  const tasks = useTrainedTasks();
  const [tick, setTick] = useState(0);
  useEffect(() => {
    const toNext = MINUTE_MS - ((Date.now() - AFTER_DUE_MS) % MINUTE_MS);
    const timer = setTimeout(() => setTick(tick + 1), toNext);
    return () => clearTimeout(timer);
  }, [tick]);
  useScheduleNextRuns(client, tasks, tick);
  const isAny = tasks.some(({ value }) => value.schedules.length > 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new tick asks again, and so does a change of the tasks
  useEffect(() => (client && isAny ? followLateRuns(client) : undefined), [client, isAny, tasks, tick]);
}

/** Null while it is not known. */
export function nextRunOf(cron: string): Date | null {
  const next = nextRunStore.getSnapshot().get(cron);
  return next === undefined ? null : new Date(next);
}

export const useNextRuns = (): ReadonlyMap<string, string> => useStore(nextRunStore);
