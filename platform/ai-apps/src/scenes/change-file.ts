import { readFile, writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import type { Turn } from "../turn";

/** Writes a file and shows the difference; false where there is nothing to edit. */
export async function change(
  turn: Turn,
  action: "write" | "edit",
  name: string,
  next: (old: string) => string,
): Promise<boolean> {
  const path = resolve(turn.cwd, name);
  const oldText = await readFile(path, "utf8").catch(() => null);
  if (action === "edit" && oldText === null) return false;
  const newText = next(oldText ?? "");
  await turn.use(
    action,
    path,
    async () => {
      await writeFile(path, newText);
      return { content: [{ type: "diff", path, oldText, newText }] };
    },
    {
      path,
      details: action === "write" ? { content: newText } : { old_string: oldText, new_string: newText },
    },
  );
  return true;
}
