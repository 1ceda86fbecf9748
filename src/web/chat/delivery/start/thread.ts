import { buildThreadRules, threadRoleLine } from "@mivo/shared/coworkers/instructions/assemble";
import { joinParagraphs } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import type { Thread } from "@mivo/shared/records/thread";
import { readPersonSide } from "../../../coworkers/instructions/rules";
import {
  agentFileAccess,
  buildThreadInstructions,
  contextReadFailure,
} from "../../../coworkers/instructions/session";
import { readWorkspaceSkills, skillReadFailure, withSkillDirs } from "../../../coworkers/start-checks";
import { limitsRefusal } from "../../../limits/chat-gates";
import { getCoworkers, getTrainedTasks } from "../../../stores/records";
import { attachmentSpawnKey, firstDeliveryFields } from "./fields";
import type { ChatStartPlanner, Row } from "./planner";
import { spawnChat } from "./spawn";
import { spawnSettings } from "./spawn-settings";
import { startOnce } from "./start-once";

/** Starts a coworker's chat in a thread of a project: a new thread, which it then leads, or one that it joins. */
export function createThreadStartPlanner(
  getProject: () => Row<"projects"> | undefined,
  getCoworker: () => Row<"coworkers">,
  thread: { readonly id: string; readonly value: Thread } | null = null,
): ChatStartPlanner {
  const ownKey = crypto.randomUUID();
  return startOnce(async (client, request) => {
    const coworker = getCoworker();
    let project = getProject();
    if (!project) return { ok: false, kind: "data" };
    const owner = { coworkerId: coworker.id, projectId: project.id };
    const notReady = await limitsRefusal(owner);
    if (notReady) return { ok: false, kind: "runtime", error: notReady };
    const key = request.key ?? ownKey;
    const threadId = thread?.id ?? key;
    // A message may go to several coworkers, each of whom starts a session for it.
    const spawnKey = thread ? await attachmentSpawnKey(key, threadId, coworker.id) : key;

    let limitContext: string | undefined;
    const instructionsFor = (place: Row<"projects">) =>
      buildThreadInstructions(client, agentFileAccess, place, coworker, (text) => {
        limitContext = text;
      });
    let context = await instructionsFor(project);
    // The folder that they name may have moved meanwhile.
    for (let now = getProject(); now && now.value.folder !== project.value.folder; now = getProject()) {
      project = now;
      context = await instructionsFor(project);
    }
    if (typeof context !== "string") return contextReadFailure(context);
    const rules = buildThreadRules({
      project,
      coworkerId: coworker.id,
      tasks: getTrainedTasks(),
      groupId: thread?.value.group_id ?? null,
      chats: request.chats.filter(({ value }) => value.thread_id === threadId),
      coworkers: getCoworkers(),
      person: readPersonSide(),
    });
    const leadId = thread?.value.lead_coworker_id;
    const lead = getCoworkers().find(({ id }) => id === leadId)?.value.name ?? leadId ?? null;
    const instructions = joinParagraphs(context, rules, threadRoleLine(coworker.value.name, lead));

    const cwd = project.value.folder;
    const skills = await readWorkspaceSkills(client, coworker.id, cwd);
    if (skills && "skillReadError" in skills) return skillReadFailure(skills);
    const settings = await spawnSettings(request, owner, client);
    if (!settings) return { ok: false, kind: "files" };
    const place = {
      coworker_id: coworker.id,
      project_id: project.id,
      thread_id: threadId,
      limit_context: limitContext,
    };
    const started = await spawnChat(
      client,
      withSkillDirs(
        {
          cwd,
          key: spawnKey,
          instructions,
          ...(thread && { group_id: thread.value.group_id }),
          ...settings,
          ...firstDeliveryFields(request, place),
        },
        skills,
      ),
    );
    return started.ok ? { ...started, threadId } : started;
  });
}
