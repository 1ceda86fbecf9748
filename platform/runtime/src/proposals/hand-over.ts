import type { Locale } from "@mivo/shared/i18n/locales";
import type { Chat } from "@mivo/shared/records/chat";
import { onboardingHandoverId } from "@mivo/shared/records/onboarding-handover-id";
import type { OnboardingProposal } from "@mivo/shared/records/onboarding-proposals";
import type { RuntimeContext } from "../context";
import { leadIfNobodyDoes, startCoworkerChat } from "../coworkers/start-chat";
import { cardKey, changeEntries, type Entry, type Group, readChat, resolve, withStatus } from "./card";

export type Task = Extract<OnboardingProposal, { readonly kind: "task" }>;

/** Tasks that one teammate gets in one place, as one message. */
export interface Assignment {
  readonly key: string;
  readonly coworker_id: string;
  /** Null for the teammate's own folder. */
  readonly project_id: string | null;
  readonly tasks: readonly Task[];
}

/**
 * Decides who gets which of the tasks, and stores that before anybody starts: a repeated attempt finds the same keys,
 * and by them the chats that were started. Tasks that need something which is not there are passed over.
 */
export async function assignTasks(
  { records }: RuntimeContext,
  chatId: string,
  group: Group,
  tasks: readonly Task[],
): Promise<readonly Assignment[]> {
  const entries = readChat(records, chatId).onboarding_apply ?? {};
  const changes: Record<string, (entry: Entry | undefined) => Entry> = {};
  const places = new Map<string, Omit<Assignment, "key"> & { readonly key: string | undefined }>();
  for (const task of tasks) {
    const { proposal_id, teammate, target } = task;
    const who = resolve(teammate, entries);
    const where = "coworker_folder" in target ? { id: null } : resolve(target, entries);
    const dependency = "missing" in where ? where.missing : "missing" in who ? who.missing : null;
    if (dependency !== null || "missing" in who || "missing" in where) {
      const isWanted = entries[dependency ?? ""]?.status !== "removed";
      changes[proposal_id] = (entry) => ({
        ...withStatus(entry ?? { id: proposal_id }, isWanted ? "skipped" : "removed"),
        ...(isWanted && dependency !== null && { dependency }),
      });
      continue;
    }
    const key = entries[proposal_id]?.handover?.key;
    const place = JSON.stringify([who.id, where.id, key]);
    const known = places.get(place)?.tasks ?? [];
    places.set(place, { key, coworker_id: who.id, project_id: where.id, tasks: [...known, task] });
  }
  const assignments = await Promise.all(
    [...places.values()].map(async ({ key, ...assignment }): Promise<Assignment> => {
      const ids = assignment.tasks.map(({ proposal_id }) => proposal_id);
      return { ...assignment, key: key ?? (await onboardingHandoverId(chatId, cardKey(group), ...ids)) };
    }),
  );
  for (const { key, tasks: assigned } of assignments) {
    const initial_tasks = assigned.map(({ proposal_id }) => proposal_id);
    for (const id of initial_tasks)
      changes[id] = (entry) => ({
        ...(entry ?? { id, status: "reserved" }),
        handover: entry?.handover ?? { key, initial_tasks },
      });
  }
  changeEntries(records, chatId, changes);
  return assignments;
}

/** Starts the teammate's chat with the tasks. In a project, those of one card share a thread. */
export async function handOver(
  context: RuntimeContext,
  chatId: string,
  group: Group,
  { key, coworker_id, project_id, tasks }: Assignment,
  locale: Locale,
  signal: AbortSignal,
): Promise<void> {
  const { records } = context;
  const shared =
    project_id === null ? null : await onboardingHandoverId(chatId, cardKey(group), "thread", project_id);
  const thread_id = shared !== null && takesPart(context, shared, coworker_id) ? key : shared;
  if (project_id !== null) leadIfNobodyDoes(context, project_id, coworker_id);
  const chat_id = await startCoworkerChat(
    context,
    {
      key,
      coworker_id,
      project_id,
      thread_id,
      locale,
      title: tasks.map(({ name }) => name).join(", "),
      message: tasks.map(({ name, instructions }) => `${name}\n\n${instructions}`).join("\n\n"),
    },
    signal,
  );
  const applied = (entry: Entry | undefined): Entry => ({
    ...withStatus({ ...entry, id: chat_id }, "applied"),
    handover: { ...entry?.handover, key, chat_id },
  });
  changeEntries(records, chatId, Object.fromEntries(tasks.map((task) => [task.proposal_id, applied])));
}

const MEMBER = `SELECT 1 FROM app_records WHERE collection = 'chats' AND value_json IS NOT NULL
  AND value_json ->> '$.thread_id' = ? AND value_json ->> '$.coworker_id' = ?`;

/** Each coworker has one chat in a thread. */
const takesPart = ({ database }: RuntimeContext, thread: string, coworker: Chat["coworker_id"]): boolean =>
  database.prepare(MEMBER).get(thread, coworker) !== undefined;
