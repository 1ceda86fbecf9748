import type { StartPlace } from "@mivo/shared/coworkers/instructions/assemble";
import type { Thread } from "@mivo/shared/records/thread";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { uuidOfDigest } from "@mivo/shared/runtime/protocol/ids";
import { sha256 } from "@mivo/shared/values/sha256";
import { contextReadFailure, readOwnFacts } from "../../../coworkers/own-facts";
import type { StartFailure } from "../../../coworkers/start-result";
import { projectMemoryRequest, requestProjectSecrets } from "../../../runtime/project-requests";
import { getChats, getCoworkers } from "../../../stores/records";
import { commonFacts } from "./facts";
import type { ChatStartPlanner, Row } from "./planner";
import { spawnChat } from "./spawn";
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
    const messageKey = request.key ?? ownKey;
    const threadId = thread?.id ?? messageKey;

    const gather = ({ id, value }: Row<"projects">) =>
      Promise.all([readProject(client, id), readOwnFacts(client, coworker, id, value.folder)]);
    let facts = await gather(project);
    // Its folder may have moved meanwhile.
    for (let now = getProject(); now && now.value.folder !== project.value.folder; now = getProject()) {
      project = now;
      facts = await gather(project);
    }
    const [known, own] = facts;
    if ("ok" in known) return known;
    if (!own.ok) return own;
    const started = await spawnChat(client, {
      ...own.value,
      ...(await commonFacts(request)),
      place: {
        kind: "thread",
        project,
        threadId,
        thread: thread?.value ?? null,
        chats: getChats().filter(({ value }) => value.thread_id === threadId),
        coworkers: getCoworkers(),
        ...known,
      },
      chatId: null,
      // A message may go to several coworkers, each of whom starts a session for it.
      key: thread ? await attachmentSpawnKey(messageKey, threadId, coworker.id) : messageKey,
    });
    return started.ok ? { ...started, threadId } : started;
  });
}

type ProjectFacts = Pick<Extract<StartPlace, { readonly kind: "thread" }>, "memory" | "secrets">;

/** What the project's coworkers know and have; its secrets by name, as far as these can be had. */
async function readProject(client: RuntimeCaller, projectId: string): Promise<ProjectFacts | StartFailure> {
  const [known, secrets] = await Promise.all([
    projectMemoryRequest(projectId, undefined, client),
    requestProjectSecrets({ action: "list", projectId }),
  ]);
  if (!known.ok) {
    const { error } = known;
    return contextReadFailure(error === "runtime_unreachable" || error === "cwd_missing" ? { error } : null);
  }
  const { names, signInNames = [] } = secrets.ok ? secrets : { names: [] };
  return { memory: known.memory.text, secrets: { names, signInNames } };
}

/** The key under which one coworker's session starts for a message that goes to several. */
export async function attachmentSpawnKey(
  messageKey: string,
  threadId: string,
  coworkerId: string,
): Promise<string> {
  return uuidOfDigest(await sha256(JSON.stringify(["attachment-spawn/1", messageKey, threadId, coworkerId])));
}
