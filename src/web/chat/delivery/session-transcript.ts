import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { projectFolderLabel } from "../../coworkers/folder-label";
import { findProject } from "../../stores/records";
import { chatAround } from "../../stores/session-parents";
import { findSession } from "../../stores/sessions";
import type { TranscriptInput } from "../transcript/model/model";
import { sessionFolderContext } from "./workspace";

/** The name of the project or folder in which a session works. */
export function placeNameOf(sessionId: string): string {
  const chat = chatAround(sessionId);
  // Coworkers learn from their chats in their own folder.
  const { project_id: projectId, folder = "" } = chat?.value ?? { folder: findSession(sessionId)?.cwd };
  return findProject(projectId)?.value.name ?? projectFolderLabel(folder);
}

interface SessionTold extends Pick<TranscriptInput, "harness" | "events" | "decisions" | "project"> {
  readonly sessionId: string;
  readonly status: SessionStatus | null | undefined;
}

/** What the transcript of a session is made of, whoever shows it: a chat, a helper's card or a request by itself. */
export const sessionTranscriptInput = ({
  sessionId,
  status,
  project = placeNameOf(sessionId),
  ...told
}: SessionTold): TranscriptInput => ({
  ...told,
  sessionId,
  project,
  outgoing: [],
  placeOf: sessionFolderContext,
  ...(status && {
    openRequestId: status.pending_permission?.request_id ?? null,
    pendingQuestion: status.pending_question ?? null,
    cwd: status.cwd,
    ...(status.pending_words && { pendingWords: status.pending_words }),
  }),
});
