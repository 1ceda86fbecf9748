import type { ExportFile } from "@mivo/shared/marketplace/export";
import type { ItemKind } from "@mivo/shared/marketplace/items";
import { isPrivateExportFile } from "@mivo/shared/marketplace/private-files";

/** The selected paths: all that is not private at first, later the person's choice as far as it still exists. */
export function defaultExportSelection(
  isFresh: boolean,
  previous: readonly string[],
  files: readonly ExportFile[],
  kind: ItemKind,
): string[] {
  if (isFresh) return files.filter((file) => !isPrivateExportFile(file, kind)).map((file) => file.path);
  const existing = new Set(files.map((file) => file.path));
  return previous.filter((path) => existing.has(path));
}
