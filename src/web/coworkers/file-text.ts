import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useCallback, useEffect, useState } from "react";
import { useStore } from "../hooks/use-store";
import { readAgentFile } from "../runtime/agent-files";
import { onAppDataReset } from "../stores/lifecycle";

// The files of coworkers, as screens show them.

/** Where a coworker's AGENTS.md is read. */
export const instructionsFile = (coworkerId: string): string => `coworkers/${coworkerId}/AGENTS.md`;

const taskFilesRevision = createExternalStore(0);
/** Changes whenever files of trained tasks may have changed. */
export const useTaskFilesRevision = (): number => useStore(taskFilesRevision);
export const bumpTaskFilesRevision = (): void => taskFilesRevision.set(taskFilesRevision.getSnapshot() + 1);

/** What the files held last: a screen that somebody comes back to stands at once. */
const lastTexts = new Map<string, string | null>();
onAppDataReset(() => lastTexts.clear());

interface FileText {
  readonly text: string | null | undefined;
  readonly failed: boolean;
  readonly retry: () => void;
}

/** A file's text, read again whenever `reloadKey` changes; null where there is no such file. */
export function useFileText(path: string, reloadKey: unknown): FileText {
  const [stored, setStored] = useState<{ readonly path: string; readonly text: string | null }>();
  const [failedPath, setFailedPath] = useState<string | null>(null);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the file is read again when either of these changes
  useEffect(() => {
    let isCurrent = true;
    void readAgentFile(path).then((reply) => {
      if (!isCurrent) return;
      const isRead = reply.ok || reply.error === "not_found";
      if (isRead) {
        const text = reply.ok ? reply.text : null;
        lastTexts.set(path, text);
        setStored({ path, text });
      }
      setFailedPath(isRead ? null : path);
    });
    return () => {
      isCurrent = false;
    };
  }, [path, reloadKey, attempt]);
  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  const text = stored?.path === path ? stored.text : lastTexts.get(path);
  return { text, failed: failedPath === path, retry };
}
