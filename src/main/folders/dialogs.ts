import type { HostDialogs, HostWindows, OpenOptions, OpenResult } from "../host";

/** The system's dialogs that let a person choose files and folders. */
export interface Picker {
  /** null when nothing was chosen. */
  pickFolder(startPath?: string): Promise<string | null>;
  pickDocuments(): Promise<readonly string[]>;
}

export function createPicker(
  windows: HostWindows,
  dialogs: Pick<HostDialogs, "showOpen">,
  platform: NodeJS.Platform = process.platform,
): Picker {
  const pick = async (options: OpenOptions) => chosenPaths(await showNativeDialog(windows, dialogs, options));
  return {
    async pickFolder(defaultPath) {
      const properties = ["openDirectory", "createDirectory"] as const;
      const [path = null] = await pick({ properties, ...(defaultPath !== undefined && { defaultPath }) });
      return path;
    },
    // Only macOS has one dialog for both.
    pickDocuments: () =>
      pick({
        properties: [
          "openFile",
          ...(platform === "darwin" ? (["openDirectory"] as const) : []),
          "multiSelections",
        ],
      }),
  };
}

/** Shows the dialog at the window in which the person works. */
export const showNativeDialog = (
  windows: HostWindows,
  dialogs: Pick<HostDialogs, "showOpen">,
  options: OpenOptions,
): Promise<OpenResult> => dialogs.showOpen(windows.focused() ?? windows.all()[0] ?? null, options);

const chosenPaths = ({ cancelled, paths }: OpenResult): readonly string[] =>
  cancelled ? [] : paths.filter(Boolean);
