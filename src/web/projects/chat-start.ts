import { waitUntil } from "@mivo/shared/values/wait-until";
import type {
  ChatStartPlanner,
  PersonalChatStarter,
  Row,
  StartRequest,
} from "../chat/delivery/start/planner";
import { createThreadStartPlanner } from "../chat/delivery/start/thread";
import { leadIfNobodyDoes } from "../coworkers/save-records";
import { findProject, getChats, subscribeChats } from "../stores/records";

/** How long a message that set out before the page was loaded may take to become a chat. */
const START_WAIT_MS = 60_000;

/** Whoever the person first turns to in a project leads it, but nobody who only runs a task there. */
const ensureLead = async (
  { id, value }: Row<"projects">,
  coworkerId: string,
  { taskId }: StartRequest,
): Promise<boolean> =>
  value.lead_coworker_id !== undefined || taskId !== undefined || leadIfNobodyDoes(id, coworkerId);

/** Starts chats with a coworker in the folder of a project. A message has one chat, however often it is tried. */
export function createProjectChatStarter(
  projectId: string,
  getCoworker: () => Row<"coworkers">,
): PersonalChatStarter {
  const planners = new Map<string, ChatStartPlanner>();

  return {
    // The project's folder is there.
    prepare() {},
    async run(client, request: StartRequest) {
      const project = findProject(projectId);
      if (!project || !(await ensureLead(project, getCoworker().id, request)))
        return { ok: false, kind: "data", beforeStart: true };
      const key = (request.key ?? crypto.randomUUID()).toLowerCase();
      const planner =
        planners.get(key) ?? createThreadStartPlanner(() => findProject(projectId), getCoworker);
      planners.set(key, planner);
      return planner.run(client, { ...request, key });
    },
    chatOf: (_client, key) =>
      waitUntil({
        // The key of its first message is a thread's id.
        decide: () => getChats().find(({ value }) => value.thread_id === key)?.id,
        sources: [subscribeChats],
        otherwise: null,
        ms: START_WAIT_MS,
      }),
  };
}
