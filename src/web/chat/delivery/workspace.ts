import { type OwnPaths, ownPaths } from "@mivo/shared/coworkers/own-files";
import { isTrainingChat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { helperWork } from "../../coworkers/helper-runs";
import { cachedCoworkerFolder, prepareCoworkerFolder } from "../../coworkers/own-folder";
import { type SessionOwner, sessionOwner } from "../../coworkers/session-owner";
import { featureOff } from "../../device/bridge";
import { limitsOf } from "../../limits/compile";
import { findChat } from "../../stores/records";
import { sessionFolders } from "../../stores/session-folders";
import type { SessionPlace } from "../transcript/model/file-roles";

// Whose a session is, and which folders it works in.

export interface SessionScope extends SessionOwner {
  /** "training": the coworker is interviewed or taught. "compile" and "guarded" are helpers beside the chats. */
  readonly kind: "chat" | "training" | "compile" | "guarded";
}

export function sessionKind(sessionId: string): SessionScope | null {
  const chat = findChat(sessionId)?.value;
  if (chat) {
    const kind = isTrainingChat(chat) ? "training" : "chat";
    return { kind, coworkerId: chat.coworker_id, projectId: chat.project_id };
  }
  const owner = sessionOwner(sessionId);
  if (owner) return { kind: "chat", ...owner };
  const work = helperWork(sessionId);
  if (!work) return null;
  const { coworkerId, projectId, compile } = work;
  return { kind: compile ? "compile" : "guarded", coworkerId, projectId };
}

/** Where the session works; the coworker's own folder once it is known. */
export function sessionFolderContext(sessionId: string): SessionPlace | null {
  const scope = sessionKind(sessionId);
  if (!scope) return null;
  const { kind, coworkerId, projectId } = scope;
  const [folder = null] = projectId === null ? [] : sessionFolders(sessionId);
  return {
    coworkerId,
    projectFolder: folder,
    appFolder: cachedCoworkerFolder(coworkerId),
    helper: kind === "compile" || kind === "guarded",
  };
}

type SessionPathsAnswer =
  | { readonly paths: OwnPaths }
  | { readonly paths: null; readonly why: "unavailable" }
  | { readonly paths: null; readonly why: "runtime_unreachable" }
  | {
      readonly paths: null;
      readonly why: "unmade";
      readonly step: "not_found" | "create";
      readonly reported: boolean;
    };

/** What a coworker's session may write to beside its working folder. */
export async function coworkerSessionPaths(owner: SessionOwner): Promise<SessionPathsAnswer> {
  if (featureOff("coworkerFolders")) return { paths: null, why: "unavailable" };
  const prepared = await prepareCoworkerFolder(owner.coworkerId);
  if (!prepared.ok)
    return prepared.error === "runtime_unreachable"
      ? { paths: null, why: prepared.error }
      : { paths: null, why: "unmade", step: prepared.step, reported: prepared.error === "failed" };
  return { paths: ownPaths(prepared.folder, limitsOf(owner)) };
}

const READ_ONLY_CHAT: RuntimeErrorData = { code: "forbidden", message: "This chat is read-only" };

/**
 * Why the session can take no message; null where it can. `prepare` also makes the coworker's folder, which a
 * session that works already has.
 */
export async function checkSessionWorkspace(
  sessionId: string,
  prepare = true,
): Promise<RuntimeErrorData | null> {
  const scope = sessionKind(sessionId);
  if (scope?.kind === "training") return READ_ONLY_CHAT;
  if (scope?.kind !== "chat" || !prepare) return null;
  const answer = await coworkerSessionPaths(scope);
  if (answer.paths || answer.why === "unavailable") return null;
  if (answer.why === "runtime_unreachable") return NO_ANSWER;
  const { step, reported } = answer;
  if (!reported)
    reportHandledError(new Error(`coworker folder refused at ${step}`), {
      site: "chat.prepare_coworker_folder",
      code: "workspace_failed",
      sessionId,
    });
  return {
    code: "workspace_failed",
    message: "The coworker's folder could not be made",
    details: { reason: "unmade_folder", step },
  };
}
