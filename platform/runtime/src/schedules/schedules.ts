import { projectSchedule, type SchedulePlace } from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule, TrainedTask } from "@mivo/shared/records/trained-task";
import type { LateRun, ScheduleCheck } from "@mivo/shared/runtime/protocol/tools/tasks";
import { type Backoff, createBackoff } from "@mivo/shared/values/backoff";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { skillTitle } from "../coworkers/skill-folders";
import type { KnownRecord } from "../records/records";
import { Refusal } from "../refusal";
import { errorText } from "../runtime/log";
import { latestDue, localText, nextRun, systemTimeZone } from "./clock";
import { parseCron } from "./cron";
import { startRun } from "./start-run";

/**
 * Has trained tasks run on time. What was missed while the computer slept, or could not begin, is made up for once. A
 * run is noted down in the transaction that stores its chat, so that it neither comes twice nor gets lost.
 */
export interface Schedules {
  check(cron: string): ScheduleCheck;
  /** The runs that could not begin when they were due. Each is tried again until it can. */
  late(): readonly LateRun[];
  start(): void;
  stop(): void;
  /** Begins the runs that are due; rejects never. */
  runDue(): Promise<void>;
}

/** Timers stand still while the computer sleeps, and know nothing of changed clocks. */
const LOOK_MS = 20_000;
const RETRY_MS = 60_000;
const LONGEST_RETRY_MS = 10 * 60_000;
/** What a clock wrote down that was further ahead counts no more: it would hold the task back until then. */
const WRONG_CLOCK_MS = 5 * 60_000;

/**
 * Where a clock was ahead: up to when it had runs begin, and since when it is right. A later daemon has to know, too: what
 * it counts by then is the same time of the same schedule.
 */
const AHEAD = "_early_runs";
const EarlyRunsSchema = z.object({ until: z.number(), since: z.number() });

interface Scheduled {
  readonly task: KnownRecord<"trained_tasks">;
  readonly place: SchedulePlace;
  readonly schedule: ProjectSchedule;
}

/** A run that could not begin. */
interface Refused {
  readonly backoff: Backoff;
  readonly retryAt: number;
  readonly cron: string;
  readonly scheduled_for: string;
}

const keyOf = ({ task, place }: Pick<Scheduled, "task" | "place">): string => `${task.id}/${place}`;

export function createSchedules(context: RuntimeContext): Schedules {
  const { directory, records, desktop, now, log } = context;
  const beginning = new Map<string, Promise<void>>();
  const refused = new Map<string, Refused>();
  let timer: NodeJS.Timeout | undefined;
  let stopping = new AbortController();

  /** Only the tasks of whoever is signed in run here. */
  function isOwn({ organization_id, user_id }: TrainedTask): boolean {
    const account = desktop.scheduleAccount;
    return organization_id === (account?.organization_id ?? null) && user_id === (account?.user_id ?? null);
  }

  const active = (): readonly Scheduled[] =>
    records.known("trained_tasks").flatMap((task) => {
      if (!isOwn(task.value)) return [];
      return task.value.schedules
        .filter(({ paused, folder, project_id }) => !paused && (folder !== undefined || project_id !== null))
        .map((schedule) => ({
          task,
          place: schedule.folder === undefined ? schedule.project_id : null,
          schedule,
        }));
    });

  /** Notes down from when on a schedule counts. False where it is not the same one any more. */
  function count({ task, place, schedule }: Scheduled, last_run_at: string): boolean {
    const value = records.read("trained_tasks", task.id)?.value;
    const current = value && projectSchedule(value, place);
    if (!current || current.paused || current.cron !== schedule.cron) return false;
    if (current.last_run_at !== schedule.last_run_at) return false;
    const schedules = value.schedules.map((each) => (each === current ? { ...each, last_run_at } : each));
    records.write("trained_tasks", task.id, { ...value, schedules });
    return true;
  }

  async function begin(scheduled: Scheduled, due: number, zone: string): Promise<void> {
    const { task, place, schedule } = scheduled;
    const key = keyOf(scheduled);
    const scheduled_for = localText(due, zone);
    const known = refused.get(key);
    const earlier = known?.cron === schedule.cron ? known : undefined;
    const wait = (earlier?.retryAt ?? 0) - now();
    // A clock that was set back does not make it wait for longer.
    if (wait > 0 && wait <= LONGEST_RETRY_MS) return;
    const early = records.own(AHEAD, key, EarlyRunsSchema)?.value;
    try {
      await startRun(
        context,
        {
          ...(early && due <= early.until && { again: early.since }),
          task,
          place,
          schedule,
          due,
          scheduled_for,
          claim: () => !stopping.signal.aborted && count(scheduled, scheduled_for),
        },
        stopping.signal,
      );
      refused.delete(key);
      if (early && due > early.until) records.remove(AHEAD, key);
    } catch (error) {
      if (stopping.signal.aborted) return;
      const backoff = earlier?.backoff ?? createBackoff(RETRY_MS, LONGEST_RETRY_MS);
      refused.set(key, { backoff, retryAt: now() + backoff.next(), cron: schedule.cron, scheduled_for });
      const reason = error instanceof Refusal ? error.code : errorText(error);
      log("warn", "A scheduled task could not begin", { task: task.id, scheduled_for, reason });
    }
  }

  function look(zone: string): void {
    for (const scheduled of active()) {
      const { schedule } = scheduled;
      const read = parseCron(schedule.cron);
      const key = keyOf(scheduled);
      if (!read.ok || beginning.has(key)) continue;
      const last = Date.parse(schedule.last_run_at ?? "");
      if (Number.isNaN(last) || last > now() + WRONG_CLOCK_MS) {
        if (!Number.isNaN(last)) records.put(AHEAD, key, { until: last, since: now() });
        count(scheduled, new Date(now()).toISOString());
        continue;
      }
      const due = latestDue(read.cron, schedule.last_run_at ?? "", now(), zone);
      if (due === null) continue;
      beginning.set(
        key,
        begin(scheduled, due, zone).finally(() => beginning.delete(key)),
      );
    }
  }

  async function runDue(): Promise<void> {
    try {
      look(systemTimeZone());
    } catch (error) {
      log("error", "The scheduled tasks could not be looked at", { error: errorText(error) });
    }
    await Promise.all(beginning.values());
  }

  /** Looks again right behind the minute, when tasks are due. */
  function lookLater(): void {
    const toNextMinute = 60_050 - (now() % 60_000);
    timer = setTimeout(
      () => {
        void runDue();
        lookLater();
      },
      Math.min(LOOK_MS, toNextMinute),
    );
    timer.unref();
  }

  return {
    check(cron) {
      const read = parseCron(cron);
      if (!read.ok) return { valid: false, error: read.error };
      const zone = systemTimeZone();
      const next = nextRun(read.cron, new Date(now()).toISOString(), zone);
      return next === null
        ? { valid: false, error: "This would never run" }
        : { valid: true, next_run_at: localText(next, zone) };
    },
    late: () =>
      active().flatMap((scheduled) => {
        const { task, place, schedule } = scheduled;
        const late = refused.get(keyOf(scheduled));
        if (!late || late.cron !== schedule.cron) return [];
        // It was paused meanwhile, and what was due then is not made up for.
        if (Date.parse(schedule.last_run_at ?? "") >= Date.parse(late.scheduled_for)) return [];
        const title = skillTitle(directory, task.value.coworker_id, task.value.skill);
        return [{ task_id: task.id, title, project_id: place, scheduled_for: late.scheduled_for }];
      }),
    runDue,
    start() {
      stopping = new AbortController();
      void runDue();
      lookLater();
    },
    stop() {
      stopping.abort();
      clearTimeout(timer);
    },
  };
}
