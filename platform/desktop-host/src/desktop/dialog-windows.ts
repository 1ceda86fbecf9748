import { mkdir, readdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { Size } from "../../../../src/main/host";
import type { PopUp } from "../browser/browser";
import { ignoreGone } from "../browser/connection";
import type { DialogState } from "../control/control-protocol";
import { dialogScript } from "../window/page-scripts";
import type { Desk } from "./desk";
import type { DialogDeed, Folder, ShownDialog } from "./dialog-messages";
import type { Dialogs } from "./dialogs";

const SIZES = { message: { width: 460, height: 240 }, open: { width: 640, height: 480 } };

/**
 * Shows the application's dialogs to the person, each in a window of its own. Whoever answers first counts:
 * the person there, or somebody on the control socket.
 */
export function showDialogs(
  desk: Desk,
  dialogs: Dialogs,
  startFolder: string,
  openPopUp: (size: Size) => Promise<PopUp>,
): void {
  const shown = new Map<number, Promise<PopUp>>();
  desk.onChange(() => {
    const open = desk.read().dialogs;
    for (const dialog of open) {
      if (shown.has(dialog.id)) continue;
      const popUp = openPopUp(SIZES[dialog.kind]);
      shown.set(dialog.id, popUp);
      popUp.then((window) => fill(window, dialog, startFolder, dialogs)).catch(ignoreGone);
    }
    for (const [id, popUp] of shown) {
      if (open.some((dialog) => dialog.id === id)) continue;
      shown.delete(id);
      popUp.then((window) => window.close()).catch(ignoreGone);
    }
  });
}

async function fill(
  { session, closed }: PopUp,
  dialog: DialogState,
  startFolder: string,
  dialogs: Dialogs,
): Promise<void> {
  const showFolder = async (path: string) => {
    const folder = await readFolder(path);
    if (folder) await session.send("Runtime.evaluate", { expression: `show(${JSON.stringify(folder)})` });
  };
  const heed = async ([deed, detail]: DialogDeed) => {
    if (deed === "press") dialogs.answerMessage(detail, dialog.id);
    else if (deed === "choose") dialogs.answerOpen(detail, dialog.id);
    else if (deed === "look-into") await showFolder(detail);
    else {
      await mkdir(detail).catch(() => {});
      await showFolder(detail);
    }
  };
  session.on("Runtime.bindingCalled", ({ payload }) => {
    heed(JSON.parse(payload) as DialogDeed).catch(ignoreGone);
  });

  // Closed by its frame: as good as cancelled.
  closed.then(() => dialogs.cancel(dialog.id));

  const shown: ShownDialog = { ...dialog, startFolder };
  await Promise.all([
    session.send("Page.enable"),
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "mivoDialog" }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: dialogScript(shown) }),
  ]);
  await session.send("Page.navigate", { url: "data:text/html,<!doctype html><title>Mivo</title>" });
  // So that its keys work at once.
  await session.send("Page.bringToFront");
}

/** Folders first; without what is hidden. null for what is no folder or cannot be read. */
async function readFolder(path: string): Promise<Folder | null> {
  try {
    const entries = (await readdir(path, { withFileTypes: true }))
      .filter(({ name }) => !name.startsWith("."))
      .map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }))
      .toSorted((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
    return { path, parent: dirname(path) === path ? null : dirname(path), entries };
  } catch {
    return null;
  }
}
