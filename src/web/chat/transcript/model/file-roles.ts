import { toolKind } from "@mivo/shared/tools/classify";
import { pathFieldCut, toolInputPaths } from "../../tools/facts";
import { isAbsolutePath, isWindowsPath, joinCwdPath, relativeSegments } from "../../tools/file-places";
import type { FileRole } from "./model";

/** Whose session it is, and which folders it has. */
export interface SessionPlace {
  readonly coworkerId: string;
  /** Where it works for a project; null outside any. */
  readonly projectFolder: string | null;
  /** The coworker's own folder; null until it is known. */
  readonly appFolder: string | null;
  readonly helper: boolean;
}

const MEMORY_FOLDERS = ["memory", "memories"];
const INSTRUCTION_FOLDERS = ["rules", "instructions"];
const INSTRUCTION_FILES = [
  "agents.md",
  "agent.md",
  "claude.md",
  "gemini.md",
  "copilot-instructions.md",
  ".cursorrules",
  ".windsurfrules",
];

/** What a file in a coworker's own folder is for, by its path there. */
export function fileRole(path: readonly string[]): FileRole | null {
  const folders = path.map((segment) => segment.toLowerCase());
  const file = folders.pop() ?? "";
  const isIn = (names: readonly string[]) => folders.some((folder) => names.includes(folder));
  if (isIn(["skills"])) return "skill";
  if (isIn(["adrs"]) || file.startsWith("hard-limit")) return "limit";
  if (file === "memory.md" || isIn(MEMORY_FOLDERS)) return "memory";
  if (INSTRUCTION_FILES.includes(file) || isIn(INSTRUCTION_FOLDERS)) return "instructions";
  return null;
}

/** What a call changed of the coworker's own files; null when it changed anything else as well. */
export function internalFileRole(
  place: SessionPlace | null,
  engine: string,
  tool: string,
  input: string,
  cwd: string,
): FileRole | null {
  const appFolder = place?.appFolder;
  if (!appFolder || toolKind(engine, tool) !== "editFiles" || pathFieldCut(input)) return null;
  const roles = toolInputPaths(tool, input).map((written) => {
    const path = joinCwdPath(cwd, written);
    if (!isAbsolutePath(path)) return null;
    const below = relativeSegments(path, appFolder, isWindowsPath(path, appFolder));
    const role = below && below.length > 0 ? fileRole(below) : null;
    return role === "limit" && !place.helper ? null : role;
  });
  return roles.includes(null) ? null : (roles[0] ?? null);
}
