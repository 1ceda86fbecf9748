import type { Coworker } from "@mivo/shared/records/coworker";
import { changeRecord, saveRecord } from "../stores/record-write";
import { getCoworkers, getProjects } from "../stores/records";
import { pickCoworker } from "./pick";

/** Has the coworker lead the project, unless somebody has come to do so. */
export const leadIfNobodyDoes = (projectId: string, coworkerId: string): Promise<boolean> =>
  changeRecord("projects", projectId, (project) => ({
    ...project,
    lead_coworker_id: project.lead_coworker_id ?? coworkerId,
  }));

export type NewCoworker = Pick<Coworker, "name" | "engine" | "model">;

/**
 * Makes a coworker, and gives each project that nobody leads to the one who has been there longest. A second try with
 * the same id goes on where the first one failed.
 */
export async function saveCoworkerRecords(id: string, chosen: NewCoworker): Promise<boolean> {
  const coworkers = getCoworkers();
  const known = coworkers.find((coworker) => coworker.id === id)?.value;
  const value: Coworker = { version: 1, organization_id: null, user_id: null, ...known, ...chosen };
  const leadId = pickCoworker(coworkers)?.id ?? id;
  if (!(await saveRecord("coworkers", id, value, known))) return false;
  for (const { id: projectId, value: project } of getProjects()) {
    if (project.lead_coworker_id !== undefined) continue;
    if (!(await leadIfNobodyDoes(projectId, leadId))) return false;
  }
  return true;
}
