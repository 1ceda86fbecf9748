/*
 * Lets the person settle on one folder and makes a project of it. The folder comes from a
 * suggestion, the native picker, a drop or the built-in browser, and a chosen one goes before any
 * suggestion. From that one folder the form derives the project already known for it, the label of
 * the main button and what creating will use. Refusals from choosing and from creating end up in
 * the same `trouble` state, which the banner above the choices shows.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import { type DragEvent, useRef, useState } from "react";
import { featureOff } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { pickFolder, takeDroppedFolder } from "../runtime/folders";
import { SkeletonLine } from "../ui/badge";
import { Banner } from "../ui/banner";
import { BaseButton, Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { useKeptFocus } from "../ui/kept-focus";
import { LoadingLine } from "../ui/loading-line";
import { SettingsDialog } from "../ui/settings-dialog";
import { createProjectAndOpen, projectOfFolder } from "./create-project";
import { FolderBrowser } from "./folder-browser";
import { folderBreadcrumb, folderName, useProjectSuggestions } from "./suggestions";
import { ProjectSuggestionsList } from "./suggestions-list";

interface ChosenFolder {
  readonly path: string;
  /** Null where nobody counted them. */
  readonly fileCount: number | null;
}

/** Why there is no project yet. */
type Trouble =
  | { readonly kind: "folder"; readonly detail: MessageKey }
  | { readonly kind: "forbidden"; readonly folder: string }
  | { readonly kind: "archived" }
  | { readonly kind: "failed" };

/**
 * Beginnings of message keys, to which the banner adds `.title` and `.body`. The kind "folder" is
 * missing because it brings its own detail text.
 */
const TROUBLES = {
  forbidden: "newProject.saveFailed",
  archived: "manage.failed",
  failed: "newProject.createFailed",
} as const;

/**
 * Error codes that are not listed here get the general folder message in `take`.
 */
const FOLDER_TROUBLES: Readonly<Record<string, MessageKey>> = {
  not_folder: "errors.folder.notFolder",
  unreadable: "errors.folder.unreadable",
};

/**
 * Taken from the picker's result, so that `take` can handle picked and dropped folders alike.
 */
type Picked = Awaited<ReturnType<typeof pickFolder>>;

/** Lets the person choose the folder of a new project. */
export function NewProjectDialog({ onClose }: { readonly onClose: () => void }) {
  const { text } = useI18n();
  return (
    <SettingsDialog title={text("newProject.title")} width="wide" onClose={onClose}>
      <p className="text-pretty text-secondary">{text("newProject.body")}</p>
      <NewProjectForm onCancel={onClose} />
    </SettingsDialog>
  );
}

function NewProjectForm({ onCancel }: { readonly onCancel: () => void }) {
  const { text } = useI18n();
  const { suggestions: found, failed, loading: isSearching } = useProjectSuggestions();
  // Once set it hides the suggestions and the loading view, even if the search is still running.
  const [chosen, setChosen] = useState<ChosenFolder | null>(null);
  // The suggestion the person selected, by its folder. Null means no selection yet, which is not
  // the same as a selection that is no longer in the list.
  const [wanted, setWanted] = useState<string | null>(null);
  const [trouble, setTrouble] = useState<Trouble | null>(null);
  const [isCreating, setIsCreating] = useState(false);
  const [isBrowsing, setIsBrowsing] = useState(false);
  // True only if the pointer came onto the buttons during the search. If the search then ends with
  // three folders, `loading` stays true and the list waits; a pointer that arrives after the
  // search holds nothing back.
  const [isAiming, setIsAiming] = useState(false);
  const hasPicker = !featureOff("nativePicker");

  // A button may go with the search: that waits until the pointer has left it.
  const loading = isSearching || isAiming;
  // Empty while loading, so no folder is preselected that the person cannot see yet, and the main
  // button stays disabled.
  const suggestions = loading ? [] : found;
  // Until the person says otherwise it is the folder that was used last; null where the filter has hidden theirs.
  const suggested = wanted === null ? suggestions[0] : suggestions.find(({ folder }) => folder === wanted);
  // With "/work/a" chosen and "/work/b" suggested, this is "/work/a". It is undefined when there
  // is neither, which disables the main button and stops `create`.
  const folder = chosen ? chosen.path : suggested?.folder;
  // The project that already belongs to this folder, if there is one. An archived one turns the
  // main button into restoring and brings up the notice below the choices.
  const known = projectOfFolder(folder)?.value;
  const isArchived = known?.archived ?? false;
  const isLoading = loading && !chosen;
  const hasList = !loading && !chosen && suggestions.length > 0;
  const choose = useRef<HTMLButtonElement>(null);
  // The button is looked up through a function because it is mounted only when there is no list,
  // no chosen folder and no loading; read during this render, the ref could still be empty.
  useKeptFocus(isLoading, () => choose.current);

  // The one place where a picked or dropped folder arrives. A refusal sets the trouble and leaves
  // an earlier chosen folder standing; a success with a null path changes nothing at all.
  function take(picked: Picked) {
    if (!picked.ok) {
      // Only an unreadable folder is reported, and not again if the result says that this has been
      // done. The other refusals just show their message.
      if (picked.error === "unreadable" && !("reported" in picked && picked.reported))
        reportHandledError(new Error("The folder cannot be read"), { site: "projects.choose-folder" });
      // "not_folder" becomes "errors.folder.notFolder"; a code without an entry becomes
      // "errors.folder.failed".
      setTrouble({ kind: "folder", detail: FOLDER_TROUBLES[picked.error] ?? "errors.folder.failed" });
    } else if (picked.path !== null) {
      setTrouble(null);
      setChosen(picked);
    }
  }
  // Without a native picker this only opens the built-in browser, whose choice comes back through
  // its own callback and not through `take`.
  async function pick(beginAt?: string) {
    if (hasPicker) take(await pickFolder(undefined, beginAt));
    else setIsBrowsing(true);
  }
  async function drop(event: DragEvent) {
    // Otherwise the browser would handle the drop itself, for example by opening the file.
    event.preventDefault();
    // Of several dropped things only the first counts. Dragged text brings no file, so it is
    // answered like something that is not a folder.
    const [file] = event.dataTransfer.files;
    take(file ? await takeDroppedFolder(file) : { ok: false, error: "not_folder" });
  }
  async function create() {
    // The button can keep the focus while busy, so the guard is here as well and a second press
    // does not start a second project.
    if (isCreating || folder === undefined) return;
    setIsCreating(true);
    const error = await createProjectAndOpen(folderName(folder), folder);
    // Success leaves `isCreating` set, so the button stays busy while the new project opens. Only
    // an error makes it usable again.
    if (error === null) return;
    // Only "forbidden" carries the folder along, because its banner offers to choose again
    // starting from there.
    setTrouble(error === "forbidden" ? { kind: error, folder } : { kind: error });
    setIsCreating(false);
  }

  return (
    <>
      {/* Whatever comes up here, the buttons below stay where they are. */}
      <div className="-m-space-4 flex h-[min(336px,45dvh)] flex-col gap-space-16 overflow-y-auto p-space-4">
        {trouble && <TroubleBanner trouble={trouble} onChoose={(refused) => void pick(refused)} />}
        {isLoading && <ProjectSuggestionsLoading />}
        {hasList && (
          <ProjectSuggestionsList
            suggestions={suggestions}
            selected={suggested?.folder ?? null}
            onSelect={setWanted}
          />
        )}
        {failed && !loading && !chosen && (
          <p role="status" className="text-secondary text-small">
            {text("newProject.suggestions.loadFailed")}
          </p>
        )}
        {chosen && <ChosenFolderCard folder={chosen} onChange={() => void pick()} />}
        {!chosen && !hasList && !isLoading && (
          <BaseButton
            ref={choose}
            track="newProject.choose"
            onClick={() => void pick()}
            {...(hasPicker && {
              // An element accepts drops only if the default of dragover is prevented; without
              // this line `onDrop` would never fire.
              onDragOver: (event: DragEvent) => event.preventDefault(),
              onDrop: (event: DragEvent) => void drop(event),
            })}
            className="flex flex-1 flex-col items-center justify-center gap-space-4 rounded-lg border border-strong border-dashed p-space-32 transition-colors duration-(--duration-fast) ease-out hover:bg-raised"
          >
            <Icon name="folder-plus" size={28} className="text-secondary" />
            <span className="font-semibold">{text("newProject.choose")}</span>
            {hasPicker && <span className="text-secondary text-small">{text("newProject.drop")}</span>}
          </BaseButton>
        )}
        {known && isArchived && (
          <p
            role="status"
            className="sticky -bottom-space-4 mt-auto -mb-space-4 text-pretty bg-overlay py-space-8 text-secondary text-small"
          >
            {text("newProject.archived", { project: known.name })}
          </p>
        )}
      </div>
      <div
        className="flex flex-wrap justify-end gap-space-8"
        onPointerEnter={() => setIsAiming(isSearching)}
        onPointerLeave={() => setIsAiming(false)}
      >
        {/* Where it isn't needed it keeps its room. */}
        <Button
          variant="secondary"
          track={hasList ? "newProject.chooseAnother" : "newProject.choose"}
          className={`mr-auto ${hasList || isLoading ? "" : "invisible"}`}
          onClick={() => void pick()}
        >
          {text(hasList ? "newProject.chooseAnother" : "newProject.choose")}
        </Button>
        <div className="flex flex-wrap justify-end gap-space-8">
          <Button variant="secondary" track="common.cancel" availableReadOnly onClick={onCancel}>
            {text("common.cancel")}
          </Button>
          <Button
            variant="primary"
            track={isArchived ? "newProject.restore" : "newProject.create"}
            disabled={folder === undefined || folderName(folder) === ""}
            busy={isCreating}
            keepFocusWhileBusy
            onClick={() => void create()}
          >
            {text(isArchived ? "newProject.restore" : "newProject.create")}
          </Button>
        </div>
      </div>
      {isBrowsing && (
        <FolderBrowser
          onClose={() => setIsBrowsing(false)}
          onChoose={(path) => {
            setIsBrowsing(false);
            // Cleared here as in `take`, since this choice does not pass through it and an old
            // refusal would stay above the new folder.
            setTrouble(null);
            // The browser hands over a path alone, so the card shows just the place, without a
            // number of files.
            setChosen({ path, fileCount: null });
          }}
        />
      )}
    </>
  );
}

/**
 * The drawn rows are hidden from assistive technology, which gets the one status line instead.
 */
function ProjectSuggestionsLoading() {
  const { text } = useI18n();
  const label = text("newProject.suggestions.loading");
  return (
    <div className="flex flex-col gap-space-12">
      <h3 className="font-semibold text-small">{text("newProject.suggestions.title")}</h3>
      <LoadingLine role="status">{label}</LoadingLine>
      <div
        aria-hidden="true"
        className="flex flex-col gap-space-20 rounded-lg border border-subtle p-space-14"
      >
        {["w-illustration", "w-full", "w-illustration"].map((width, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the rows never change.
          <SkeletonLine key={row} label={label} width={width} />
        ))}
      </div>
    </div>
  );
}

interface ChosenFolderCardProps {
  readonly folder: ChosenFolder;
  readonly onChange: () => void;
}

function ChosenFolderCard({ folder: { path, fileCount }, onChange }: ChosenFolderCardProps) {
  const { text } = useI18n();
  const place = folderBreadcrumb(path);
  // `folderName` can be empty for a path, and the whole path then stands in as the title. The main
  // button stays disabled for such a folder.
  return (
    <div className="my-auto flex items-center gap-space-12 rounded-lg border border-accent bg-accent-soft p-space-14">
      <Icon name="folder" size={20} className="shrink-0 text-accent-text" />
      <div className="wrap-anywhere flex min-w-0 flex-1 flex-col gap-space-2">
        <span className="font-semibold">{folderName(path) || path}</span>
        <span title={path} className="text-secondary text-small">
          {fileCount === null ? place : text("newProject.folderMeta", { path: place, count: fileCount })}
        </span>
      </div>
      <Button variant="secondary" size="sm" track="newProject.change" onClick={onChange}>
        {text("newProject.change")}
      </Button>
    </div>
  );
}

interface TroubleBannerProps {
  readonly trouble: Trouble;
  /** Gets the folder that was refused. */
  readonly onChoose: (refused: string) => void;
}

/**
 * Folder trouble has one title with a varying detail, while the other kinds take both texts from
 * their key.
 */
function TroubleBanner({ trouble, onChoose }: TroubleBannerProps) {
  const { text } = useI18n();
  const common = { tone: "error", icon: "triangle-alert" } as const;
  if (trouble.kind === "folder") {
    const title = text("errors.folder.title");
    const report = { title, code: trouble.detail, key: "errors.folder.title" } as const;
    return <Banner {...common} title={title} detail={text(trouble.detail)} report={report} />;
  }
  // For "failed" this is "newProject.createFailed", which gives "newProject.createFailed.title"
  // and "newProject.createFailed.body".
  const key = TROUBLES[trouble.kind];
  const title = text(`${key}.title`);
  return (
    <Banner
      {...common}
      title={title}
      detail={text(`${key}.body`)}
      report={{ title, code: `${key}.title`, key: `${key}.title` }}
      {...(trouble.kind === "forbidden" && {
        action: {
          label: text("newProject.choose"),
          track: "newProject.choose",
          onClick: () => onChoose(trouble.folder),
        },
      })}
    />
  );
}
