import { folderRequests } from "@mivo/shared/bridge/requests/folders";
import { recordLocalPathActivity } from "@mivo/shared/report/activity";
import type { LocalHrefKind } from "@mivo/shared/report/breadcrumbs";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createContext, type ReactNode, useContext, useEffect } from "react";
import { askBridge, bridgeOf, featureOff, isUnreadable } from "../../device/bridge";
import { parseRoute } from "../../router/parse-route";
import { navigate } from "../../router/router";
import { sessionFolders } from "../../stores/session-folders";
import { BaseButton } from "../../ui/button";
import { showErrorToast, toggleErrorToast } from "../../ui/toasts";
import { droppedLink, linkKind } from "./content";
import type { MarkupElement } from "./markup";

/** The session that wrote the links: relative paths start where its files lie. */
export const LocalPathBaseContext = createContext<string | null>(null);

/** Finds the path that a link's target stands for; null where it stands for itself. */
export const LocalPathResolverContext = createContext<((href: string) => string | null) | null>(null);

interface LocalLinkMode {
  /** The page can open files of this computer. */
  readonly desktop: boolean;
  /** The link leads to a file that only the desktop could open. */
  readonly desktopOnly: boolean;
  /** The link leads into the sandbox of the coworker's AI app. */
  readonly sandbox: boolean;
}

const ONLY_ON_DESKTOP: ReadonlySet<LocalHrefKind> = new Set(["file_url", "absolute", "drive"]);

/** How a link can be shown here. A link that leads nowhere is noted for problem reports. */
export function useLocalLinkMode(href: string | undefined, link: MarkupElement): LocalLinkMode {
  const dropped = droppedLink(link);
  const kind = dropped?.kind ?? linkKind(href);
  const desktop = !featureOff("openLocally");
  const desktopOnly = !desktop && ONLY_ON_DESKTOP.has(kind);
  const route = desktopOnly ? "desktop_only" : dropped ? "dropped" : null;
  useEffect(() => {
    if (route) recordLocalPathActivity({ href_kind: kind, route });
  }, [kind, route]);
  return { desktop, desktopOnly, sandbox: dropped?.sandbox ?? false };
}

interface LocalPathLinkProps {
  readonly href: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** A link that opens a file or folder of this computer. */
export function LocalPathLink({ href, className, children }: LocalPathLinkProps) {
  const session = useContext(LocalPathBaseContext);
  const resolve = useContext(LocalPathResolverContext);
  const path = resolve?.(href) ?? href;
  return (
    <a
      href={path}
      title={path}
      className={className}
      onClick={(event) => {
        event.preventDefault();
        void openLocalPath(path, session);
      }}
    >
      {children}
    </a>
  );
}

async function openLocalPath(path: string, session: string | null): Promise<void> {
  let ok = false;
  for (const place of placesOf(path, session === null ? [] : sessionFolders(session)))
    ok ||= await requestOpen(place);
  toggleErrorToast(
    ok,
    { key: "chat.localPath.failed" },
    { key: "local-path", retry: () => void openLocalPath(path, session) },
  );
}

interface LocalPlace {
  readonly path: string;
  readonly cwd?: string;
}

/** Where a link's file may be by now, when it moved along with its folder. */
export function placesOf(path: string, folders: readonly string[]): readonly LocalPlace[] {
  if (!/^(?:file:|[\\/]|[a-z]:)/i.test(path))
    return folders.length === 0 ? [{ path }] : folders.map((cwd) => ({ path, cwd }));
  const [wroteIn = "", ...later] = folders;
  const start = [wroteIn, encodeURI(wroteIn)].find((folder) => folder && path.startsWith(`${folder}/`));
  const below = start === undefined ? [] : later.map((cwd) => ({ path: path.slice(start.length + 1), cwd }));
  return [{ path }, ...below];
}

async function requestOpen(request: LocalPlace): Promise<boolean> {
  try {
    return (await askBridge(bridgeOf(), folderRequests.openLocalPath, request)).ok;
  } catch (error) {
    const isBadReply = isUnreadable(error);
    recordLocalPathActivity({ open_outcome: isBadReply ? "bad_reply" : "ipc_failed" });
    if (isBadReply) reportHandledError(new Error("local_path_bad_reply"), { site: "chat.local_path.reply" });
    else reportHandledError(error, { site: "chat.local_path.open" });
  }
  return false;
}

/** Stands in place of a link to a file that only the coworker's AI app can reach, and says so. */
export function SandboxLinkButton({
  className,
  children,
}: {
  readonly className: string;
  readonly children: ReactNode;
}) {
  return (
    <BaseButton
      track={null}
      availableReadOnly
      className={`${className} text-start`}
      onClick={() =>
        showErrorToast(
          { key: "chat.localPath.failed" },
          { key: "sandbox-link", detail: { key: "chat.localPath.sandbox" } },
        )
      }
    >
      {children}
    </BaseButton>
  );
}

/** Goes to the place in a chat that a link names; false for any other link. */
export function openChatLink(href: string): boolean {
  const route = parseRoute(href);
  if (route.name !== "chat" || route.at === undefined) return false;
  navigate(href);
  return true;
}
