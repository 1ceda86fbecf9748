import { z } from "zod";

/** The record collections. Reports list the loaded ones in this order. */
export const TABLES = [
  "projects",
  "coworkers",
  "chats",
  "threads",
  "memory_suggestions",
  "trained_tasks",
  "hard_limits",
  "settings",
  "first_run",
  "drafts",
  "user_tasks",
] as const;

export const TableSchema = z.enum(TABLES);
export type Table = z.infer<typeof TableSchema>;
