import {
  type AgentContextReaders,
  buildPersonalInstructions,
  contextReadFailure,
} from "../../../coworkers/instructions/session";
import { readWorkspaceSkills, skillReadFailure, withSkillDirs } from "../../../coworkers/start-checks";
import { limitsRefusal } from "../../../limits/chat-gates";
import { firstDeliveryFields } from "./fields";
import type { ChatStartPlanner, Row } from "./planner";
import { checkReservedChat, inspectSyncProvider } from "./reserved-chat";
import { spawnChat } from "./spawn";
import { spawnSettings } from "./spawn-settings";
import { startOnce } from "./start-once";

/** Starts a chat outside projects, in a folder of its own or one that the person chose. */
export function createFolderChatStartPlanner(
  getFolder: () => string | null,
  getCoworker: () => Row<"coworkers">,
  readers: AgentContextReaders,
  getReservedChat: () => string | null = () => null,
): ChatStartPlanner {
  let spawnKey: string | undefined;

  return startOnce(async (client, request) => {
    const folder = getFolder();
    if (folder === null) return { ok: false, kind: "folder", error: "unavailable" };
    spawnKey ??= (request.key ?? crypto.randomUUID()).toLowerCase();

    const chatId = getReservedChat();
    if (chatId !== null) {
      const earlier = await checkReservedChat(client, { chat_id: chatId, folder }, request.chats);
      if (earlier) return earlier;
      const grant = await readers.grant(client, { scratch_chat_id: chatId });
      if (!grant.ok) return { ...grant, kind: "folder" };
    }

    const coworker = getCoworker();
    const owner = { coworkerId: coworker.id, projectId: null };
    const notReady = await limitsRefusal(owner);
    if (notReady) return { ok: false, kind: "runtime", error: notReady };
    const provider = chatId === null ? null : await inspectSyncProvider(client, chatId, spawnKey);
    let limitContext: string | undefined;
    const instructions = await buildPersonalInstructions(readers, coworker, provider, (text) => {
      limitContext = text;
    });
    if (typeof instructions !== "string") return contextReadFailure(instructions);
    const skills = await readWorkspaceSkills(client, coworker.id, folder);
    if (skills && "skillReadError" in skills) return skillReadFailure(skills);
    const settings = await spawnSettings(request, owner, client);
    if (!settings) return { ok: false, kind: "files" };

    const groupId = coworker.value.personal_group_id;
    return spawnChat(
      client,
      withSkillDirs(
        {
          cwd: folder,
          key: spawnKey,
          ...(chatId !== null && { scratch_chat_id: chatId }),
          ...(groupId !== undefined && { group_id: groupId }),
          ...settings,
          instructions,
          ...firstDeliveryFields(request, {
            coworker_id: coworker.id,
            project_id: null,
            thread_id: null,
            limit_context: limitContext,
            folder,
          }),
        },
        skills,
      ),
    );
  });
}
