import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { logReducer } from "../../stores/event-log";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { LocalPathBaseContext, LocalPathLink } from "../markdown/local-links";
import { useViewsPanel, type ViewSource } from "../views/panel/context";
import { isHiddenPath, lastSegment, normalizeRelativePath, relativeToFolders } from "./folder-paths";

export type FileChangeEvent = Extract<SessionEvent, { readonly type: "file_change" }>;

const NO_CHANGES: readonly FileChangeEvent[] = [];

/** What a session did to files. The same list until it does more. */
export const fileChangesOf = logReducer(NO_CHANGES, (changes, event) =>
  event.type === "file_change" ? [...changes, event] : changes,
);

/** What one of a chat's sessions did to files. */
export interface SessionChanges {
  readonly sessionId: string;
  /** Where its files lie. */
  readonly folders: readonly string[];
  /** In the order in which they came. */
  readonly events: readonly FileChangeEvent[];
}

/** A file that a chat made or changed. */
interface ChatFile {
  readonly type: "file";
  /** Which changed it last. */
  readonly sessionId: string;
  /** Seen from that session's folder. */
  readonly path: string;
  readonly name: string;
  readonly change: "added" | "modified";
  readonly at: number;
}

/** A file that the chat's coworker linked to be looked at. */
interface ChatView {
  readonly type: "view";
  /** Names its tab. */
  readonly key: string;
  readonly title: string;
  /** null while that part of the chat is not read. */
  readonly at: number | null;
}

type ChatItem = ChatFile | ChatView;

interface ChatFileChanges {
  /** In the chat's order. */
  readonly known: readonly Pick<ViewSource, "key" | "title" | "entry" | "sessionId" | "seq">[];
  /** When something was written in a session. */
  readonly timeOf: (sessionId: string, seq: number) => number | null;
  readonly changes: readonly SessionChanges[];
}

const NO_TIME = -1;
const timeOfItem = ({ at }: ChatItem) => at ?? NO_TIME;

/** The files in the chat's folders that are there because of it, the latest first. One that can be shown is a view. */
export function chatFileChanges({ known, timeOf, changes }: ChatFileChanges): readonly ChatItem[] {
  const views = new Map<string, ChatView>();
  for (const { key, title, entry, sessionId, seq } of known) {
    const view: ChatView = { type: "view", key, title, at: timeOf(sessionId, seq) };
    const path = normalizeRelativePath(entry);
    const earlier = views.get(path);
    if (!earlier || timeOfItem(earlier) <= timeOfItem(view)) views.set(path, view);
  }
  const files = new Map<string, ChatFile>();
  for (const { sessionId, folders, events } of changes)
    for (const { at, payload } of events) {
      const path = relativeToFolders(payload.path, folders);
      if (path === null || isHiddenPath(path) || views.has(path)) continue;
      files.delete(path);
      const { change } = payload;
      if (change !== "deleted")
        files.set(path, { type: "file", sessionId, path, name: lastSegment(path), change, at });
    }
  return [...views.values(), ...files.values()]
    .reverse()
    .sort((one, other) => timeOfItem(other) - timeOfItem(one));
}

/** One file, which opens by its name, or beside the chat. */
export function ChatFileRow({ item }: { readonly item: ChatItem }) {
  const { text, formatWhen } = useI18n();
  const when = item.at === null ? null : formatWhen(new Date(item.at), new Date());
  return (
    <li className="flex min-w-0 items-start gap-space-8">
      <span className="flex h-lh shrink-0 items-center text-secondary">
        <Icon name={item.type === "view" ? "monitor" : "file"} size={14} />
      </span>
      <span className="flex min-w-0 flex-1 flex-col">
        {item.type === "view" ? (
          <span title={item.title} className="truncate">
            {item.title}
          </span>
        ) : (
          <FileName file={item} />
        )}
        <span className="text-caption text-secondary">
          {item.type === "file"
            ? text(item.change === "added" ? "chat.details.fileAdded" : "chat.details.fileChanged", {
                when: when ?? "",
              })
            : when === null
              ? text("chat.details.viewKind")
              : text("chat.details.viewWhen", { when })}
        </span>
      </span>
      {item.type === "view" && <ShowButton view={item} />}
    </li>
  );
}

function FileName({ file: { sessionId, path, name } }: { readonly file: ChatFile }) {
  if (featureOff("openLocally"))
    return (
      <span title={path} className="truncate">
        {name}
      </span>
    );
  return (
    <LocalPathBaseContext value={sessionId}>
      {/* What opens it reads the path as part of an address. */}
      <LocalPathLink
        href={path.replaceAll("%", "%25")}
        className="truncate underline-offset-2 hover:underline"
      >
        {name}
      </LocalPathLink>
    </LocalPathBaseContext>
  );
}

function ShowButton({ view }: { readonly view: ChatView }) {
  const { text } = useI18n();
  const panel = useViewsPanel();
  if (!panel) return null;
  return (
    <BaseButton
      track="chat.details.showButton"
      label={text("chat.details.showLabel", { title: view.title })}
      availableReadOnly
      onClick={() => panel.show(view)}
      className={`shrink-0 ${LINK_BUTTON_CLASSES}`}
    >
      {text("chat.details.showButton")}
    </BaseButton>
  );
}
