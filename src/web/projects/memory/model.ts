import type { MemoryNote, ProjectMemory } from "@mivo/shared/runtime/project-memory";
import { useEffect, useRef, useState } from "react";
import { featureOff } from "../../device/bridge";
import { projectMemoryRequest } from "../../runtime/project-requests";
import { useRuntimeClient } from "../../stores/current-runtime";

export type StoredNote = ProjectMemory["sections"][number]["notes"][number];

export interface MemoryTopic {
  readonly heading: string;
  readonly notes: readonly StoredNote[];
  /** What people have written there themselves. */
  readonly other: string;
}

interface MemoryTopics {
  readonly preface: string;
  readonly topics: readonly MemoryTopic[];
}

/** The memory as it is shown: what stands under the same heading in several places belongs together. */
export function splitMemoryTopics({ text, sections }: ProjectMemory): MemoryTopics {
  const topics = new Map<string, { readonly notes: StoredNote[]; readonly others: string[] }>();
  for (const section of sections) {
    const { heading, notes } = section;
    const topic = topics.get(heading) ?? { notes: [], others: [] };
    topics.set(heading, topic);
    topic.notes.push(...notes);
    topic.others.push(textBesideNotes(text, section));
  }
  return {
    preface: text.slice(0, sections[0]?.start).trim(),
    topics: [...topics].map(([heading, { notes, others }]) => ({
      heading,
      notes,
      other: others.filter(Boolean).join("\n\n"),
    })),
  };
}

function textBesideNotes(text: string, { start, end, notes }: ProjectMemory["sections"][number]): string {
  const headingEnd = text.indexOf("\n", start);
  const from = headingEnd === -1 || headingEnd >= end ? end : headingEnd + 1;
  const starts = [from, ...notes.map((note) => note.end)];
  return starts
    .map((piece, index) => text.slice(piece, notes[index]?.start ?? end))
    .join("")
    .trim();
}

export const hasWords = ({ notes, other }: MemoryTopic): boolean => notes.length > 0 || other !== "";

/** Away from the project's computer one can only read, so nothing is shown where there is nothing to read. */
export function memoryTabShown(memory: ProjectMemory | null): boolean {
  if (!featureOff("localHost")) return true;
  if (!memory) return false;
  const { preface, topics } = splitMemoryTopics(memory);
  return preface !== "" || topics.some(hasWords);
}

/** What the person writes down now. */
export const personNote = (text: string): MemoryNote => ({
  text: text.trim(),
  source: "person",
  at: new Date().toISOString(),
});

export interface ProjectMemoryState {
  /** Null until it is read. */
  readonly memory: ProjectMemory | null;
  readonly failed: boolean;
  readonly replace: (memory: ProjectMemory) => void;
  readonly retry: () => void;
}

type Read = Pick<ProjectMemoryState, "memory" | "failed">;

/** What the coworkers of a project know, read once for each connection. Rebuild what uses it for another project. */
export function useProjectMemory(projectId: string): ProjectMemoryState {
  const client = useRuntimeClient();
  const [tries, setTries] = useState(0);
  const [read, setRead] = useState<Read>({ memory: null, failed: false });
  /** Counts what would make an answer under way outdated. */
  const changes = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another try reads anew.
  useEffect(() => {
    changes.current += 1;
    const own = changes.current;
    void projectMemoryRequest(projectId, undefined, client).then((reply) => {
      if (own !== changes.current) return;
      // Somebody may be writing in what was read before.
      setRead((before) =>
        reply.ok
          ? { memory: reply.memory, failed: false }
          : { memory: before.memory, failed: !before.memory },
      );
    });
    return () => {
      changes.current += 1;
    };
  }, [projectId, client, tries]);
  return {
    ...read,
    replace(memory) {
      changes.current += 1;
      setRead({ memory, failed: false });
    },
    retry() {
      setRead({ memory: null, failed: false });
      setTries((count) => count + 1);
    },
  };
}
