import { recordsDelete, recordsGet, recordsList, recordsPut, subscribeRecords } from "./records";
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
];
