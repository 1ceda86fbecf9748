/*
 * Puts together the text that tells a coworker who it is, what it knows and what binds it, when
 * the Runtime starts a chat itself. coworkerInstructions settles the person's language and wraps
 * the text; assemble gathers records and files and takes one of two forms, for work in a project's
 * thread or for any other chat. limitsTextOf supplies the part about limits and can be called on
 * its own. Nothing is kept between calls, so the text shows records and files as they are at that
 * moment.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import {
  assembleInstructions,
  buildThreadRules,
  type PersonSide,
  projectMemoryRules,
  threadRoleLine,
} from "@mivo/shared/coworkers/instructions/assemble";
import {
  joinParagraphs,
  LANGUAGE_NAMES,
  projectCredentialsInstructions,
} from "@mivo/shared/coworkers/instructions/fixed-blocks";
import type { Locale } from "@mivo/shared/i18n/locales";
import type { Chat } from "@mivo/shared/records/chat";
import type { Coworker } from "@mivo/shared/records/coworker";
import { inTellingOrder, limitsAsTold } from "@mivo/shared/records/limits-told";
import type { Project } from "@mivo/shared/records/project";
import type { Thread } from "@mivo/shared/records/thread";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import { withReplyLanguage } from "@mivo/shared/runtime/protocol/message-markers";
import { personSideOf } from "../account/person-side";
import type { RuntimeContext } from "../context";
import { coworkerFolder, leadsNowhere } from "../folders/own-folders";
import { isEmptyPolicy, type WorkPlace } from "../limits/binding-limits";
import { readMemory } from "../memory/project-memory";

// What a coworker is told where the Runtime starts its chat by itself: the same as where the person does.

interface Row<Value> {
  readonly id: string;
  readonly value: Value;
}

interface ChatToStart {
  readonly coworker: Row<Coworker>;
  readonly project: Row<Project> | null;
  /** The thread that it joins; "new" where it begins one, null for a chat outside threads. */
  readonly thread: Row<Thread> | "new" | null;
  /** The person's language, where it is known. */
  readonly locale?: Locale | undefined;
  /** It is about a change of the coworker. */
  readonly isChange?: boolean;
}

export function coworkerInstructions(context: RuntimeContext, chat: ChatToStart): string {
  const known = personSideOf(context);
  // The chat's own language goes before the one known of the person, and both the assembled text
  // and the reply language use the result.
  const person = { ...known, locale: chat.locale ?? known.locale };
  // The first message is not the person's own, so its language says nothing of theirs.
  return withReplyLanguage(assemble(context, chat, person), LANGUAGE_NAMES[person.locale]);
}

function assemble(
  context: RuntimeContext,
  { coworker, project, thread: place, isChange }: ChatToStart,
  person: PersonSide,
): string {
  const { directory } = context;
  const { id, value } = coworker;
  const folder = coworkerFolder(directory, id);
  // The order of the layers is the order in the text: the record's instructions, AGENTS.md,
  // memory.md, then the limits. A part that is missing stays in the list as "".
  const layers = [
    value.instructions ?? "",
    ...["AGENTS.md", "memory.md"].map((name) => readText(join(folder, name))),
    limitsTextOf(context, { coworker_id: id, project_id: project?.id ?? null }, isChange),
  ];
  const tasks = recordsWith<TrainedTask>(context, "trained_tasks", "coworker_id", id);
  // A chat outside threads gets the general form even in a project, and then isForProject is true.
  // Below this point there is a project, and a thread or the start of one.
  if (!project || place === null)
    return assembleInstructions({ layers, person, coworker, tasks, isForProject: project !== null });
  // A thread about to begin has no record yet, so it has no group, no lead, no other chats, and
  // only this coworker in it.
  const thread = place === "new" ? null : place;

  const memory = readMemory(context, project.id);
  const secrets = context.projectSecrets.configure({ action: "list", project_id: project.id });
  // The query below selects by user alone; this narrows the result to the same organization.
  const isOwn = (each: Row<Coworker>) => each.value.organization_id === value.organization_id;
  const coworkers = thread
    ? recordsWith<Coworker>(context, "coworkers", "user_id", value.user_id).filter(isOwn)
    : [coworker];
  const leadId = thread?.value.lead_coworker_id;
  // Falls back from name to id to null: a lead "ben" who is not among the coworkers is told as
  // "ben", and a thread without a lead gives null.
  const lead = coworkers.find((each) => each.id === leadId)?.value.name ?? leadId ?? null;
  return joinParagraphs(
    ...layers,
    projectMemoryRules(memory.ok ? memory.memory.text : ""),
    secrets.ok && "names" in secrets
      ? projectCredentialsInstructions(secrets.names, secrets.signInNames ?? [])
      : "",
    buildThreadRules({
      groupId: thread?.value.group_id ?? null,
      project,
      coworkerId: id,
      coworkers,
      tasks,
      person,
      chats: thread ? recordsWith<Chat>(context, "chats", "thread_id", thread.id) : [],
    }),
    threadRoleLine(value.name, lead),
  );
}

/** What a coworker is told of its limits in a place; "" where it has none outside projects. */
export function limitsTextOf(
  { directory, limits }: RuntimeContext,
  place: WorkPlace,
  isProposing = false,
): string {
  const own = inTellingOrder(limits.of(place));
  const standards = own.flatMap(({ id, value: { policy, adr_path } }) => {
    // Only a limit whose policy is there but empty goes on to have its text read from a file; the
    // others add nothing to the standards.
    if (!policy || !isEmptyPolicy(policy)) return [];
    // Without a path of its own, limit "l1" of coworker "ana" is looked for at
    // coworkers/ana/adrs/hard-limit-l1.md under the Runtime's directory.
    const text = readText(
      join(directory, adr_path ?? `coworkers/${place.coworker_id}/adrs/hard-limit-${id}.md`),
    );
    // An empty or missing file drops out here, though its limit stays in `own`.
    return text === "" ? [] : [text];
  });
  return limitsAsTold(own, standards, place.project_id, isProposing);
}

/** The records whose `member` has a value. The store holds only valid ones. */
function recordsWith<Value>(
  { database }: RuntimeContext,
  collection: string,
  member: string & keyof Value,
  wanted: string | null,
): readonly Row<Value>[] {
  // The comparison is IS and not =, because = with NULL matches no row: a `wanted` of null finds
  // records whose member is null or absent. Ordering by id keeps the text the same from one call
  // to the next.
  const rows = database
    .prepare<[string, string, string | null], { id: string; value_json: string }>(
      `SELECT id, value_json FROM app_records
       WHERE collection = ? AND value_json IS NOT NULL AND value_json ->> ? IS ? ORDER BY id`,
    )
    .all(collection, `$.${member}`, wanted);
  return rows.map(({ id, value_json }) => ({ id, value: JSON.parse(value_json) }));
}

/**
 * Text of only white space counts as none, while other text comes back untrimmed. An error that
 * leadsNowhere accepts gives ""; others are thrown, so a chat does not start with instructions
 * silently left out.
 */
function readText(path: string): string {
  try {
    const text = readFileSync(path, "utf8");
    return text.trim() === "" ? "" : text;
  } catch (error) {
    if (leadsNowhere(error)) return "";
    throw error;
  }
}
