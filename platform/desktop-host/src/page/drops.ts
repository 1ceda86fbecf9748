/**
 * Files that the person drops on the page. A page's file tells nothing of where it lies, so a drop waits
 * here until the host has told the paths, and reaches the page only then.
 */
export interface Drops {
  pathOf(file: File): string;
  /** The paths of the files that wait, in their order. */
  release(paths: readonly string[]): void;
}

export function followDrops(askForPaths: (count: number) => void): Drops {
  const paths = new Map<string, string>();
  let waiting: {
    readonly event: DragEvent;
    readonly target: EventTarget;
    readonly files: readonly File[];
  } | null = null;

  /** The page hands back a copy of the file: it is known again by what it tells of itself. */
  const describe = ({ name, size, type, lastModified }: File) =>
    JSON.stringify([name, size, type, lastModified]);

  addEventListener(
    "drop",
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || !event.target || files.length === 0) return;
      // Also keeps the browser from showing the file in place of the page.
      event.preventDefault();
      event.stopImmediatePropagation();
      waiting = { event, target: event.target, files };
      Object.assign(globalThis, { droppedFiles: files });
      askForPaths(files.length);
    },
    true,
  );

  return {
    pathOf: (file) => paths.get(describe(file)) ?? "",
    release(told) {
      if (!waiting) return;
      const { event, target, files } = waiting;
      waiting = null;
      const dataTransfer = new DataTransfer();
      files.forEach((file, index) => {
        paths.set(describe(file), told[index] ?? "");
        dataTransfer.items.add(file);
      });
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
      target.dispatchEvent(
        new DragEvent("drop", { bubbles: true, cancelable: true, composed: true, dataTransfer, ...place }),
      );
    },
  };
}
