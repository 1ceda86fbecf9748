import { randomUUID } from "node:crypto";
import { basename, join } from "node:path";
import { CoworkerSchema } from "@mivo/shared/records/coworker";
import { SkillNameSchema, type TrainedTask, TrainedTaskSchema } from "@mivo/shared/records/trained-task";
import type { JsonValue } from "@mivo/shared/values/json";
import type { RuntimeContext } from "../context";
import { coworkerFolder, isRealFolder, skillFolders } from "../folders/own-folders";

export interface TaskRecord {
  readonly id: string;
  readonly value: TrainedTask;
}

const COLLECTION = "trained_tasks";

/** The tasks that a coworker has learned. */
export function tasksOf(
  { database }: Pick<RuntimeContext, "database">,
  coworker: string,
): readonly TaskRecord[] {
  return database
    .prepare<[string], { id: string; value_json: string }>(
      `SELECT id, value_json FROM app_records WHERE collection = '${COLLECTION}' AND value_json IS NOT NULL
         AND value_json ->> '$.coworker_id' = ? ORDER BY id`,
    )
    .all(coworker)
    .flatMap(({ id, value_json }) => {
      const value = TrainedTaskSchema.safeParse(JSON.parse(value_json)).data;
      return value ? [{ id, value }] : [];
    });
}

export const readTask = ({ records }: Pick<RuntimeContext, "records">, id: string): TrainedTask | null =>
  TrainedTaskSchema.safeParse(records.get(COLLECTION, id)?.value).data ?? null;

export const writeTask = (
  { records }: Pick<RuntimeContext, "records">,
  id: string,
  task: TrainedTask,
): void => void records.put(COLLECTION, id, task as JsonValue);

/**
 * Brings a coworker's tasks in line with the skills in its folder, which the coworker and the person may change by
 * themselves. Without that folder nothing is known, and no task is given up.
 */
export function reconcileTasks(
  context: RuntimeContext,
  coworker_id: string,
): { readonly added: number; readonly removed: number } {
  const { directory, database, records } = context;
  const coworker = CoworkerSchema.safeParse(records.get("coworkers", coworker_id)?.value).data;
  if (!coworker || !isRealFolder(join(coworkerFolder(directory, coworker_id), "skills")))
    return { added: 0, removed: 0 };
  const found = skillFolders(directory, coworker_id).map((folder) => basename(folder));
  const { organization_id, user_id } = coworker;
  const reconcile = database.transaction(() => {
    const tasks = tasksOf(context, coworker_id);
    const gone = tasks.filter(({ value }) => !found.includes(value.skill));
    const known = new Set(tasks.map(({ value }) => value.skill));
    const added = found.filter((skill) => SkillNameSchema.safeParse(skill).success && !known.has(skill));
    for (const { id } of gone) records.remove(COLLECTION, id);
    for (const skill of added) {
      const owned = { version: 1, organization_id, user_id, coworker_id } as const;
      writeTask(context, randomUUID(), { ...owned, project_id: null, skill, schedules: [] });
    }
    return { added: added.length, removed: gone.length };
  });
  return reconcile.immediate();
}
