import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { reportHandledError } from "@mivo/shared/report/handled";
import { callRuntimeTool, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import {
  cachedCoworkerFolder,
  folderFile,
  limitAskPaths,
  type SessionOwner,
  sessionOwner,
} from "../../coworkers/folders";
import { helperWork } from "../../coworkers/helper-runs";
import { featureOff } from "../../device/bridge";
import { currentRuntime } from "../../stores/current-runtime";
import { findChat, getHardLimits, getProjects } from "../../stores/records";
import type { SessionPlace } from "../transcript/model/file-roles";
import { isTrainingChat } from "./titles";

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
  const project = getProjects().find(({ id }) => id === projectId);
  return {
    coworkerId,
    projectFolder: project?.value.folder ?? null,
    appFolder: cachedCoworkerFolder(coworkerId),
    helper: kind === "compile" || kind === "guarded",
  };
}

type PreparedFolder =
  | { readonly ok: true; readonly folder: string }
  | { readonly ok: false; readonly error: "runtime_unreachable" }
  | { readonly ok: false; readonly error: "refused"; readonly step: "not_found" }
  | { readonly ok: false; readonly error: "failed"; readonly step: "create"; readonly reported: true };

/** Makes sure that the coworker has its folder. */
export async function prepareCoworkerFolder(
  coworkerId: string,
  client: RuntimeCaller | null = currentRuntime(),
): Promise<PreparedFolder> {
  if (!client) return { ok: false, error: "runtime_unreachable" };
  const result = await callRuntimeTool(
    client,
    folderTools.prepare_coworker_folder,
    { coworker_id: coworkerId },
    {},
    { absentIsAnswer: true },
  );
  if (result.ok) return { ok: true, folder: result.data.folder };
  const { code } = result.error;
  if (code === "runtime_unreachable") return { ok: false, error: code };
  if (code === "forbidden") return { ok: false, error: "refused", step: "not_found" };
  return { ok: false, error: "failed", step: "create", reported: true };
}

export interface SessionPaths {
  readonly writable_dirs: readonly string[];
  /** Files within them that change only with the person's yes. */
  readonly ask_paths: readonly string[];
}

type SessionPathsAnswer =
  | { readonly paths: SessionPaths }
  | { readonly paths: null; readonly why: "unavailable" }
  | { readonly paths: null; readonly why: "runtime_unreachable" }
  | {
      readonly paths: null;
      readonly why: "unmade";
      readonly step: "not_found" | "create";
      readonly reported: boolean;
    };

/** What a coworker's session may write to beside its working folder. */
export async function coworkerSessionPaths(
  owner: SessionOwner,
  limits: readonly { readonly id: string; readonly value: HardLimit }[] = getHardLimits(),
  client: RuntimeCaller | null = currentRuntime(),
): Promise<SessionPathsAnswer> {
  if (featureOff("coworkerFolders")) return { paths: null, why: "unavailable" };
  const prepared = await prepareCoworkerFolder(owner.coworkerId, client);
  if (!prepared.ok)
    return prepared.error === "runtime_unreachable"
      ? { paths: null, why: prepared.error }
      : { paths: null, why: "unmade", step: prepared.step, reported: prepared.error === "failed" };
  const { folder } = prepared;
  return {
    paths: {
      writable_dirs: [folder.replaceAll("\\", "/")],
      ask_paths: [folderFile(folder, "limits.md"), ...limitAskPaths(limits, owner, folder)],
    },
  };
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
