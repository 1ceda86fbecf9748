/*
 * Keeps the sidebar's width and its folds in localStorage. The fold hooks read the stored value
 * into React state when they mount, and a toggle writes to both. A storage that throws does not
 * break the caller: the width functions report the error, and the fold functions go on quietly.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import { parseJson } from "@mivo/shared/values/json";
import { useState } from "react";

// How the person likes their sidebar: a matter of this computer, and of nobody else.

const WIDTH_KEY = "mivo.sidebar.width";
const COLLAPSED_PROJECTS_KEY = "mivo.sidebar.collapsedProjects";

/** The width that the person chose; null while they have not. */
export function readSidebarWidth(): number | null {
  try {
    const stored = localStorage.getItem(WIDTH_KEY) ?? "";
    // The whole text must be a plain decimal: "264" and "-5" pass, while "264px", "1e3" and the
    // empty text of a missing entry give null. Number alone would make 0 of the empty text. The
    // range is not checked here.
    return /^-?\d+(?:\.\d+)?$/.test(stored) ? Number(stored) : null;
  } catch (error) {
    reportHandledError(error, { site: "shell.sidebar-width.read" });
    return null;
  }
}

export function writeSidebarWidth(width: number): void {
  try {
    localStorage.setItem(WIDTH_KEY, String(width));
  } catch (error) {
    reportHandledError(error, { site: "shell.sidebar-width.write" });
  }
}

/** Without storage everything is open, and folds for as long as the page lives. */
function readFold(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function writeFold(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {}
}

const isText = (value: unknown) => typeof value === "string";

export function readCollapsedProjects(): readonly string[] {
  const stored = parseJson(readFold(COLLAPSED_PROJECTS_KEY) ?? "[]");
  // One entry that is no text discards the whole list: ["a", 1] reads as [].
  return Array.isArray(stored) && stored.every(isText) ? stored : [];
}

interface Fold {
  readonly isCollapsed: boolean;
  readonly toggle: () => void;
}

/**
 * `read` runs for the first drawing only, so what is stored later by others does not reach a
 * mounted component.
 */
function useFold(read: () => boolean, write: (isCollapsed: boolean) => void): Fold {
  const [isCollapsed, setIsCollapsed] = useState(read);
  return {
    isCollapsed,
    toggle() {
      write(!isCollapsed);
      setIsCollapsed(!isCollapsed);
    },
  };
}

export const useProjectCollapsed = (projectId: string): Fold =>
  useFold(
    () => readCollapsedProjects().includes(projectId),
    (isCollapsed) => {
      // Other windows fold projects, too.
      const others = readCollapsedProjects().filter((id) => id !== projectId);
      // The id is taken out before it is added, so it never stands twice: folding "a" in ["a",
      // "b"] stores ["b", "a"], and unfolding it stores ["b"].
      writeFold(COLLAPSED_PROJECTS_KEY, JSON.stringify(isCollapsed ? [...others, projectId] : others));
    },
  );

export type SidebarGroupName = "pinned" | "projects" | "teammates";

const groupKey = (group: SidebarGroupName) => `mivo.sidebar.group.${group}`;

/**
 * A missing entry, an unreadable storage or any other value counts as open.
 */
export const isGroupCollapsed = (group: SidebarGroupName): boolean =>
  readFold(groupKey(group)) === "collapsed";

export const useGroupCollapsed = (group: SidebarGroupName): Fold =>
  useFold(
    () => isGroupCollapsed(group),
    (isCollapsed) => writeFold(groupKey(group), isCollapsed ? "collapsed" : "expanded"),
  );
