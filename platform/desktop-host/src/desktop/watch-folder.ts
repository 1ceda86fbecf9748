import { readdirSync, watch } from "node:fs";

const LOOK_MS = 1000;

/**
 * Tells what is in a folder each time that this changes, until the function that it gives is called. Other programs may
 * have taken all that the system has for watching: then it looks again and again.
 */
export function watchFolder(folder: string, onChange: (names: readonly string[]) => void): () => void {
  const look = () => {
    let names: readonly string[];
    try {
      names = readdirSync(folder);
    } catch {
      // Somebody has removed it.
      return;
    }
    onChange(names);
  };
  const lookOften = () => {
    const timer = setInterval(look, LOOK_MS).unref();
    return () => clearInterval(timer);
  };
  let stop: () => void;
  try {
    const watcher = watch(folder, { persistent: false }, look);
    stop = () => watcher.close();
    watcher.on("error", () => {
      watcher.close();
      stop = lookOften();
    });
  } catch {
    stop = lookOften();
  }
  return () => stop();
}
