import type { DialogState } from "../control/control-protocol";

/** What the page of a dialog window finds as `dialog` when it starts. */
export type ShownDialog = DialogState & { readonly startFolder: string };

export interface Folder {
  readonly path: string;
  /** null for the topmost one. */
  readonly parent: string | null;
  readonly entries: readonly { readonly name: string; readonly isFolder: boolean }[];
}

/** What the person does in a dialog window. */
export type DialogDeed =
  | readonly ["press", button: number]
  | readonly ["choose", paths: readonly string[]]
  | readonly ["look-into", folder: string]
  | readonly ["create-folder", path: string];
