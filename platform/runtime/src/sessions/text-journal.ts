import { closeSync, mkdirSync, openSync, readdirSync, readFileSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import type { UnfinishedText } from "./text-writer";

/** Text on its way to the person, on disk before it is shown: the end of this process takes none of it. */
interface TextJournal {
  append(message_id: string, delta: string): void;
  /** All of it is in the store now. */
  clear(): void;
}

const folderIn = (directory: string) => join(directory, "unfinished-texts");

/** A file for each text, named by its session and itself. Pieces may end within a character, which UTF-8 cannot. */
export function createTextJournal(directory: string, session: string): TextJournal {
  const files: string[] = [];
  let open: { readonly message_id: string; readonly file: number } | null = null;

  function close(): void {
    if (open) closeSync(open.file);
    open = null;
  }

  return {
    append(message_id, delta) {
      // On a full disk the person still sees what is written, and the store takes the whole as soon as it can.
      try {
        if (open?.message_id !== message_id) {
          close();
          mkdirSync(folderIn(directory), { recursive: true, mode: 0o700 });
          const path = join(folderIn(directory), `${session}.${message_id}`);
          files.push(path);
          open = { message_id, file: openSync(path, "a", 0o600) };
        }
        writeSync(open.file, delta, null, "utf16le");
      } catch {}
    },
    clear() {
      close();
      for (const path of files.splice(0)) rmSync(path, { force: true });
    },
  };
}

/** The texts that an earlier process left behind, by session, each in the order in which they were written. */
export function readTextJournals(directory: string): ReadonlyMap<string, readonly UnfinishedText[]> {
  const texts = new Map<string, UnfinishedText[]>();
  let names: string[] = [];
  try {
    // A link would show the coworker what it leads to.
    const entries = readdirSync(folderIn(directory), { withFileTypes: true });
    names = entries.filter((entry) => entry.isFile()).map(({ name }) => name);
  } catch {}
  names.sort();
  for (const name of names) {
    const [session = "", message_id = ""] = name.split(".");
    const text = readFileSync(join(folderIn(directory), name), "utf16le");
    texts.set(session, [...(texts.get(session) ?? []), { message_id, text }]);
  }
  return texts;
}

export const removeTextJournals = (directory: string): void =>
  rmSync(folderIn(directory), { recursive: true, force: true });
