import { findProject } from "./records";
import { chatAround } from "./session-parents";
import { findSession, getSessionStatus } from "./sessions";

/** The folder in which the chat of a session works by now; a helper's is that of the chat it works for. */
function presentFolder(sessionId: string): string | undefined {
  const chat = chatAround(sessionId);
  const project = findProject(chat?.value.project_id);
  return project?.value.folder ?? chat?.value.folder;
}

/**
 * Where a session's files lie: first the folder in which it wrote them, then the one in which its chat works by now. A
 * chat moves to another folder with a session of its own there, and what a folder holds may move along or stay behind.
 */
export function sessionFolders(
  sessionId: string,
  wroteIn = (getSessionStatus(sessionId) ?? findSession(sessionId))?.cwd,
): readonly string[] {
  const folders = [wroteIn, presentFolder(sessionId)].filter((folder) => folder !== undefined);
  return [...new Set(folders)];
}
