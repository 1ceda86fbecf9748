import { type FileHandle, realpath, stat } from "node:fs/promises";
import { resolve } from "node:path";
import { openReal } from "@mivo/node/real-folder";
import { type FilePlace, fileTools } from "@mivo/shared/runtime/protocol/tools/files";
import type { RuntimeContext } from "../context";
import { findCoworkerFolder, leadsNowhere } from "../folders/own-folders";
import { recordedFolder } from "../folders/recorded-folder";
import { isWithin } from "../folders/work-folders";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

const PAGE_BYTES = 65_536;

const workspaceFolder = (context: RuntimeContext, { kind, id }: FilePlace): string =>
  kind === "coworker"
    ? findCoworkerFolder(context.directory, id)
    : recordedFolder(context, kind === "project" ? "projects" : "chats", id);

/** The file itself, wherever links lead: it has to lie in the folder. */
async function fileWithin(folder: string, path: string): Promise<string> {
  try {
    const root = await realpath(folder);
    const file = await realpath(resolve(root, path));
    if (file === root || !isWithin(root, file)) refuse("forbidden", "The file lies outside the folder");
    return file;
  } catch (error) {
    return leadsNowhere(error) ? refuse("path_not_found", "The file does not exist") : Promise.reject(error);
  }
}

/** One page from the offset on; it ends with a whole character. */
async function readPage(file: FileHandle, offset: number, size: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(PAGE_BYTES + 1), 0, PAGE_BYTES + 1, offset);
  if (offset + bytesRead >= size && bytesRead <= PAGE_BYTES) return buffer.subarray(0, bytesRead);
  let end = Math.min(bytesRead, PAGE_BYTES);
  const isInsideCharacter = () => ((buffer[end] ?? 0) & 0xc0) === 0x80;
  for (let steps = 0; steps < 3 && isInsideCharacter(); steps += 1) end -= 1;
  return buffer.subarray(0, end);
}

export const fileHandlers = serveTools(fileTools, {
  file_read: {
    description: "The text of a file in the folder of a coworker, a project or a chat, page by page",
    async run({ workspace, path, agent: { offset = 0 } }, { context }) {
      const place = await fileWithin(workspaceFolder(context, workspace), path);
      const stats = await stat(place, { bigint: true });
      // To open a pipe would wait for whoever writes to it.
      if (!stats.isFile()) refuse("forbidden", "This is no file");
      const size = Number(stats.size);
      const file = await openReal(place);
      try {
        const page = await readPage(file, offset, size);
        const end = offset + page.length;
        const revision = `${stats.ino}-${stats.mtimeNs}-${stats.size}`;
        const next = end < size && page.length > 0 ? { offset: end, revision } : null;
        return { text: page.toString("utf8"), bytes: page.length, next };
      } finally {
        await file.close();
      }
    },
  },
});
