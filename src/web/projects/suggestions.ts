/*
 * Turns the folders that AI apps have worked in into suggestions for a project, and narrows them
 * for display. `useProjectSuggestions` reads the candidates through the runtime client, leaves out
 * folders that are projects already and has the rest labelled by
 * `folderSuggestionsFromCandidates`. The filter functions need no hook and work on the finished
 * list. A result is stored with the client that it came from, so that after a change of client it
 * counts as not read.
 */
import type { ProjectCandidate } from "@mivo/shared/runtime/protocol/tools/folders";
import { useEffect, useMemo, useState } from "react";
import { featureOff } from "../device/bridge";
import { aiAppName } from "../engines/apps/names";
import { type I18n, useI18n } from "../i18n/use-i18n";
import { logLine } from "../report/crash";
import { useRuntimeClient } from "../stores/current-runtime";
import { useProjects } from "../stores/records";
import { listProjectCandidates } from "../sync/session-readers";

/** A folder that a person's AI apps have worked in, offered as a project. */
export interface FolderSuggestion {
  readonly name: string;
  /**
   * The path as it was reported, which a selection is compared with; the name and the label are
   * derived from it.
   */
  readonly folder: string;
  readonly pathLabel: string;
  /** The names of the AI apps. */
  readonly engine: string;
  readonly when: string;
  readonly chatCount: number;
}

export const FOLDER_SUGGESTIONS_SHOWN = 5;

/**
 * Splits at both kinds of slash, whatever system the page runs on, and drops empty parts: "/b/Two"
 * gives "b" and "Two".
 */
const segmentsOf = (path: string): readonly string[] => path.split(/[\\/]+/).filter(Boolean);

/** "" for the root of a disk. */
export const folderName = (path: string): string => segmentsOf(path).at(-1) ?? "";

/**
 * The last three parts at most: "/home/mia/Docs/One" gives "mia › Docs › One".
 */
export const folderBreadcrumb = (path: string): string => segmentsOf(path).slice(-3).join(" › ");

/**
 * Keeps the order of the candidates, which decides what stands within the limit. A path without a
 * name is left out.
 */
export const folderSuggestionsFromCandidates = (
  candidates: readonly ProjectCandidate[],
  now: Date,
  formatWhen: I18n["formatWhen"],
): readonly FolderSuggestion[] =>
  candidates
    .map(({ path, harnesses, last_used_at, session_count }) => ({
      name: folderName(path),
      folder: path,
      pathLabel: folderBreadcrumb(path),
      engine: harnesses.map(aiAppName).join(", "),
      when: formatWhen(new Date(last_used_at), now),
      chatCount: session_count,
    }))
    .filter(({ name }) => name !== "");

/**
 * Searches the label, not the full path: for "/home/mia/Docs/One", "docs" matches and "home" does
 * not.
 */
export function matchesFolderSuggestion({ name, pathLabel }: FolderSuggestion, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  return [name, pathLabel].some((label) => label.toLowerCase().includes(wanted));
}

/** What the list shows. Without a query the selected folder is always among it. */
export function filterFolderSuggestions(
  list: readonly FolderSuggestion[],
  query: string,
  expanded: boolean,
  selected: string | null,
): readonly FolderSuggestion[] {
  if (query.trim() !== "") return list.filter((suggestion) => matchesFolderSuggestion(suggestion, query));
  const limit = expanded ? list.length : FOLDER_SUGGESTIONS_SHOWN;
  // The selected folder keeps its place in the order: at index 6, with a limit of 5, it becomes
  // the sixth row.
  return list.filter(({ folder }, index) => index < limit || folder === selected);
}

interface Candidates {
  /**
   * Only compared by identity, to tell whose answer this is.
   */
  readonly client: unknown;
  /** Null where they could not be read. */
  readonly list: readonly ProjectCandidate[] | null;
}

interface ProjectSuggestions {
  readonly suggestions: readonly FolderSuggestion[];
  readonly failed: boolean;
  readonly loading: boolean;
}

/** The folders that could become a project, read once for each connection. */
export function useProjectSuggestions(): ProjectSuggestions {
  const { formatWhen } = useI18n();
  const runtime = useRuntimeClient();
  // Elsewhere than on the project's own computer the folders are browsed.
  const client = featureOff("localHost") ? null : runtime;
  const [read, setRead] = useState<Candidates | null>(null);
  useEffect(() => {
    if (!client) return;
    const reading = new AbortController();
    void listProjectCandidates(client, reading.signal).then((answer) => {
      // An answer for a former client, or after unmounting, must not overwrite the state.
      if (reading.signal.aborted) return;
      if (!answer.ok) {
        const { code, message } = answer.error;
        logLine(`project suggestions failed: code=${code} message=${message}`);
      }
      // A failure is stored too, as a null list; otherwise `loading` would never end.
      setRead({ client, list: answer.ok ? answer.data : null });
    });
    return () => reading.abort();
  }, [client]);

  // Right after a change of client, `read` still holds the old answer until the new one comes.
  const current = read?.client === client ? read : null;
  const list = current?.list;
  const projects = useProjects();
  const suggestions = useMemo(() => {
    const taken = new Set(projects.map(({ value }) => value.folder));
    // Paths are compared exactly as they are written.
    const free = (list ?? []).filter(({ path }) => !taken.has(path));
    return folderSuggestionsFromCandidates(free, new Date(), formatWhen);
  }, [list, projects, formatWhen]);
  // The list is null after a failure but undefined before an answer, so the strict comparison
  // matters. Without a client the result is neither failed nor loading, just empty.
  return { suggestions, failed: current?.list === null, loading: client !== null && current === null };
}
