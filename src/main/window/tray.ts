import { join } from "node:path";
import type { ShellLabels } from "../app/messages";
import type { HostImage, HostImages, HostTray, HostTrays } from "../host";
import { reportMainError } from "../process/errors";

interface TrayLabels {
  readonly open: string;
  readonly quit: string;
  readonly tooltip: string;
}

export const trayLabels = ({ trayOpen, trayQuit, appName }: ShellLabels): TrayLabels => ({
  open: trayOpen,
  quit: trayQuit,
  tooltip: appName,
});

/** Held for as long as the process lives: an icon that nobody holds may vanish. */
const installed: HostTray[] = [];

export const installedTrayCount = (): number => installed.length;

export function trayImage(images: HostImages, resourceFolder: string): HostImage {
  const load = (size: number) => images.fromFile(join(resourceFolder, `tray-${size}.png`));
  const plain = load(16);
  const fine = load(32);
  if (plain.isEmpty() || fine.isEmpty())
    reportMainError(new Error("tray_image_empty"), { site: "main.tray.image" });
  return images.fromScales([
    { scale: 1, image: plain.resize({ width: 16, height: 16 }) },
    { scale: 2, image: fine.resize({ width: 32, height: 32 }) },
  ]);
}

interface TrayActions {
  readonly open: () => void;
  readonly quit: () => void;
}

/** Puts the icon up; gives what changes its words. */
export function createTray(
  trays: HostTrays,
  image: HostImage,
  labels: TrayLabels,
  actions: TrayActions,
): (labels: TrayLabels) => void {
  const tray = trays.create(image);
  const relabel = ({ open, quit, tooltip }: TrayLabels) => {
    tray.setToolTip(tooltip);
    tray.setMenu([
      { type: "command", label: open, click: actions.open },
      { type: "command", label: quit, click: actions.quit },
    ]);
  };
  relabel(labels);
  tray.on("click", actions.open);
  installed.push(tray);
  return relabel;
}
