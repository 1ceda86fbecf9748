import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { logReducer } from "../../stores/event-log";
import { Icon } from "../../ui/icon";
import { LocalPathLink } from "../markdown/local-links";
import { isHiddenPath, lastSegment, relativeToFolder } from "./folder-paths";

export type FileChangeEvent = Extract<SessionEvent, { readonly type: "file_change" }>;

const NO_CHANGES: readonly FileChangeEvent[] = [];

/** What a session did to files. The same list until it does more. */
export const fileChangesOf = logReducer(NO_CHANGES, (changes, event) =>
  event.type === "file_change" ? [...changes, event] : changes,
);

/** A file that a chat made or changed. */
export interface ChatFile {
  readonly type: "file";
  /** Seen from the chat's folder. */
  readonly path: string;
  readonly name: string;
  readonly change: "added" | "modified";
  readonly at: number;
}

interface ChatFileChanges {
  /** In the order in which they came. */
  readonly events: Iterable<FileChangeEvent>;
  readonly folder: string | null;
}

/** The files in the chat's folder that are there because of it, the one changed last first. */
export function chatFileChanges({ events, folder }: ChatFileChanges): readonly ChatFile[] {
  const files = new Map<string, ChatFile>();
  for (const { at, payload } of events) {
    const path = relativeToFolder(payload.path, folder);
    if (path === null || isHiddenPath(path)) continue;
    files.delete(path);
    const { change } = payload;
    if (change !== "deleted") files.set(path, { type: "file", path, name: lastSegment(path), change, at });
  }
  return [...files.values()].reverse().sort((a, b) => b.at - a.at);
}

/** One file, which opens by its name. */
export function ChatFileRow({ item: { path, name, change, at } }: { readonly item: ChatFile }) {
  const { text, formatWhen } = useI18n();
  const when = formatWhen(new Date(at), new Date());
  return (
    <li className="flex min-w-0 items-start gap-space-8">
      <span className="flex h-lh shrink-0 items-center text-secondary">
        <Icon name="file" size={14} />
      </span>
      <span className="flex min-w-0 flex-col">
        {featureOff("openLocally") ? (
          <span title={path} className="truncate">
            {name}
          </span>
        ) : (
          // What opens it reads the path as part of an address.
          <LocalPathLink
            href={path.replaceAll("%", "%25")}
            className="truncate underline-offset-2 hover:underline"
          >
            {name}
          </LocalPathLink>
        )}
        <span className="text-caption text-secondary">
          {text(change === "added" ? "chat.details.fileAdded" : "chat.details.fileChanged", { when })}
        </span>
      </span>
    </li>
  );
}
