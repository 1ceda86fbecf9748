import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import { type MemoryEdit, MemoryEditSchema } from "@mivo/shared/runtime/project-memory";
import { useRef, useState } from "react";
import { projectMemoryRequest } from "../../runtime/project-requests";
import { removeRecord } from "../../stores/record-write";
import { toggleErrorToast } from "../../ui/toasts";
import type { ProjectMemoryState } from "./model";

export const isValidEdit = (edit: MemoryEdit): boolean => MemoryEditSchema.safeParse(edit).success;

/** Makes one change at a time. What could not be saved can be tried again as it was. */
export function useMemoryChanges(projectId: string, { replace }: Pick<ProjectMemoryState, "replace">) {
  const isRunning = useRef(false);
  const [isSaving, setIsSaving] = useState(false);

  async function once(change: () => Promise<boolean>): Promise<boolean | null> {
    if (isRunning.current) return null;
    isRunning.current = true;
    setIsSaving(true);
    try {
      return await change();
    } finally {
      isRunning.current = false;
      setIsSaving(false);
    }
  }

  async function write(edit: MemoryEdit): Promise<boolean> {
    const reply = await projectMemoryRequest(projectId, edit);
    if (reply.ok) replace(reply.memory);
    return reply.ok;
  }

  async function run(change: () => Promise<boolean>, done?: () => void): Promise<void> {
    const ok = await once(change);
    if (ok === null) return;
    toggleErrorToast(
      ok,
      { key: "project.memory.failedTitle" },
      {
        key: `memory:${projectId}`,
        detail: { key: "project.memory.failed" },
        retry: () => void run(change, done),
      },
    );
    if (ok) done?.();
  }

  /** Writes the suggested note as its coworker wrote it, unless it is there already. */
  async function accept(
    id: string,
    { section: heading, text, source, at }: MemorySuggestion,
  ): Promise<boolean> {
    const read = await projectMemoryRequest(projectId);
    if (!read.ok) return false;
    const isThere = read.memory.sections.some(
      (section) =>
        section.heading === heading &&
        section.notes.some((note) => note.text === text && note.source === source && note.at === at),
    );
    if (isThere) replace(read.memory);
    else if (!(await write({ section: heading, note: { text, source, at } }))) return false;
    return removeRecord("memory_suggestions", id);
  }

  return {
    isSaving,
    save: (edit: MemoryEdit, done: () => void) => run(() => write(edit), done),
    remove: async (edit: MemoryEdit) => (await once(() => write(edit))) === true,
    accept: (id: string, suggestion: MemorySuggestion) => run(() => accept(id, suggestion)),
    dismiss: (id: string) => run(() => removeRecord("memory_suggestions", id)),
  };
}
export type MemoryChanges = ReturnType<typeof useMemoryChanges>;
