import { z } from "zod";
import { CodeTerminalRequestSchema, CodeTerminalResultSchema } from "../code-terminal";
import {
  DocumentsFolderReplySchema,
  FolderPathSchema,
  FolderReplySchema,
  LocalPathReplySchema,
  LocalPathRequestSchema,
  OpenFolderReplySchema,
  PickDocumentsReplySchema,
} from "../folders";
import { defineRequests } from "./define";

export const folderRequests = defineRequests({
  /** Takes the folder to begin at. */
  pickFolder: { payload: FolderPathSchema.optional(), reply: FolderReplySchema },
  /** Counts as picked when the person has dropped the folder on the page. */
  droppedFolder: { payload: FolderPathSchema, reply: FolderReplySchema },
  inspectFolder: { payload: FolderPathSchema, reply: FolderReplySchema },
  /** Whether a folder lies on another computer. */
  networkFolder: { payload: FolderPathSchema, reply: z.boolean() },
  openFolder: { payload: FolderPathSchema, reply: OpenFolderReplySchema },
  openLocalPath: { payload: LocalPathRequestSchema, reply: LocalPathReplySchema },
  pickDocuments: { reply: PickDocumentsReplySchema },
  documentsFolder: { reply: DocumentsFolderReplySchema },
  /** Whether this computer's rules let a coworker act without asking. */
  allowYolo: { reply: z.boolean() },
  openCodeTerminal: { payload: CodeTerminalRequestSchema, reply: CodeTerminalResultSchema },
});
