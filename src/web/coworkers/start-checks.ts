import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import {
  type LaunchFailure,
  launchFailure,
  type RuntimeErrorData,
} from "@mivo/shared/runtime/protocol/errors";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import type { StartFailure } from "./start-result";

// What must be known before a coworker's session starts.

/** The folders of the coworker's skills; null where the Runtime names none itself. */
type SkillFolders = readonly string[] | null;

interface SkillReadFailure {
  readonly skillReadError: RuntimeErrorData;
  readonly skillReadRuntimeVersion?: string;
  /** The folder itself is at fault, not the skills. */
  readonly launchFailure?: LaunchFailure;
}

/** The skills that the coworker brings to a chat in this folder. */
export async function readWorkspaceSkills(
  client: RuntimeCaller,
  coworkerId: string,
  cwd: string,
): Promise<SkillFolders | SkillReadFailure> {
  const args = { coworker_id: coworkerId, cwd };
  const reply = await client.call(folderTools.workspace_skills, args);
  if (reply.ok) return reply.data.skill_dirs;
  const { error } = reply;
  const { runtimeVersion } = client.connection;
  return {
    skillReadError: error,
    ...(runtimeVersion !== undefined && { skillReadRuntimeVersion: runtimeVersion }),
    ...(error.details?.reason === "launch_cwd" && { launchFailure: folderFailure(error) }),
  };
}

const folderFailure = (error: RuntimeErrorData): LaunchFailure =>
  launchFailure(
    error.code === "path_not_found"
      ? { ...error, code: "invalid_params", details: { reason: "cwd_missing" } }
      : { ...error, code: "cwd_not_allowed" },
  );

/** Why a chat does not start whose coworker's skills could not be read. */
export function skillReadFailure({ launchFailure, ...details }: SkillReadFailure): StartFailure {
  return { ...(launchFailure ?? { ok: false, kind: "files" }), ...details };
}

type ScratchCheck =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly error: "unreadable";
      readonly reason: "verify";
      readonly reported?: true;
    };

/** Makes sure that the folder made for a chat is still that chat's. */
export async function verifyChatScratch(
  client: RuntimeCaller,
  { scratch_chat_id: chatId }: { readonly scratch_chat_id: string },
): Promise<ScratchCheck> {
  const args = { action: "verify", chat_id: chatId } as const;
  const reply = await client.call(folderTools.chat_scratch, args);
  if (!reply.ok) return { ok: false, error: "unreadable", reason: "verify", reported: true };
  const isOwn = reply.data.allocations.some(({ chat_id }) => chat_id === chatId);
  return isOwn ? { ok: true } : { ok: false, error: "unreadable", reason: "verify" };
}
