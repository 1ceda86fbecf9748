/*
 * Works out which folder a schedule runs in, asks the runtime whether it can be used there, and
 * shows a note with a way to choose again. useScheduleFolder settles the path and has it checked,
 * and its result is what ScheduleFolderErrorNote takes as props. The check runs when the client,
 * task, place or path changes, and again whenever a folder is picked.
 */
import type { SchedulePlace } from "@mivo/shared/records/task-schedules";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { useEffect, useState } from "react";
import { folderLabel, isChatScratchFolder } from "../../coworkers/folder-label";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { onFolderPicked } from "../../runtime/folder-picked";
import { pickFolder } from "../../runtime/folders";
import { useRuntimeClient } from "../../stores/current-runtime";
import { saveRecord } from "../../stores/record-write";
import { type RecordRow, useProjects } from "../../stores/records";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";

/**
 * Null covers both a usable folder and failures that say nothing about the folder.
 */
type FolderError = "path_not_found" | "forbidden" | null;

/** Why a schedule cannot run in its folder. */
export async function scheduleFolderError(
  client: RuntimeCaller,
  task_id: string,
  place: SchedulePlace,
): Promise<FolderError> {
  // For a schedule outside projects, project_id is left out altogether rather than sent as null.
  const sync_provider = {
    ...({ kind: "schedule", task_id } as const),
    ...(place !== null && { project_id: place }),
  };
  const result = await client.call(folderTools.workspace_inspect, { sync_provider });
  const code = result.ok ? null : result.error.code;
  // Other error codes become null, so a failed call for another reason does not blame the folder.
  return code === "path_not_found" || code === "forbidden" ? code : null;
}

function useFolderError(taskId: string, place: SchedulePlace, folder: string | undefined): FolderError {
  const client = useRuntimeClient();
  // The error is kept together with the folder it was found for, so that it can be matched on
  // return.
  const [found, setFound] = useState<{ readonly folder: string; readonly error: FolderError }>();
  useEffect(() => {
    if (!client || folder === undefined) return;
    let latest: object | null = null;
    const check = () => {
      // A fresh object marks each check. If a second check starts before the first has answered,
      // latest no longer equals the first one's object and its late answer is dropped.
      const own = {};
      latest = own;
      void scheduleFolderError(client, taskId, place).then((error) => {
        if (latest === own) setFound({ folder, error });
      });
    };
    check();
    const stopHearing = onFolderPicked(check);
    // Clearing latest makes answers still under way count for nothing after an unmount or a change
    // of folder.
    return () => {
      latest = null;
      stopHearing();
    };
  }, [client, taskId, place, folder]);
  // Right after a change of folder, found still holds the old one; the comparison hides that error
  // until the new check answers.
  return found !== undefined && found.folder === folder ? found.error : null;
}

interface ScheduleFolder {
  readonly project: RecordRow<"projects"> | undefined;
  /** Undefined for a folder that always is there. */
  readonly path: string | undefined;
  readonly error: FolderError;
}

/** The folder in which a schedule runs: its own, or that of its project. */
export function useScheduleFolder(
  taskId: string,
  place: SchedulePlace,
  folder: string | undefined,
): ScheduleFolder {
  const project = useProjects().find(({ id }) => id === place);
  // The schedule's own folder wins over the project's.
  const own = folder ?? project?.value.folder;
  // An undefined path means that no check is made and no note is shown.
  const path = own === undefined || isChatScratchFolder(own) ? undefined : own;
  return { project, path, error: useFolderError(taskId, place, path) };
}

/** Says that a schedule cannot run in its folder, and lets the person choose that again. */
export function ScheduleFolderErrorNote({ project, path, error }: ScheduleFolder) {
  const { text } = useI18n();
  if (error === null || path === undefined) return null;
  const isMissing = error === "path_not_found";
  // A missing folder is replaced by saving a new path in the project, so without a project there
  // is no button.
  const canChoose = !featureOff("nativePicker") && !featureOff("trust") && (!isMissing || project);
  // Here the text asks the person to choose the folder, which is pointless where they cannot.
  if (!isMissing && !canChoose) return null;
  async function choose() {
    const picked = await pickFolder(undefined, path);
    // Only a missing folder changes the project record. For a forbidden one the pick itself is all
    // that is done here.
    if (!picked.ok || picked.path === null || !isMissing || !project) return;
    const { id, value } = project;
    await saveRecord("projects", id, { ...value, folder: picked.path }, value);
  }
  return (
    <div className="flex flex-col items-start gap-space-8">
      <AlertLine>
        {isMissing
          ? text("skills.schedule.folderMissing", { folder: folderLabel(path) })
          : text("skills.schedule.chooseFolder", { folder: path })}
      </AlertLine>
      {canChoose && (
        <Button variant="secondary" size="sm" track="errors.folder.chooseAgain" onClick={() => void choose()}>
          {text("errors.folder.chooseAgain")}
        </Button>
      )}
    </div>
  );
}
