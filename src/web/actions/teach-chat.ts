import { joinParagraphs } from "@mivo/shared/coworkers/instructions/fixed-blocks";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useState } from "react";
import { resumeStart } from "../chat/delivery/resume";
import { createPersonalChatStarter } from "../chat/delivery/start/personal";
import { limitIdsInstruction } from "../coworkers/display";
import { folderLabel, isChatScratchFolder } from "../coworkers/folder-label";
import { withLanguageRule } from "../coworkers/instructions/rules";
import {
  type SchedulePlace,
  schedulePlacementInstructions,
  teammateInstructions,
} from "../coworkers/instructions/teammate";
import { isLaunchFolderMissing, type StartFailure } from "../coworkers/start-result";
import { rateLimitFromError, rateLimitToast } from "../engines/apps/rate-limits";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { openStartedChat } from "../router/router";
import { currentRuntime } from "../stores/current-runtime";
import { getHarnesses } from "../stores/harnesses";
import { onAppDataReset } from "../stores/lifecycle";
import { currentOwner } from "../stores/owner-key";
import { rereadRecord } from "../stores/record-tables";
import { findChat, findCoworker, getChats, getHardLimits, getProjects } from "../stores/records";
import { toggleErrorToast } from "../ui/toasts";

// A chat in which the coworker speaks first: it gets to know the person's work, or learns a task.

/** What the coworker opens the chat with. */
type TeachKind = "teach" | "work";

/** Null where something broke that the person can do nothing about. */
export type Outcome = "started" | StartFailure | null;

interface TeachStart {
  /** Of the chat's first message. */
  readonly messageKey: string;
  pending: Promise<Outcome> | null;
}

/** However often a start is tried, one chat comes of it. */
const starts = new Map<string, TeachStart>();
onAppDataReset(() => starts.clear());

/** Starts the chat and opens it, unless the person has gone elsewhere meanwhile or `mayOpen` says no. */
export async function startTeachChat(
  coworkerId: string,
  text: I18n["text"],
  kind: TeachKind,
  mayOpen: () => boolean = () => true,
): Promise<Outcome> {
  if (!findCoworker(coworkerId) || !currentRuntime()) return null;
  const key = JSON.stringify([coworkerId, kind]);
  const start = starts.get(key) ?? { messageKey: crypto.randomUUID(), pending: null };
  starts.set(key, start);
  start.pending ??= runStart(key, start, coworkerId, text, kind, mayOpen)
    .catch((error) => {
      reportHandledError(error, { site: "coworkers.teach-chat" });
      return null;
    })
    .finally(() => {
      start.pending = null;
    });
  return start.pending;
}

async function runStart(
  key: string,
  { messageKey }: TeachStart,
  coworkerId: string,
  text: I18n["text"],
  kind: TeachKind,
  mayOpen: () => boolean,
): Promise<Outcome> {
  const client = currentRuntime();
  const row = findCoworker(coworkerId);
  if (!client || !row) return null;
  const coworker = row.value;
  const isThere = currentOwner("screen");
  const result = await createPersonalChatStarter(() => row).run(client, {
    key: messageKey,
    prompt: withLanguageRule(
      joinParagraphs(
        teammateInstructions(coworker.name, kind),
        schedulePlacementInstructions(schedulePlaces(coworkerId)),
        limitIdsInstruction(getHardLimits(), coworkerId),
      ),
    ),
    firstMessageAppOwned: true,
    title: text("firstRun.coworker.chatTitle", { agent: coworker.name }),
    engine: coworker.engine,
    model: coworker.model,
  });
  // Another try needs another folder.
  if (isLaunchFolderMissing(result)) starts.delete(key);
  if (!result.ok) return result;
  if (starts.get(key)?.messageKey !== messageKey) return null;
  starts.delete(key);
  const { sessionId } = result;
  // A session that ended before its coworker got the message gives it to them now.
  if (result.reused) await resumeStart(sessionId);
  if (!findChat(sessionId)) await rereadRecord("chats", sessionId);
  if (isThere() && mayOpen()) openStartedChat(sessionId);
  return "started";
}

/** Where a task of the coworker can run by itself: in a project, or in a folder that the two have worked in. */
export function schedulePlaces(coworkerId: string): readonly SchedulePlace[] {
  const projects = getProjects().filter(({ value }) => !value.archived);
  const folders = getChats().flatMap(({ value: { folder, ...chat } }) => {
    const isOwn = chat.coworker_id === coworkerId && chat.project_id === null;
    const isWork = !chat.archived && chat.training === null;
    return isOwn && isWork && folder !== undefined && !isChatScratchFolder(folder) ? [folder] : [];
  });
  return [
    ...projects.map(({ id, value }) => ({ name: value.name, target: { project_id: id } })),
    ...[...new Set(folders)].map((folder) => ({ name: folderLabel(folder), target: { folder } })),
  ];
}

/** Why the coworker could not begin, as a notice away from any chat says it. */
export function outcomeToast(outcome: Outcome, coworkerId: string, agent: string, i18n: I18n) {
  const error =
    outcome !== null && outcome !== "started" && outcome.kind === "runtime" ? outcome.error : null;
  const limit =
    error && rateLimitFromError(error, getHarnesses(), "chatStart", findCoworker(coworkerId)?.value.engine);
  return limit
    ? rateLimitToast(i18n, agent, limit)
    : ({ title: { key: "errors.command.harness_error.start.title", values: { agent } } } as const);
}

/** Lets the person teach the coworker a task, in a chat of their own. */
export function useTeachTask(
  coworkerId: string,
  agent: string,
): { readonly pending: boolean; readonly teach: () => void } {
  const i18n = useI18n();
  const [pending, setPending] = useState(false);
  async function teach() {
    setPending(true);
    const outcome = await startTeachChat(coworkerId, i18n.text, "teach");
    setPending(false);
    const { title, ...toast } = outcomeToast(outcome, coworkerId, agent, i18n);
    const key = `teach:${coworkerId}`;
    toggleErrorToast(outcome === "started", title, { ...toast, key, retry: () => void teach() });
  }
  return { pending, teach: () => void teach() };
}
