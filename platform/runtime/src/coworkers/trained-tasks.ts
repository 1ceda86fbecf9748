import { randomUUID } from "node:crypto";
import { basename, join } from "node:path";
import { SkillNameSchema } from "@mivo/shared/records/trained-task";
import type { RuntimeContext } from "../context";
import { coworkerFolder, isRealFolder, skillFolders } from "../folders/own-folders";

/**
 * Brings a coworker's tasks in line with the skills in its folder, which the coworker and the person may change by
 * themselves. Without that folder nothing is known, and no task is given up.
 */
export function reconcileTasks(
  context: RuntimeContext,
  coworker_id: string,
): { readonly added: number; readonly removed: number } {
  const { directory, database, records } = context;
  const coworker = records.read("coworkers", coworker_id)?.value;
  if (!coworker || !isRealFolder(join(coworkerFolder(directory, coworker_id), "skills")))
    return { added: 0, removed: 0 };
  const found = skillFolders(directory, coworker_id).map((folder) => basename(folder));
  const { organization_id, user_id } = coworker;
  const reconcile = database.transaction(() => {
    const tasks = records.known("trained_tasks", { coworker_id });
    const gone = tasks.filter(({ value }) => !found.includes(value.skill));
    const known = new Set(tasks.map(({ value }) => value.skill));
    const added = found.filter((skill) => SkillNameSchema.safeParse(skill).success && !known.has(skill));
    for (const { id } of gone) records.remove("trained_tasks", id);
    for (const skill of added) {
      const owned = { version: 1, organization_id, user_id, coworker_id } as const;
      records.write("trained_tasks", randomUUID(), {
        ...owned,
        project_id: null,
        skill,
        schedules: [],
      });
    }
    return { added: added.length, removed: gone.length };
  });
  return reconcile.immediate();
}
