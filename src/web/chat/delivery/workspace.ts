import { isTrainingChat } from "@mivo/shared/records/chat";
import { helperWork } from "../../coworkers/helper-runs";
import { cachedCoworkerFolder } from "../../coworkers/own-folder";
import { type SessionOwner, sessionOwner } from "../../coworkers/session-owner";
import { findChat } from "../../stores/records";
import { sessionFolders } from "../../stores/session-folders";
import type { SessionPlace } from "../transcript/model/file-roles";

// Whose a session is, and which folders it works in.

interface SessionScope extends SessionOwner {
  /** "training": the coworker is interviewed or taught. "compile" and "guarded" are helpers beside the chats. */
  readonly kind: "chat" | "training" | "compile" | "guarded";
}

function sessionKind(sessionId: string): SessionScope | null {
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
