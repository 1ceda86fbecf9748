import { isLater } from "../runtime/protocol/events";
import { structurallyEqual } from "../values/equality";
import type { Chat } from "./chat";
import { type FirstRun, FirstRunSchema, OnboardingUsageSchema } from "./first-run";
import { mergeProposalState, union } from "./merge-proposals";
import { readUpTo } from "./read-mark";
import type { Thread } from "./thread";

// What becomes of a record that two writers changed. The base is the value that the local writer last knew; it
// is missing for a record that the writer thought was new.

/** A record value, for rules that treat all collections alike. */
export type RecordFields = Readonly<Record<string, unknown>>;

/** Where a chat goes on: its sessions and its place. They only make sense together. */
export const CHAT_BINDING_FIELDS = [
  "active_session_id",
  "session_ids",
  "pending_continuation",
  "project_id",
  "thread_id",
  "folder",
] as const satisfies readonly (keyof Chat)[];

/** The thread follows from the others, so it is never merged by itself. */
const BINDING_MERGE_FIELDS = CHAT_BINDING_FIELDS.filter((field) => field !== "thread_id");

export const THREAD_BINDING_FIELDS = [
  "project_id",
  "lead_coworker_id",
  "group_id",
] as const satisfies readonly (keyof Thread)[];

export function sameFields<T extends object>(a: T, b: T, fields: readonly (keyof T)[]): boolean {
  return fields.every((field) => structurallyEqual(a[field], b[field]));
}

function allFields(a: RecordFields, b: RecordFields): readonly string[] {
  return [...new Set([...Object.keys(a), ...Object.keys(b)])];
}

export function differsOnlyIn(a: RecordFields, b: RecordFields, ...fields: readonly string[]): boolean {
  return sameFields(
    a,
    b,
    allFields(a, b).filter((name) => !fields.includes(name)),
  );
}

export function isPrefixOf(a: readonly string[], b: readonly string[]): boolean {
  return a.every((element, index) => element === b[index]);
}

/** The stored value with what the local writer changed; what it removed is gone. */
export function mergeRecordValue(
  base: RecordFields | undefined,
  local: RecordFields,
  server: RecordFields,
): RecordFields {
  const merged: Record<string, unknown> = { ...server };
  for (const field of allFields(base ?? {}, local)) {
    if (structurallyEqual(base?.[field], local[field])) continue;
    if (local[field] === undefined) delete merged[field];
    else merged[field] = local[field];
  }
  // A title that the session gave itself comes too late for a chat that got another one meanwhile.
  if (!structurallyEqual(local.generated_title, base?.generated_title) && hasOwnTitle(base, server)) {
    merged.title = server.title;
    if (server.generated_title === undefined) delete merged.generated_title;
    else merged.generated_title = server.generated_title;
  }
  return mergeOnboardingUsage(mergeProposalState(merged, server), server);
}

function hasOwnTitle(base: RecordFields | undefined, server: RecordFields): boolean {
  return (
    (base !== undefined && server.title !== base.title) ||
    server.title_renamed === true ||
    (server.generated_title ?? null) !== null ||
    server.archived === true ||
    (server.scheduled_for ?? null) !== null
  );
}

type ChatTitle = Partial<Chat> & Pick<Chat, "title" | "archived">;

/** The fields of a chat's head, merged. An archived chat is not pinned. */
export function mergeChatTitle(base: Chat | undefined, local: Chat, server: Chat): ChatTitle {
  const merged = mergeRecordValue(base, local, server) as Chat;
  const titledByFirstMessage =
    base?.first_message === null &&
    local.first_message !== null &&
    local.title !== base.title &&
    local.title_renamed !== true &&
    local.generated_title === undefined;
  const keepsServerTitle =
    titledByFirstMessage && (hasOwnTitle(base, server) || server.first_message !== null);
  return {
    title: keepsServerTitle ? server.title : merged.title,
    title_renamed: merged.title_renamed,
    generated_title: merged.generated_title,
    archived: merged.archived,
    pinned_at: merged.archived ? undefined : merged.pinned_at,
  };
}

/** The chat whose binding fields count, or null when two changes of the binding exclude each other. */
export function mergeChatBinding(base: Chat | undefined, local: Chat, server: Chat): Chat | null {
  const ours = local.session_ids;
  const theirs = server.session_ids;
  if (ours.length < theirs.length && isPrefixOf(ours, theirs)) {
    const startsOwnMove =
      local.pending_continuation !== null &&
      !structurallyEqual(local.pending_continuation, base?.pending_continuation);
    return startsOwnMove ? null : server;
  }
  if (!isPrefixOf(theirs, ours)) return null;
  if (ours.length > theirs.length) {
    const untouched = base && sameFields(base, server, ["active_session_id", "pending_continuation"]);
    return untouched ? local : null;
  }
  const merged: Record<string, unknown> = { ...server };
  for (const field of BINDING_MERGE_FIELDS) {
    if (structurallyEqual(local[field], base?.[field])) continue;
    const changedByBoth =
      !structurallyEqual(server[field], base?.[field]) && !structurallyEqual(server[field], local[field]);
    if (changedByBoth) return null;
    merged[field] = local[field];
  }
  const chat = merged as Chat;
  return sameFields(chat, local, BINDING_MERGE_FIELDS) ? local : chat;
}

/** The value with what either side counted of the first steps. */
export function mergeOnboardingUsage<T extends RecordFields>(value: T, other: RecordFields): T {
  const theirs = OnboardingUsageSchema.safeParse(other.onboarding_usage).data;
  if (!theirs) return value;
  const ours = OnboardingUsageSchema.safeParse(value.onboarding_usage).data;
  const onboarding_usage = ours
    ? {
        signed_in_at: Math.min(ours.signed_in_at, theirs.signed_in_at),
        milestones: union(theirs.milestones, ours.milestones),
        settled_cards: union(theirs.settled_cards, ours.settled_cards),
      }
    : theirs;
  return { ...value, onboarding_usage };
}

export type FirstRunUpdate = Partial<Omit<FirstRun, "version" | "organization_id" | "user_id">>;

/** The same object when the update does not apply: the first step is left once, whoever leaves it. */
export function applyFirstRunUpdate(firstRun: FirstRun, update: FirstRunUpdate): FirstRun {
  const updated = { ...firstRun, ...update };
  if ("onboarding_usage" in update) return FirstRunSchema.parse(mergeOnboardingUsage(updated, firstRun));
  return firstRun.step === "signIn" ? updated : firstRun;
}

/** Whether the write would only set a mark that the stored chat has, so that nothing is left to write. */
export function isSettledMarkWrite(
  operation: string,
  base: Chat | undefined,
  local: Chat,
  server: Chat,
): boolean {
  if (!base || !sameFields(server, base, CHAT_BINDING_FIELDS)) return false;
  if (operation === "result-seen")
    return local.result_seen && server.result_seen && differsOnlyIn(local, base, "result_seen");
  const [wanted, stored] = [readUpTo(local), readUpTo(server)];
  if (operation !== "thread-read" || !wanted || !stored || isLater(wanted, stored)) return false;
  return differsOnlyIn(local, base, "last_read_at", "last_read_place");
}
