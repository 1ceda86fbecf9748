import { watch } from "node:fs";
import { basename, dirname } from "node:path";
import { reportMainError } from "../process/errors";

/** Hears each change of a file, also of one that is not there yet, and gives a function that ends this. */
export function watchFileChange(file: string, onChange: () => void): () => void {
  const site = "main.file-watch";
  try {
    const watcher = watch(dirname(file), { persistent: false }, (_, name) => {
      if (name === null || name === basename(file)) onChange();
    });
    watcher.on("error", (error) => {
      watcher.close();
      reportMainError(error, { site });
    });
    return () => watcher.close();
  } catch (error) {
    reportMainError(error, { site });
    return () => {};
  }
}
