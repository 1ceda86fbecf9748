import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { useEffect, useState } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { useRuntimeClient } from "../../stores/current-runtime";
import type { BannerSpec } from "../../ui/banner-spec";

const SYNC_CONFLICT_POLL_MS = 20_000;
const NONE: readonly string[] = [];

type WorkspaceKind = "chat" | "project";

/** The second versions of files in the folder; null where that cannot be told just now. */
async function inspectSyncConflicts(
  client: RuntimeCaller,
  kind: WorkspaceKind,
  id: string,
): Promise<readonly string[] | null> {
  const request = { workspace: { kind, id }, sync_conflicts: true } as const;
  const result = await client.call(folderTools.workspace_inspect, request);
  if (result.ok) return result.data.conflicts ?? NONE;
  const { code } = result.error;
  return code === "forbidden" || code === "path_not_found" || code === "value_too_large" ? NONE : null;
}

/** Follows the second versions that a sync service leaves in a folder; a missing id follows none. */
export function useSyncConflicts(kind: WorkspaceKind, id: string | null): readonly string[] {
  const client = useRuntimeClient();
  const place = id === null ? null : `${kind} ${id}`;
  const [found, setFound] = useState({ place, conflicts: NONE });
  useEffect(() => {
    if (!client || id === null) return;
    let isOver = false;
    const poll = async () => {
      const conflicts = await inspectSyncConflicts(client, kind, id);
      if (isOver || conflicts === null) return;
      setFound((known) =>
        known.place === place && known.conflicts.join("\n") === conflicts.join("\n")
          ? known
          : { place, conflicts },
      );
    };
    const look = () => void poll();
    look();
    const timer = setInterval(look, SYNC_CONFLICT_POLL_MS);
    window.addEventListener("focus", look);
    return () => {
      isOver = true;
      clearInterval(timer);
      window.removeEventListener("focus", look);
    };
  }, [client, kind, id, place]);
  return found.place === place ? found.conflicts : NONE;
}

export function syncConflictBanner(conflicts: readonly string[], text: I18n["text"]): BannerSpec | null {
  const [file, ...others] = conflicts;
  if (file === undefined) return null;
  return {
    tone: "neutral",
    icon: "triangle-alert",
    title:
      others.length === 0
        ? text("chat.syncConflict.title", { file })
        : text("chat.syncConflict.titleMany", { count: conflicts.length }),
    detail: text("chat.syncConflict.body"),
  };
}
