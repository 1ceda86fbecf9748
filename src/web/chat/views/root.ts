import { recordActivity } from "@mivo/shared/report/activity";
import {
  breadcrumbTime,
  type ChatViewsActivity,
  type ViewRootDiagnostic,
} from "@mivo/shared/report/breadcrumbs";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { currentRuntime } from "../../stores/current-runtime";
import { findChat, findProject } from "../../stores/records";
import { sessionFolders } from "../../stores/session-folders";
import type { ViewReference } from "./reference";

/** The folder that a view may read. */
export interface ViewRoot {
  readonly path: string;
  readonly diagnostic: ViewRootDiagnostic;
}

const STATUS_LIMIT_MS = 10_000;

export function recordViewActivity(data: ChatViewsActivity): void {
  recordActivity({ timestamp: breadcrumbTime(Date.now()), category: "chat.views", data });
}

type Obstacle = "project" | "chat" | "tools" | "status" | "session" | "isolation";

function noRoot(obstacle: Obstacle): readonly never[] {
  recordViewActivity({ reason: `no_root:${obstacle}` });
  return [];
}

/**
 * Finds out where the file may lie that a coworker linked, the likeliest folder first. Fails as other requests do where
 * the Runtime cannot be reached.
 */
export async function resolveViewRoots(reference: ViewReference): Promise<readonly ViewRoot[]> {
  const { projectId, personalChatId, sessionId } = reference;
  const project = findProject(projectId);
  if (projectId !== undefined && !project) return noRoot("project");
  const chat = findChat(sessionId);
  const isTheirs =
    chat?.value.session_ids.includes(sessionId) === true &&
    chat.value.project_id === (projectId ?? null) &&
    (personalChatId === undefined || chat.id === personalChatId);
  if (!isTheirs) return noRoot("chat");

  const runtime = currentRuntime();
  if (!runtime) return noRoot("tools");
  const options = { timeout: STATUS_LIMIT_MS };
  const status = await runtime.call(sessionTools.status, { session_id: sessionId }, options);
  if (!status.ok) {
    const none = noRoot("status");
    if (status.error.code === "runtime_unreachable") throw new TypeError(status.error.message);
    return none;
  }
  const { session_id, isolation, cwd } = status.data;
  if (session_id !== sessionId) return noRoot("session");
  if (isolation === "none") return noRoot("isolation");

  const own = {
    shared: projectId === undefined ? "chat_folder" : "project_folder",
    worktree: "session_worktree",
    copy: "session_cwd",
  } as const;
  const root_kind = chat.value.active_session_id === sessionId ? own[isolation] : "continued_from_root";
  return sessionFolders(sessionId, cwd).map((path, index) => ({
    path,
    diagnostic: { isolation, root_kind: index === 0 ? root_kind : own.shared },
  }));
}
