import { randomUUID } from "node:crypto";
import { closeSync, fstatSync, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { inFolderSync, openRealSync } from "@mivo/node/real-folder";
import { replaceFileSync } from "@mivo/node/replace-file";
import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import {
  type MemoryEdit,
  MemoryEditSchema,
  type ProjectMemory,
  type ProjectMemoryReply,
} from "@mivo/shared/runtime/project-memory";
import { type MemoryNoteRequest, REJECTED, type StateResult } from "@mivo/shared/runtime/state-requests";
import type { RuntimeContext } from "../context";
import { recordedFolder } from "../folders/recorded-folder";
import { isWithin } from "../folders/work-folders";
import { Refusal, refuse } from "../refusal";
import { editMemory, parseMemory } from "./memory-file";

const FILE = "MEMORY.md";
/** Coworkers read all of it at the start of each thread; what is longer is no list of notes. */
const MAX_BYTES = 1024 * 1024;
/** How often a change begins anew when somebody else changes the file at the same moment. */
const TRIES = 5;

const EMPTY = Buffer.alloc(0);

interface MemoryFile {
  /** The file itself, wherever a link leads within the project. */
  readonly path: string;
  readonly content: Buffer;
  /** Null for one that does not exist yet. */
  readonly mode: number | null;
}

/** What the project's coworkers know. */
export const readMemory = (context: RuntimeContext, projectId: string): ProjectMemoryReply =>
  answer(context, projectId, ({ content }) => parseMemory(content));

/** Changes one note and keeps everything else in the file as it is. */
export const changeMemory = (
  context: RuntimeContext,
  projectId: string,
  edit: MemoryEdit,
): ProjectMemoryReply =>
  answer(context, projectId, (file, folder) => {
    for (let tries = 0; tries < TRIES; tries += 1) {
      const next = editMemory(file.content, edit);
      if (next === file.content || replaceMemory(folder, file, next)) return parseMemory(next);
      file = openMemory(folder);
    }
    throw new Error("The memory changes all the time");
  });

/**
 * Takes a note that a coworker wants to be kept: the lead of a thread writes into the memory, what the others have found
 * out waits for the person.
 */
export function takeMemoryNote(
  context: RuntimeContext,
  session: string,
  { id, section, text }: MemoryNoteRequest,
): StateResult {
  const rejected: StateResult = { id, status: "rejected", reason: REJECTED.request };
  const { records, now } = context;
  const chat = records.read("chats", context.sessions.placeOf(session)?.id ?? "")?.value;
  if (!chat?.project_id) return rejected;
  const { project_id, coworker_id: source, organization_id, user_id } = chat;
  const note = { text, source, at: new Date(now()).toISOString() };
  const edit = MemoryEditSchema.safeParse({ section, note }).data;
  if (!edit || source === "person") return rejected;

  const thread = records.read("threads", chat.thread_id ?? "")?.value;
  if (thread?.lead_coworker_id !== source) {
    const suggestion: MemorySuggestion = {
      version: 1,
      organization_id,
      user_id,
      project_id,
      section: edit.section,
      ...note,
    };
    if (!isSuggested(context, suggestion)) records.write("memory_suggestions", randomUUID(), suggestion);
    return { id, status: "stored" };
  }
  const read = readMemory(context, project_id);
  if (read.ok && holdsNote(read.memory, edit.section, note)) return { id, status: "applied" };
  const { ok } = changeMemory(context, project_id, edit);
  return ok ? { id, status: "applied" } : rejected;
}
type Words = Pick<MemorySuggestion, "text" | "source">;
const saysTheSame = (one: Words, other: Words) => one.text === other.text && one.source === other.source;

const holdsNote = ({ sections }: ProjectMemory, heading: string, note: Words): boolean =>
  sections.some(
    (section) => section.heading === heading && section.notes.some((own) => saysTheSame(own, note)),
  );

function isSuggested({ records }: RuntimeContext, wanted: MemorySuggestion): boolean {
  const { project_id, section } = wanted;
  const waiting = records.known("memory_suggestions", { project_id, section });
  return waiting.some(({ value }) => saysTheSame(value, wanted));
}

function answer(
  context: RuntimeContext,
  projectId: string,
  work: (file: MemoryFile, folder: string) => ProjectMemory,
): ProjectMemoryReply {
  try {
    const folder = realpathSync(recordedFolder(context, "projects", projectId));
    return { ok: true, memory: work(openMemory(folder), folder) };
  } catch (error) {
    if (error instanceof Refusal && error.code === "path_not_found")
      return { ok: false, error: "cwd_missing" };
    if (error instanceof Refusal) return { ok: false, error: "refused" };
    context.log("warn", "A project's memory could not be read or changed", { error: String(error) });
    return { ok: false, error: "failed" };
  }
}

function openMemory(folder: string): MemoryFile {
  const own = join(folder, FILE);
  if (!statSync(own, { throwIfNoEntry: false })) return { path: own, content: EMPTY, mode: null };
  const path = realpathSync(own);
  if (!isWithin(folder, path)) refuse("forbidden", "The file lies outside the folder");
  const file = openRealSync(path);
  try {
    const stats = fstatSync(file);
    if (!stats.isFile() || stats.size > MAX_BYTES) refuse("forbidden", "This is no list of notes");
    const content = readFileSync(file);
    // Text of two bytes a character, or no text at all.
    if (content.includes(0)) refuse("forbidden", "The file is no plain text");
    return { path, content, mode: stats.mode & 0o777 };
  } finally {
    closeSync(file);
  }
}

/** False when somebody else has changed the file since it was read. */
const replaceMemory = (folder: string, { path, content, mode }: MemoryFile, next: Buffer): boolean =>
  inFolderSync(dirname(path), (own) =>
    replaceFileSync(join(own, basename(path)), next, {
      ...(mode !== null && { mode }),
      mayReplace: () => openMemory(folder).content.equals(content),
    }),
  );
