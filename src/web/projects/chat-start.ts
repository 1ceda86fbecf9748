import type { ChatStartPlanner, Row, StartRequest } from "../chat/delivery/start/planner";
import { startChat } from "../chat/delivery/start/spawn";
import { leadIfNobodyDoes } from "../coworkers/save-records";
import { findProject } from "../stores/records";

/** Whoever the person first turns to in a project leads it, but nobody who only runs a task there. */
const ensureLead = async (
  { id, value }: Row<"projects">,
  coworkerId: string,
  { taskId }: StartRequest,
): Promise<boolean> =>
  value.lead_coworker_id !== undefined || taskId !== undefined || leadIfNobodyDoes(id, coworkerId);

/** Starts threads of a project, each led by the coworker with whom it begins. */
export function createProjectChatStarter(
  projectId: string,
  getCoworker: () => Pick<Row<"coworkers">, "id">,
): ChatStartPlanner {
  return {
    async run(client, request) {
      const project = findProject(projectId);
      const { id: coworker_id } = getCoworker();
      if (!project || !(await ensureLead(project, coworker_id, request)))
        return { ok: false, kind: "data", beforeStart: true };
      return startChat(client, { coworker_id, project_id: projectId, thread_id: request.key }, request);
    },
  };
}
