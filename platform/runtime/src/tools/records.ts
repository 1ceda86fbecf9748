import { realpathSync } from "node:fs";
import { TABLES } from "@mivo/shared/records/tables";
import type { JsonValue } from "@mivo/shared/values/json";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { isFolder } from "../folders/own-folders";
import { refuse } from "../refusal";
import { defineTool } from "./tool";

/**
 * The application's collections, the language in which each account's phone is notified, and where installed
 * coworkers and tasks came from.
 */
const CollectionSchema = z.enum([...TABLES, "phone_notice_locale", "marketplace_sources"]);
const RecordIdSchema = z.string().min(1);
const VersionSchema = z.int().min(0);

const addressed = { collection: CollectionSchema, id: RecordIdSchema };

export const recordsGet = defineTool({
  name: "records_get",
  description: "Reads one record. Version 0 means that it does not exist.",
  audience: "app",
  input: z.object(addressed),
  run({ collection, id }, { context }) {
    const record = context.records.get(collection, id);
    if (!record) return { value: null, version: 0 };
    return { value: record.value, version: record.version, created_at: record.created_at };
  },
});

export const recordsList = defineTool({
  name: "records_list",
  description: "Lists the records of a collection in the order of their ids, page by page.",
  audience: "app",
  input: z.object({
    collection: CollectionSchema,
    limit: z.int().min(1).max(500).default(500),
    after: z.string().nullish(),
  }),
  run({ collection, limit, after }, { context }) {
    const found = context.records.list(collection, { limit: limit + 1, after: after ?? undefined });
    const records = found.slice(0, limit);
    return { records, next_after: found.length > limit ? (records.at(-1)?.id ?? null) : null };
  },
});

export const recordsPut = defineTool({
  name: "records_put",
  description:
    "Writes one record; with if_version and guards only while the named records have those versions.",
  audience: "app",
  input: z.object({
    ...addressed,
    value: z.record(z.string(), z.unknown()),
    if_version: VersionSchema.optional(),
    guards: z.array(z.object({ ...addressed, if_version: VersionSchema })).optional(),
  }),
  run({ collection, id, value, ...condition }, { context }) {
    if (collection === "projects") requireChosenFolder(context, id, value.folder);
    return context.records.put(collection, id, value as JsonValue, condition);
  },
});

/** A project cannot move to a folder that the person has not chosen, here or among those they were offered. */
function requireChosenFolder({ records, workFolders }: RuntimeContext, id: string, folder: unknown): void {
  const stored = records.get("projects", id)?.value;
  if (typeof folder !== "string" || (stored as { folder?: unknown } | undefined)?.folder === folder) return;
  // No coworker can start where nothing is.
  if (!isFolder(folder) || workFolders.allows(folder)) return;
  if (workFolders.wasOffered(folder)) workFolders.choose(realpathSync(folder));
  else refuse("forbidden", "The person has not chosen this folder", { folder });
}

export const recordsDelete = defineTool({
  name: "records_delete",
  description: "Removes one record while it has the given version.",
  audience: "app",
  input: z.object({ ...addressed, if_version: VersionSchema }),
  run: ({ collection, id, if_version }, { context }) => ({
    deleted: context.records.remove(collection, id, { if_version }),
  }),
});

export const subscribeRecords = defineTool({
  name: "subscribe_records",
  description: "Sends a notification to this client whenever a record changes.",
  audience: "app",
  input: z.object({}),
  run(_input, { context, client }) {
    const stop = context.notices.subscribe((notice) => {
      if (notice.type !== "record" || notice.collection.startsWith("_")) return;
      const { type: _, ...change } = notice;
      client.notify("notifications/runtime/record_changed", change);
    });
    client.gone.addEventListener("abort", stop, { once: true });
    return {};
  },
});
