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
import { useProjects } from "../../stores/records";
import { Button } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";

type FolderError = "path_not_found" | "forbidden" | null;

/** Why a schedule cannot run in its folder. */
export async function scheduleFolderError(
  client: RuntimeCaller,
  task_id: string,
  place: SchedulePlace,
): Promise<FolderError> {
  const sync_provider = {
    ...({ kind: "schedule", task_id } as const),
    ...(place !== null && { project_id: place }),
  };
  const result = await client.call(folderTools.workspace_inspect, { sync_provider });
  const code = result.ok ? null : result.error.code;
  return code === "path_not_found" || code === "forbidden" ? code : null;
}

function useFolderError(taskId: string, place: SchedulePlace, folder: string | undefined): FolderError {
  const client = useRuntimeClient();
  const [found, setFound] = useState<{ readonly folder: string; readonly error: FolderError }>();
  useEffect(() => {
    if (!client || folder === undefined) return;
    let latest: object | null = null;
    const check = () => {
      const own = {};
      latest = own;
      void scheduleFolderError(client, taskId, place).then((error) => {
        if (latest === own) setFound({ folder, error });
      });
    };
    check();
    const stopHearing = onFolderPicked(check);
    return () => {
      latest = null;
      stopHearing();
    };
  }, [client, taskId, place, folder]);
  return found !== undefined && found.folder === folder ? found.error : null;
}

interface ScheduleFolderErrorNoteProps {
  readonly taskId: string;
  readonly place: SchedulePlace;
  /** Where a schedule outside projects runs. */
  readonly folder: string | undefined;
}

/** Says that a schedule cannot run in its folder, and lets the person choose that again. */
export function ScheduleFolderErrorNote({ taskId, place, folder }: ScheduleFolderErrorNoteProps) {
  const { text } = useI18n();
  const project = useProjects().find(({ id }) => id === place);
  const path = folder ?? project?.value.folder;
  const checked = path === undefined || isChatScratchFolder(path) ? undefined : path;
  const error = useFolderError(taskId, place, checked);
  if (error === null || checked === undefined) return null;
  if (error === "path_not_found")
    return place === null ? (
      <AlertLine>{text("skills.schedule.folderMissing", { folder: folderLabel(checked) })}</AlertLine>
    ) : null;
  if (featureOff("nativePicker") || featureOff("trust")) return null;
  return (
    <div className="flex flex-col items-start gap-space-8">
      <AlertLine>{text("skills.schedule.chooseFolder", { folder: checked })}</AlertLine>
      <Button
        variant="secondary"
        size="sm"
        track="errors.folder.chooseAgain"
        onClick={() => void pickFolder(undefined, checked)}
      >
        {text("errors.folder.chooseAgain")}
      </Button>
    </div>
  );
}
