import { accountHandlers } from "./account";
import { attachmentHandlers } from "./attachments";
import { changeChatHandlers } from "./change-chats";
import { chatHandlers } from "./chats";
import { computerUseHandlers } from "./computer-use";
import { connectorHandlers } from "./connectors";
import { continuationHandlers } from "./continuation";
import { coworkerHandlers } from "./coworkers";
import { fileHandlers } from "./files";
import { folderHandlers } from "./folders";
import { harnessAccountHandlers } from "./harness-accounts";
import { harnessHandlers } from "./harnesses";
import { lifecycleHandlers } from "./lifecycle";
import { limitHandlers } from "./limits";
import { marketplaceHandlers } from "./marketplace";
import { needsYouHandlers } from "./needs-you";
import { projectMemoryHandlers } from "./project-memory";
import { proposalHandlers } from "./proposals";
import { recordHandlers } from "./records";
import { sessionHandlers } from "./sessions";
import { sharedCoworkerHandlers } from "./shared-coworkers";
import { syncHandlers } from "./sync";
import { taskHandlers } from "./tasks";
import type { Tool } from "./tool";

/** Every tool that the Runtime offers. */
export const TOOLS: readonly Tool[] = [
  ...recordHandlers,
  ...syncHandlers,
  ...sessionHandlers,
  ...chatHandlers,
  ...lifecycleHandlers,
  ...continuationHandlers,
  ...changeChatHandlers,
  ...coworkerHandlers,
  ...proposalHandlers,
  ...needsYouHandlers,
  ...taskHandlers,
  ...harnessHandlers,
  ...harnessAccountHandlers,
  ...folderHandlers,
  ...fileHandlers,
  ...projectMemoryHandlers,
  ...sharedCoworkerHandlers,
  ...attachmentHandlers,
  ...connectorHandlers,
  ...computerUseHandlers,
  ...accountHandlers,
  ...limitHandlers,
  ...marketplaceHandlers,
];
