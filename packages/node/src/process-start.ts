import { readFileSync } from "node:fs";

/**
 * When a process began, as its system counts; null when none has this id. Ids are given away again, so that only both
 * together tell which process is meant. Beyond Linux nothing tells it without starting a program: it is "" there.
 */
export function processStart(pid: number): string | null {
  if (process.platform !== "linux") return isTaken(pid) ? "" : null;
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The program's name stands in brackets and may hold anything.
    return stat.slice(stat.lastIndexOf(")") + 2).split(" ")[19] ?? null;
  } catch {
    return null;
  }
}

function isTaken(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // Another person's process refuses the signal.
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}
