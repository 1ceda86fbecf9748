import type { FoldersListOutputSchema } from "@mivo/shared/runtime/protocol/tools/folders";
import { useEffect, useState } from "react";
import type { z } from "zod";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { useRuntimeClient } from "../stores/current-runtime";
import { listFolders } from "../sync/session-readers";
import { Banner } from "../ui/banner";
import { BaseButton, Button, IconButton } from "../ui/button";
import { Icon } from "../ui/icon";
import { LoadingLine } from "../ui/loading-line";
import { SettingsDialog } from "../ui/settings-dialog";
import { folderBreadcrumb } from "./suggestions";

type Listed = z.infer<typeof FoldersListOutputSchema>;
type Folder = Listed["folders"][number];

type Listing =
  | { readonly state: "loading" }
  | { readonly state: "failed"; readonly code: string }
  | { readonly state: "listed"; readonly folders: Listed["folders"] };

const LOADING: Listing = { state: "loading" };

const FAILURES: Readonly<Record<string, MessageKey>> = {
  forbidden: "errors.folder.forbidden",
  path_not_found: "errors.folder.missing",
};

/** What is in a folder, or at the top where there is none, read anew with each attempt. */
function useFolderListing(path: string | null, attempt: number): Listing {
  const client = useRuntimeClient();
  const [listing, setListing] = useState<Listing>(LOADING);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads the same folder again.
  useEffect(() => {
    if (!client) {
      setListing({ state: "failed", code: "runtime_unreachable" });
      return;
    }
    let isCurrent = true;
    setListing(LOADING);
    void listFolders(client, path, () => isCurrent).then((answer) => {
      if (!isCurrent) return;
      setListing(
        answer.ok
          ? { state: "listed", folders: answer.data.folders }
          : { state: "failed", code: answer.error.code },
      );
    });
    return () => {
      isCurrent = false;
    };
  }, [client, path, attempt]);
  return listing;
}

interface FolderBrowserProps {
  readonly onChoose: (path: string) => void;
  readonly onClose: () => void;
}

/** Shows the folders of the computer on which Mivo runs, to a person who sits at another one. */
export function FolderBrowser({ onChoose, onClose }: FolderBrowserProps) {
  const { text } = useI18n();
  const [opened, setOpened] = useState<readonly Folder[]>([]);
  const [attempt, setAttempt] = useState(0);
  const folder = opened.at(-1) ?? null;
  const listing = useFolderListing(folder?.path ?? null, attempt);
  const canChoose = folder?.allowed === true && listing.state === "listed";

  return (
    <SettingsDialog title={text("newProject.browser.title")} width="wide" onClose={onClose}>
      <p className="text-pretty text-secondary">{text("newProject.browser.body")}</p>
      <div className="flex min-h-control items-center gap-space-8">
        {folder && (
          <IconButton
            icon="arrow-up"
            label={text("newProject.browser.up")}
            track="newProject.browser.up"
            onClick={() => setOpened(opened.slice(0, -1))}
          />
        )}
        <span className="wrap-anywhere min-w-0 font-semibold">
          {folder ? folderBreadcrumb(folder.path) || folder.path : text("newProject.browser.places")}
        </span>
      </div>
      {folder && !folder.allowed && (
        <Banner
          tone="neutral"
          icon="info"
          title={text("errors.folder.title")}
          detail={text("errors.folder.forbidden")}
        />
      )}
      <FolderRows
        listing={listing}
        isTop={folder === null}
        onOpen={(next) => setOpened([...opened, next])}
        onRetry={() => setAttempt(attempt + 1)}
      />
      <div className="flex flex-wrap justify-end gap-space-8">
        <Button variant="secondary" track="common.cancel" availableReadOnly onClick={onClose}>
          {text("common.cancel")}
        </Button>
        <Button
          variant="primary"
          track="newProject.browser.choose"
          disabled={!canChoose}
          onClick={() => folder && onChoose(folder.path)}
        >
          {text("newProject.browser.choose")}
        </Button>
      </div>
    </SettingsDialog>
  );
}

interface FolderRowsProps {
  readonly listing: Listing;
  readonly isTop: boolean;
  readonly onOpen: (folder: Folder) => void;
  readonly onRetry: () => void;
}

function FolderRows({ listing, isTop, onOpen, onRetry }: FolderRowsProps) {
  const { text } = useI18n();
  if (listing.state === "loading")
    return <LoadingLine role="status">{text("chat.attachments.loading")}</LoadingLine>;
  if (listing.state === "failed") {
    const title = text("errors.folder.title");
    return (
      <Banner
        tone="error"
        icon="triangle-alert"
        title={title}
        detail={text(FAILURES[listing.code] ?? "errors.folder.failed")}
        action={{ label: text("common.tryAgain"), track: "common.tryAgain", onClick: onRetry }}
        report={{ title, code: listing.code, key: "errors.folder.title" }}
      />
    );
  }
  if (listing.folders.length === 0)
    return (
      <p role="status" className="text-secondary text-small">
        {text(isTop ? "newProject.browser.noPlaces" : "newProject.browser.empty")}
      </p>
    );
  return (
    <ul className="flex flex-col overflow-hidden rounded-lg border border-subtle bg-surface">
      {listing.folders.map((folder) => (
        <li key={folder.path} className="border-subtle not-first:border-t">
          <BaseButton
            track={null}
            onClick={() => onOpen(folder)}
            className="flex min-h-control-lg w-full items-center gap-space-10 px-space-14 text-left hover:bg-raised focus-visible:-outline-offset-2"
          >
            <Icon name="folder" size={16} className="shrink-0 text-secondary" />
            <span className="wrap-anywhere min-w-0 flex-1">{folder.name}</span>
            <Icon name="chevron-right" className="text-secondary" />
          </BaseButton>
        </li>
      ))}
    </ul>
  );
}
