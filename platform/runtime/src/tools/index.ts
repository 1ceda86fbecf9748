import { appMachinePolicy, appSystemLocale, localAccount, scheduleAccount } from "./account";
import { fileRead } from "./file-read";
import {
  chatScratch,
  foldersList,
  prepareChat,
  prepareCoworkerFolder,
  resolveCoworkerFolder,
  workspaceGrant,
  workspaceInspect,
  workspaceSkills,
} from "./folders";
import { listHarnesses, listSupportedModels, modelPicksGet, modelPicksSet } from "./harnesses";
import { marketplaceInstall, marketplacePreview, marketplacePublication } from "./marketplace";
import { recordsDelete, recordsGet, recordsList, recordsPut, subscribeRecords } from "./records";
import { runtimeAdmin } from "./runtime-admin";
import {
  cancel,
  cancelSend,
  events,
  listSessionStatuses,
  readMessage,
  resume,
  send,
  setMode,
  setModel,
  spawn,
  status,
  steer,
} from "./sessions";
import { sync } from "./sync";
import type { Tool } from "./tool";

/** Every tool that the Runtime offers. */
export const TOOLS: readonly Tool[] = [
  recordsGet,
  recordsList,
  recordsPut,
  recordsDelete,
  subscribeRecords,
  sync,
  spawn,
  send,
  steer,
  cancelSend,
  cancel,
  resume,
  status,
  listSessionStatuses,
  events,
  setMode,
  setModel,
  readMessage,
  listHarnesses,
  listSupportedModels,
  modelPicksGet,
  modelPicksSet,
  prepareChat,
  chatScratch,
  prepareCoworkerFolder,
  resolveCoworkerFolder,
  workspaceSkills,
  workspaceInspect,
  foldersList,
  workspaceGrant,
  fileRead,
  runtimeAdmin,
  localAccount,
  scheduleAccount,
  appMachinePolicy,
  appSystemLocale,
  marketplacePublication,
  marketplacePreview,
  marketplaceInstall,
];
