import type { TrainedTask } from "@mivo/shared/records/trained-task";
import { useCallback, useEffect, useMemo, useState } from "react";
import { useTaskFilesRevision } from "../coworkers/file-text";
import { useStoreSelector } from "../hooks/use-store";
import { readAgentFile } from "../runtime/agent-files";
import { onAppDataReset } from "../stores/lifecycle";
import { type RecordRow, trainedTasksStore } from "../stores/records";
import { firstSentence, parseSkillText, type SkillText, skillPath } from "./skill-file";

// What a coworker has learned to do, as its skill files tell it.

type TaskRow = RecordRow<"trained_tasks">;
/** By task; null where the file could not be read. */
type TaskViews = ReadonlyMap<string, SkillText | null>;

export interface TaskItem {
  readonly id: string;
  readonly task: TrainedTask;
  readonly name: string;
  readonly description: string | null;
  readonly steps: readonly string[];
}

/** The tasks by name. One whose file tells none goes by its description or else by its skill. */
function taskPanelItems(tasks: readonly TaskRow[], views: TaskViews): readonly TaskItem[] {
  return tasks
    .map(({ id, value: task }): TaskItem => {
      const { name = null, description = null, steps = [] } = views.get(id) ?? {};
      const shownName = name ?? (description === null ? null : firstSentence(description)) ?? task.skill;
      return { id, task, name: shownName, description, steps };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}

const pathOf = ({ value }: TaskRow) => skillPath(value.coworker_id, value.skill);

/** What was read last, by path: it stands while the files are read again. */
let readSkills = new Map<string, SkillText | null>();
onAppDataReset(() => {
  readSkills = new Map();
});

async function readTaskViews(tasks: readonly TaskRow[]): Promise<TaskViews> {
  const skills = readSkills;
  const views = tasks.map(async (task) => {
    const reply = await readAgentFile(pathOf(task));
    const view = reply.ok ? parseSkillText(reply.text) : null;
    skills.set(pathOf(task), view);
    return [task.id, view] as const;
  });
  return new Map(await Promise.all(views));
}

const knownViews = (tasks: readonly TaskRow[]): TaskViews =>
  new Map(tasks.map((task) => [task.id, readSkills.get(pathOf(task)) ?? null]));

interface ReadViews {
  readonly views: TaskViews;
  readonly loading: boolean;
}

/** Reads the tasks' files, and again whenever the tasks or their files may have changed. */
function useTaskViews(tasks: readonly TaskRow[]): ReadViews {
  const revision = useTaskFilesRevision();
  const [read, setRead] = useState<{
    readonly tasks: readonly TaskRow[];
    readonly revision: number;
    readonly views: TaskViews;
  }>();
  useEffect(() => {
    let isCurrent = true;
    void readTaskViews(tasks).then((views) => {
      if (isCurrent) setRead({ tasks, revision, views });
    });
    return () => {
      isCurrent = false;
    };
  }, [tasks, revision]);
  return useMemo(() => {
    const isRead = tasks.length === 0 || (read?.tasks === tasks && read.revision === revision);
    return { views: isRead && read ? read.views : knownViews(tasks), loading: !isRead };
  }, [tasks, revision, read]);
}

interface CoworkerTasks {
  readonly items: readonly TaskItem[];
  readonly loading: boolean;
}

export function useCoworkerTasks(coworkerId: string | null): CoworkerTasks {
  const ofCoworker = useCallback(
    (rows: readonly TaskRow[]) => rows.filter(({ value }) => value.coworker_id === coworkerId),
    [coworkerId],
  );
  const tasks = useStoreSelector(trainedTasksStore, ofCoworker);
  const { views, loading } = useTaskViews(tasks);
  return useMemo(() => ({ items: taskPanelItems(tasks, views), loading }), [tasks, views, loading]);
}
