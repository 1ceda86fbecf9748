import { join } from "node:path";
import { removeFolderSync } from "@mivo/node/remove-folder";
import type { RuntimeContext } from "../context";
import { isRealFolder } from "./own-folders";
import { removeTemporaryFolder } from "./temporary-folder";

// What AI apps keep of a chat lies in a folder of its own, where no other coworker can change what was said.

export const conversationFolder = (directory: string, session: string): string =>
  join(directory, "conversations", session);

export const hasConversationFolder = (directory: string, session: string): boolean =>
  isRealFolder(conversationFolder(directory, session));

/** With its temporary files, and at once: a chat of the same id may begin right after. */
export function removeConversation(
  { directory, environment }: Pick<RuntimeContext, "directory" | "environment">,
  session: string,
): void {
  removeFolderSync(conversationFolder(directory, session));
  removeTemporaryFolder(environment, session);
}
